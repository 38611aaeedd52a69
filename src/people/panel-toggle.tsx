import type {ComponentProps, ReactNode} from "react";
import {createPortal} from "react-dom";
import type {AccountSession, SessionBundle} from "#shared/service/records.ts";
import {classNames} from "../kit/class-names.ts";
import {isElementVisible} from "../lib/focus.ts";
import {collaborationDock, OPEN_COLLABORATION_EVENT} from "../lib/people/panel-events.ts";
import {useStore} from "../lib/state/use-store.ts";

export interface PeoplePanelProps {
  readonly account: AccountSession;
  /** The project open in this window. */
  readonly project: SessionBundle | null;
  readonly onJoinProject: (session: SessionBundle) => void;
}

/** Moves its content into the Studio's sidebar while there is one. */
function CollaborationDockSlot({children}: {readonly children: (isDocked: boolean) => ReactNode}) {
  const dock = useStore(collaborationDock);
  if (!dock) return children(false);
  const announce = () => dock.dispatchEvent(new Event(OPEN_COLLABORATION_EVENT, {bubbles: true}));
  return createPortal(<div onClickCapture={announce}>{children(true)}</div>, dock);
}

export interface PanelToggleProps extends ComponentProps<"button"> {
  readonly panelId: string;
  readonly open: boolean;
  readonly icon: ReactNode;
  readonly label: string;
}

/** Opens and closes a side panel. The children are its badge. */
export function PanelToggle({panelId, open, icon, label, className, children, ...rest}: PanelToggleProps) {
  return (
    <CollaborationDockSlot>
      {isDocked => (
        <button
          type="button"
          className={classNames("panel-toggle", isDocked && "sidebar-row", open && "active", className)}
          aria-controls={panelId}
          aria-expanded={open}
          {...rest}
        >
          {icon}
          <span>{label}</span>
          {children}
        </button>
      )}
    </CollaborationDockSlot>
  );
}

function isUsable(element: HTMLElement | null): boolean {
  if (!element || !isElementVisible(element) || element.closest("[inert], [hidden]")) return false;
  const {top, right, bottom, left} = element.getBoundingClientRect();
  return right > 0 && bottom > 0 && left < innerWidth && top < innerHeight;
}

/** Focuses the toggle or, while the sidebar that holds it is closed, the button that opens the sidebar. */
export function focusPanelToggle(toggle: HTMLElement | null): void {
  const navigation = document.querySelectorAll<HTMLElement>(".mobile-navigation, .desktop-navigation");
  [toggle, ...navigation].find(isUsable)?.focus({preventScroll: true});
}
