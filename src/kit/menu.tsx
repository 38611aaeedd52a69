import {Check} from "lucide-react";
import {
  type KeyboardEvent,
  type ReactNode,
  type RefObject,
  useEffect,
  useEffectEvent,
  useId,
  useLayoutEffect,
  useRef,
  useState,
} from "react";
import {createPortal} from "react-dom";
import {IconButton} from "./controls.tsx";
import {usePlacement} from "./use-placement.ts";
import "./pickers.css";

const MENU_WIDTH = 240;

export interface MenuItem {
  /** Tells items apart whose labels may be the same. */
  readonly id?: string;
  readonly label: string;
  readonly icon?: ReactNode;
  readonly disabled?: boolean;
  /** Given, the item is one that can be ticked. */
  readonly checked?: boolean;
  readonly onSelect: () => void;
}

type MenuEnd = "first" | "last";

export interface MenuProps {
  /** Names the button, and is its tooltip. */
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
  /** A place of its own; else the menu stands below or above its anchor. */
  readonly position?: {readonly left: number; readonly top: number};
  readonly onClose: () => void;
}

/** The open menu, for controls that are more than a menu's button. */
export function MenuList({id, label, items, startAt = "first", anchor, position, onClose}: MenuListProps) {
  const panel = useRef<HTMLDivElement>(null);
  usePlacement({open: !position, panel, anchor, width: MENU_WIDTH, maxHeight: 480, prefer: "below"});

  const enabledItems = () => [...(panel.current?.querySelectorAll<HTMLElement>("button:enabled") ?? [])];
  const focusAt = useEffectEvent((index: number) => enabledItems().at(index)?.focus({preventScroll: true}));
  useLayoutEffect(() => focusAt(startAt === "first" ? 0 : -1), [startAt]);

  const closeWhenLeft = useEffectEvent(({target}: Event) => {
    if (!(target instanceof Node)) return;
    if (!panel.current?.contains(target) && !anchor.current?.contains(target)) onClose();
  });
  useEffect(() => {
    const stop = new AbortController();
    document.addEventListener("pointerdown", event => closeWhenLeft(event), {signal: stop.signal});
    document.addEventListener("focusin", event => closeWhenLeft(event), {signal: stop.signal});
    return () => stop.abort();
  }, []);

  const closeAndReturn = () => {
    anchor.current?.focus({preventScroll: true});
    onClose();
  };
  const keyDown = (event: KeyboardEvent) => {
    event.stopPropagation();
    // The Tab key goes on from the anchor, as if the menu had never been open.
    if (event.key === "Escape" || event.key === "Tab") return closeAndReturn();
    const controls = enabledItems();
    const index = controls.findIndex(control => control.matches(":focus"));
    const targets: Partial<Record<string, number>> = {
      ArrowDown: (index + 1) % controls.length,
      ArrowUp: (index - 1) % controls.length,
      Home: 0,
      End: -1,
    };
    const target = targets[event.key];
    if (target === undefined) return;
    event.preventDefault();
    controls.at(target)?.focus();
  };

  return createPortal(
    <div
      ref={panel}
      id={id}
      role="menu"
      aria-label={label}
      className="picker menu"
      style={position}
      tabIndex={-1}
      onKeyDown={keyDown}
    >
      {items.map(item => (
        <button
          key={item.id ?? item.label}
          type="button"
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
