import {Menu, PanelLeftOpen, PanelRight, Pencil} from "lucide-react";
import {AttentionMark} from "#src/kit/attention-mark.tsx";
import {IconButton} from "#src/kit/controls.tsx";
import {BROWSER_PANE_ID, focusNextFrame} from "#src/lib/studio/state/studio-focus.ts";
import {isWorkspaceVisible} from "#src/lib/studio/state/studio-state.ts";
import {withAttentionCount} from "#src/lib/workspace/rail/rail-marks.ts";
import {ProjectSyncSection} from "#src/workspace/sync/project-sync-chip.tsx";
import {useShownThread, useStudio, useStudioState} from "../studio-context.ts";
import {ProjectActionsMenu} from "./project-actions-menu.tsx";
import "./room-header.css";

interface AttentionProps {
  /** How many other projects need the user. */
  readonly attention: number;
}

export function RoomHeader({attention}: AttentionProps) {
  const {accountId, roomId, openDialog} = useStudio();
  const thread = useShownThread();
  const title = thread?.title || "New session";
  return (
    <section className="room-header" aria-label="Session">
      <NavigationButtons attention={attention} />
      <div className="room-title">
        <h1 dir="auto" title={title}>
          {title}
        </h1>
        {thread && (
          <IconButton
            label="Rename session"
            onClick={() => openDialog({kind: "rename-thread", threadId: thread.id})}
          >
            <Pencil size={14} />
          </IconButton>
        )}
      </div>
      <ProjectSyncSection accountId={accountId} projectId={roomId} />
      <ProjectActionsMenu />
      <BrowserToggle />
    </section>
  );
}

/** The rail is part of the sidebar, so while that is out of sight these buttons carry its attention mark. */
function NavigationButtons({attention}: AttentionProps) {
  const {state, setSidebarShown} = useStudio();
  const narrow = useStudioState(current => current.narrow);
  const sidebarShown = useStudioState(current => current.sidebarShown);
  const mobileSidebarOpen = useStudioState(current => current.mobileSidebarOpen);
  const mark = attention > 0 && <AttentionMark />;

  if (narrow)
    return (
      <IconButton
        className="navigation-button mobile-navigation"
        data-focus-fallback
        label={withAttentionCount("Open files and sessions", attention)}
        aria-expanded={mobileSidebarOpen}
        onClick={() => state.patch({mobileSidebarOpen: !mobileSidebarOpen})}
      >
        <Menu size={18} />
        {mark}
      </IconButton>
    );
  if (sidebarShown) return null;
  const showSidebar = () => {
    setSidebarShown(true);
    focusNextFrame(".sidebar-header [aria-haspopup='menu']");
  };
  return (
    <IconButton
      className="navigation-button desktop-navigation"
      label={withAttentionCount("Show sidebar", attention)}
      onClick={showSidebar}
    >
      <PanelLeftOpen size={17} />
      {mark}
    </IconButton>
  );
}

function BrowserToggle() {
  const {openBrowserPane, closeBrowserPane} = useStudio();
  const open = useStudioState(isWorkspaceVisible);
  return (
    <button
      type="button"
      className="header-button"
      aria-label={open ? "Close browser" : "Open browser"}
      title={open ? "Close the browser pane" : "Open the browser pane: preview and code"}
      aria-controls={BROWSER_PANE_ID}
      aria-expanded={open}
      onClick={open ? closeBrowserPane : openBrowserPane}
    >
      <PanelRight size={15} aria-hidden="true" />
      <span className="header-button-label">Browser</span>
    </button>
  );
}
