import {BookOpen, ChevronRight, Lock, Search, SquarePen, X} from "lucide-react";
import {type ReactNode, useRef, useState} from "react";
import {IconButton} from "#src/kit/controls.tsx";
import {UNTITLED_PROJECT} from "#src/lib/app/projects/recent-projects.ts";
import {collaborationDock, OPEN_COLLABORATION_EVENT} from "#src/lib/people/panel-events.ts";
import {useEventListener} from "#src/lib/state/use-event-listener.ts";
import {useConnectionStatus, useRoom} from "#src/lib/studio/room/room-context.ts";
import {Avatar} from "#src/people/avatar.tsx";
import {ProjectBadge} from "#src/people/emblems/emblem-variants.tsx";
import {useStudio, useStudioState} from "../studio-context.ts";
import {FilesSection} from "./files-section.tsx";
import {ProjectMenu} from "./project-menu.tsx";
import {ScrollingTitle} from "./scrolling-title.tsx";
import {SessionNavigation} from "./session-navigation.tsx";
import {useMobileSidebarFocus} from "./use-mobile-sidebar-focus.ts";
import "./sidebar.css";

export const SIDEBAR_ID = "project-navigation";

export interface SidebarProps {
  readonly rail?: ReactNode;
  readonly onLeave: () => void;
  readonly onAccount: () => void;
}

/** The project's navigation: a column in a wide window, a modal drawer in a narrow one. */
export function Sidebar({rail, onLeave, onAccount}: SidebarProps) {
  const {closeMobileSidebar} = useStudio();
  const isModal = useStudioState(state => state.mobileSidebarOpen);
  const filesVisible = useStudioState(state => state.filesVisible);
  const member = useStudioState(state => state.member);
  const sidebar = useRef<HTMLDivElement>(null);
  const [archiveDock, setArchiveDock] = useState<HTMLElement | null>(null);

  useMobileSidebarFocus(sidebar, isModal);
  // Listens on the window: during the first render, the dock store still holds the previous Studio's element.
  useEventListener(window, OPEN_COLLABORATION_EVENT, () => closeMobileSidebar());

  const openAccount = () => {
    closeMobileSidebar();
    onAccount();
  };
  const semantics = isModal ? {role: "dialog", "aria-modal": true} : {role: "complementary"};

  return (
    <div
      ref={sidebar}
      id={SIDEBAR_ID}
      className="sidebar"
      {...{...semantics, "aria-label": "Project navigation"}}
    >
      {rail && <div className="sidebar-rail">{rail}</div>}
      <div className="sidebar-column">
        <div className="sidebar-header">
          <IconButton
            label="Close project navigation"
            className="sidebar-close"
            onClick={() => closeMobileSidebar()}
          >
            <X size={16} />
          </IconButton>
          <ProjectButton onClick={onLeave} />
          <ProjectMenu />
        </div>
        <PrimaryActions />
        <div className="sidebar-lists">
          <SessionNavigation archiveDock={archiveDock} />
          {filesVisible && <FilesSection />}
        </div>
        {/* The party and chat panels portal their toggles into this element. */}
        <section
          ref={collaborationDock.set}
          id="workspace-collaboration"
          className="sidebar-dock"
          aria-label="People and chats"
        />
        <div ref={setArchiveDock} className="sidebar-dock" />
        <div className="sidebar-footer">
          <button type="button" className="profile-row" onClick={openAccount}>
            <span aria-hidden="true">
              <Avatar member={member} />
            </span>
            <span>
              <strong>{member.name}</strong> <small>Account settings</small>
            </span>
            <ChevronRight size={15} aria-hidden="true" />
          </button>
        </div>
      </div>
    </div>
  );
}

function ProjectButton({onClick}: {readonly onClick: () => void}) {
  const {roomId} = useStudio();
  const name = useRoom(room => room.name);
  const isPrivate = useConnectionStatus(status => status.privateProject);
  return (
    <button type="button" className="project-button" title="Back to your projects" onClick={onClick}>
      <ProjectBadge projectId={roomId} small />
      <ScrollingTitle text={name || UNTITLED_PROJECT} />
      {isPrivate && <Lock size={13} role="img" aria-label="Private project" />}
    </button>
  );
}

function PrimaryActions() {
  const {createSession, openDialog, openKnowledge} = useStudio();
  const isCreating = useStudioState(state => state.creatingSession);
  const showsKnowledge = useStudioState(state => state.knowledgeOpen && state.projectOpen);
  return (
    <div className="sidebar-actions">
      <button type="button" className="sidebar-row" disabled={isCreating} onClick={createSession}>
        <SquarePen size={15} aria-hidden="true" />
        <span>New session</span>
      </button>
      <button
        type="button"
        className="sidebar-row"
        onClick={() => openDialog({kind: "search", scope: "all"})}
      >
        <Search size={15} aria-hidden="true" />
        <span>Search</span>
        <kbd className="key-cap">⌘ K</kbd>
      </button>
      <button
        type="button"
        className="sidebar-row"
        aria-current={showsKnowledge ? "page" : undefined}
        onClick={openKnowledge}
      >
        <BookOpen size={15} aria-hidden="true" />
        <span>Knowledge</span>
      </button>
    </div>
  );
}
