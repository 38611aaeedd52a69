import {LayoutGrid} from "lucide-react";
import {type KeyboardEvent, type MouseEvent, useEffect, useEffectEvent, useRef, useState} from "react";
import {classNames} from "#src/kit/class-names.ts";
import {useRovingFocus} from "#src/kit/hooks/use-roving-focus.ts";
import {type ProjectRailEntry, railItemLabel, railItemTooltip} from "#src/lib/workspace/rail/rail-entries.ts";
import {ProjectBadge} from "#src/people/emblems/emblem-variants.tsx";
import {RailItemMenu} from "./rail-item-menu.tsx";
import {RailMarkIcon} from "./rail-mark-icon.tsx";
import {RailTooltip, useRailTooltip} from "./rail-tooltip.tsx";
import {useRailPress} from "./use-rail-press.ts";
import "./project-rail.css";

/** The switch button's key among the controls. The colon keeps it from being a valid project id. */
const SWITCHER = ":switcher";
const SWITCHER_TITLE = "Switch project";

export interface ProjectRailProps {
  readonly items: readonly ProjectRailEntry[];
  readonly switcherShortcut?: string;
  /** Focuses the current item on mount. */
  readonly autoFocusCurrent?: boolean;
  readonly onSelect: (projectId: string, fromKeyboard: boolean) => void;
  readonly onRemove: (projectId: string) => void;
  readonly onMove: (projectId: string, index: number) => void;
  readonly onSwitcher: () => void;
  /** Only in the desktop app. */
  readonly onOpenInWindow?: (projectId: string) => void;
}

/** The column of open projects beside the sidebar. A single project needs none. */
export default function ProjectRail(props: ProjectRailProps) {
  return props.items.length < 2 ? null : <Rail {...props} />;
}

function Rail(props: ProjectRailProps) {
  const {items, switcherShortcut, autoFocusCurrent, onSelect, onRemove, onMove, onSwitcher, onOpenInWindow} =
    props;
  const rail = useRef<HTMLElement>(null);
  const [menu, setMenu] = useState<{readonly id: string; readonly anchor: HTMLElement} | null>(null);
  const currentId = items.find(item => item.current)?.id;
  const roving = useRovingFocus({
    ids: [...items.map(({id}) => id), SWITCHER],
    defaultId: currentId,
    wrap: false,
  });

  const openMenu = (id: string, anchor: HTMLElement) => {
    tooltip.hide();
    setMenu({id, anchor});
  };
  const dismissPopups = () => {
    tooltip.hide();
    setMenu(null);
  };
  const press = useRailPress({rail, onMove, onLongPress: openMenu, onDragStart: dismissPopups});
  const {drag} = press;
  const tooltip = useRailTooltip(menu !== null || drag !== null);

  const focusCurrent = () => roving.focus(currentId ?? SWITCHER);
  const onMount = useEffectEvent(() => {
    if (autoFocusCurrent) focusCurrent();
  });
  useEffect(() => onMount(), []);

  /** Cmd+click and Cmd+Enter. Returns whether it applied. */
  const tryOpenInWindow = (item: ProjectRailEntry, event: KeyboardEvent | MouseEvent): boolean => {
    if (!event.metaKey || event.ctrlKey || !onOpenInWindow || item.current) return false;
    tooltip.hide();
    onOpenInWindow(item.id);
    return true;
  };

  const click = (item: ProjectRailEntry, event: MouseEvent) => {
    const fromKeyboard = event.detail === 0;
    if ((press.consumeClick() && !fromKeyboard) || tryOpenInWindow(item, event)) return;
    tooltip.hide();
    onSelect(item.id, fromKeyboard);
  };

  const keyDown = (item: ProjectRailEntry, event: KeyboardEvent<HTMLElement>) => {
    const isMenuKey = event.key === "ContextMenu" || (event.key === "F10" && event.shiftKey);
    if (isMenuKey) openMenu(item.id, event.currentTarget);
    if (isMenuKey || (event.key === "Enter" && !event.altKey && tryOpenInWindow(item, event)))
      event.preventDefault();
  };

  const tooltipItem = items.find(({id}) => id === tooltip.placement?.key);
  const tooltipContent = tooltipItem
    ? railItemTooltip(tooltipItem)
    : tooltip.placement?.key === SWITCHER && {title: SWITCHER_TITLE, shortcut: switcherShortcut};

  return (
    <>
      <nav
        ref={rail}
        className="project-rail"
        aria-label="Your open projects"
        onPointerMove={press.move}
        onPointerUp={press.release}
        onPointerCancel={press.release}
      >
        <div
          role="toolbar"
          aria-orientation="vertical"
          aria-label="Switch between your projects"
          onKeyDown={roving.onKeyDown}
        >
          <div className="rail-items">
            {items.map((item, index) => (
              <button
                key={item.id}
                type="button"
                className={classNames(
                  "rail-item",
                  item.elsewhere && "elsewhere",
                  drag?.id === item.id && "dragged",
                  drag?.dropIndex === index && "drop-before",
                  drag?.dropIndex === items.length && index === items.length - 1 && "drop-after",
                )}
                aria-label={railItemLabel(item)}
                aria-current={item.current ? "page" : undefined}
                aria-busy={item.loading}
                data-highlighted={item.highlighted}
                {...roving.itemProps(item.id)}
                {...tooltip.triggerProps(item.id)}
                onPointerDown={event => {
                  setMenu(null);
                  press.start(item.id, event);
                }}
                onClick={event => click(item, event)}
                onKeyDown={event => keyDown(item, event)}
                onContextMenu={event => {
                  event.preventDefault();
                  openMenu(item.id, event.currentTarget);
                }}
              >
                <span className="rail-face">
                  <ProjectBadge projectId={item.id} small />
                  <RailMarkIcon mark={item.loading ? null : item.mark} />
                </span>
              </button>
            ))}
          </div>
          <button
            type="button"
            className="icon-button rail-switcher"
            aria-label={switcherShortcut ? `${SWITCHER_TITLE}, ${switcherShortcut}` : SWITCHER_TITLE}
            aria-haspopup="dialog"
            {...roving.itemProps(SWITCHER)}
            {...tooltip.triggerProps(SWITCHER)}
            onClick={() => {
              tooltip.hide();
              onSwitcher();
            }}
          >
            <LayoutGrid size={16} />
          </button>
        </div>
      </nav>
      {tooltip.placement && tooltipContent && (
        <RailTooltip placement={tooltip.placement} content={tooltipContent} />
      )}
      {menu && (
        <RailItemMenu
          key={menu.id}
          {...menu}
          items={items}
          onMove={onMove}
          onRemove={id => {
            onRemove(id);
            focusCurrent();
          }}
          onOpenInWindow={onOpenInWindow}
          onClose={() => setMenu(null)}
        />
      )}
    </>
  );
}
