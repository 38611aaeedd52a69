import {X} from "lucide-react";
import {
  type ComponentProps,
  type ReactNode,
  type Ref,
  type RefObject,
  useEffect,
  useLayoutEffect,
} from "react";
import {useEventListener} from "#src/lib/state/use-event-listener.ts";
import {classNames} from "../class-names.ts";
import {IconButton} from "../controls.tsx";
import {isModalOpen} from "../dialogs/modal.tsx";
import {useEscape} from "../hooks/use-escape.ts";
import {useMediaQuery} from "../hooks/use-media-query.ts";
import {trapTab} from "../trap-tab.ts";
import "./side-panel.css";

export interface SidePanelProps extends Omit<ComponentProps<"aside">, "ref" | "title"> {
  readonly ref: RefObject<HTMLElement | null>;
  readonly label: string;
  readonly title: ReactNode;
  readonly subtitle?: ReactNode;
  /** Header content before the title, such as a back button. */
  readonly leading?: ReactNode;
  /** Header buttons before the close button. */
  readonly actions?: ReactNode;
  readonly headerRef?: Ref<HTMLDivElement>;
  readonly closeLabel: string;
  readonly onClose: () => void;
  /** Where the focus must be for Escape to close the panel. */
  readonly escapeFrom: "anywhere" | "inside";
  /**
   * An attribute to set on the root element while the panel is mounted. The caller's stylesheet maps it to
   * `--side-panel-width`, which sizes the panel and the space that it takes when docked.
   */
  readonly dock: {readonly attribute: string; readonly value: string};
}

/** A panel at the right edge: docked in a wide window, floating in a smaller one, modal on a phone. */
export function SidePanel({
  ref,
  label,
  title,
  subtitle,
  leading,
  actions,
  headerRef,
  closeLabel,
  onClose,
  escapeFrom,
  dock: {attribute, value},
  className,
  children,
  ...rest
}: SidePanelProps) {
  const isModal = useNarrowScreenFocusTrap(ref);
  useEscape("panel", () => {
    if (escapeFrom === "inside" && !ref.current?.contains(document.activeElement)) return false;
    return onClose();
  });
  useLayoutEffect(() => {
    document.documentElement.setAttribute(attribute, value);
    return () => document.documentElement.removeAttribute(attribute);
  }, [attribute, value]);

  return (
    <aside
      ref={ref}
      aria-label={label}
      className={classNames("side-panel", className)}
      tabIndex={-1}
      {...(isModal && {role: "dialog", "aria-modal": true})}
      {...rest}
    >
      <div ref={headerRef} className="side-panel-header">
        {leading}
        <div className="side-panel-title">
          <h2>{title}</h2>
          {subtitle && <p>{subtitle}</p>}
        </div>
        {actions}
        <IconButton label={closeLabel} onClick={onClose}>
          <X size={18} />
        </IconButton>
      </div>
      {children}
    </aside>
  );
}

/** Returns whether the screen is narrow, and traps the focus in the panel while it is. */
function useNarrowScreenFocusTrap(panel: RefObject<HTMLElement | null>): boolean {
  const isNarrow = useMediaQuery("(max-width: 599px)");

  useEffect(() => {
    if (isNarrow) panel.current?.focus({preventScroll: true});
  }, [isNarrow, panel]);
  useEventListener(
    document,
    "keydown",
    event => {
      if (panel.current && !isModalOpen()) trapTab(event, panel.current);
    },
    {enabled: isNarrow},
  );
  return isNarrow;
}
