import {Check} from "lucide-react";
import {
  type KeyboardEvent,
  type ReactNode,
  type RefObject,
  useEffectEvent,
  useId,
  useLayoutEffect,
  useRef,
  useState,
} from "react";
import {createPortal} from "react-dom";
import {IconButton} from "../controls.tsx";
import {useEscape} from "../hooks/use-escape.ts";
import {useOutsideInteraction} from "../hooks/use-outside-interaction.ts";
import {itemForKey} from "../hooks/use-roving-focus.ts";
import {usePlacement} from "./use-placement.ts";
import "./pickers.css";

const MENU_WIDTH = 240;

export interface MenuItem {
  /** React key, for items whose labels may repeat. */
  readonly id?: string;
  readonly label: string;
  readonly icon?: ReactNode;
  readonly disabled?: boolean;
  /** Makes the item a checkbox item. */
  readonly checked?: boolean;
  readonly onSelect: () => void;
}

type MenuEnd = "first" | "last";

export interface MenuProps {
  /** The button's accessible name and tooltip. */
  readonly label: string;
  readonly menuLabel: string;
  readonly items: readonly MenuItem[];
  /** The button's icon. */
  readonly children: ReactNode;
}

/** An icon button with a short list of actions. */
export function Menu({label, menuLabel, items, children}: MenuProps) {
  const id = useId();
  const button = useRef<HTMLButtonElement>(null);
  const [openAt, setOpenAt] = useState<MenuEnd | null>(null);
  const keyDown = (event: KeyboardEvent) => {
    if (event.key !== "ArrowDown" && event.key !== "ArrowUp") return;
    event.preventDefault();
    setOpenAt(event.key === "ArrowDown" ? "first" : "last");
  };
  return (
    <>
      <IconButton
        ref={button}
        label={label}
        aria-haspopup="menu"
        aria-expanded={openAt !== null}
        aria-controls={openAt ? id : undefined}
        onClick={() => setOpenAt(openAt ? null : "first")}
        onKeyDown={keyDown}
      >
        {children}
      </IconButton>
      {openAt && (
        <MenuList
          id={id}
          label={menuLabel}
          items={items}
          startAt={openAt}
          anchor={button}
          onClose={() => setOpenAt(null)}
        />
      )}
    </>
  );
}

export interface MenuListProps {
  readonly id?: string;
  readonly label: string;
  readonly items: readonly MenuItem[];
  readonly startAt?: MenuEnd;
  /** The control that gets the focus back. */
  readonly anchor: RefObject<HTMLElement | null>;
  /** Fixed coordinates, for a context menu. Default: below or above the anchor. */
  readonly position?: {readonly left: number; readonly top: number};
  readonly onClose: () => void;
}

/** The open menu without its button, for custom triggers and context menus. */
export function MenuList({id, label, items, startAt = "first", anchor, position, onClose}: MenuListProps) {
  const panel = useRef<HTMLDivElement>(null);
  usePlacement({open: !position, panel, anchor, width: MENU_WIDTH, maxHeight: 480, prefer: "below"});

  const enabledItems = () => [...(panel.current?.querySelectorAll<HTMLElement>("button:enabled") ?? [])];
  const focusAt = useEffectEvent((index: number) => enabledItems().at(index)?.focus({preventScroll: true}));
  useLayoutEffect(() => focusAt(startAt === "first" ? 0 : -1), [startAt]);

  useOutsideInteraction(
    target => [panel, anchor].some(element => element.current?.contains(target)),
    onClose,
  );

  const closeAndReturn = () => {
    anchor.current?.focus({preventScroll: true});
    onClose();
  };
  // For Escape on the anchor; `keyDown` handles it inside the menu, where it does not propagate.
  useEscape("picker", closeAndReturn);
  const keyDown = (event: KeyboardEvent) => {
    // Shortcuts such as Ctrl+K stay available.
    if (!event.ctrlKey && !event.metaKey) event.stopPropagation();
    // Tab moves on from a menu button, but only dismisses a context menu.
    if (event.key === "Tab" && position) event.preventDefault();
    if (event.key === "Escape" || event.key === "Tab") return closeAndReturn();
    const controls = enabledItems();
    const target = itemForKey(
      event.key,
      controls,
      controls.find(control => control.matches(":focus")),
    );
    if (!target) return;
    event.preventDefault();
    target.focus();
  };

  return createPortal(
    <div
      ref={panel}
      id={id}
      role="menu"
      aria-label={label}
      className="picker floating-surface menu"
      style={position}
      tabIndex={-1}
      onKeyDown={keyDown}
    >
      {items.map(item => (
        <button
          key={item.id ?? item.label}
          type="button"
          className="menu-item"
          {...(item.checked === undefined
            ? {role: "menuitem"}
            : {role: "menuitemcheckbox", "aria-checked": item.checked})}
          tabIndex={-1}
          disabled={item.disabled}
          onClick={() => {
            closeAndReturn();
            item.onSelect();
          }}
        >
          {item.icon}
          <span className="menu-label">{item.label}</span>
          {item.checked && <Check size={16} aria-hidden="true" />}
        </button>
      ))}
    </div>,
    document.body,
  );
}
