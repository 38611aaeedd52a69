import {File, FilePlus, SquarePen} from "lucide-react";
import {useState} from "react";
import {TextButton} from "#src/kit/controls.tsx";
import {Modal} from "#src/kit/dialogs/modal.tsx";
import {shallowEqual} from "#src/lib/state/use-store.ts";
import {useRoom, useSharedFiles} from "#src/lib/studio/room/room-context.ts";
import {sortThreadsByActivity} from "#src/lib/studio/sessions/session-order.ts";
import {sortedFilePaths} from "#src/lib/studio/state/studio-state.ts";
import {RAIL_MARK_LABELS, RAIL_MARK_SHORT_LABELS} from "#src/lib/workspace/rail/rail-marks.ts";
import type {ProjectSwitcher, SwitcherProject} from "#src/lib/workspace/rail/switcher-menu.ts";
import {ProjectBadge} from "#src/people/emblems/emblem-variants.tsx";
import {RailMarkIcon} from "#src/workspace/rail/rail-mark-icon.tsx";
import {SessionIcon} from "../sessions/session-icon.tsx";
import {useStudio, useStudioState} from "../studio-context.ts";
import {CommandSearch, type CommandSearchItem} from "./command-search.tsx";
import {indexOfQuery} from "./highlighted-match.tsx";

const SWITCHER_TEXTS = {
  placeholder: "Switch to project…",
  label: "Switch to project",
  emptyText: "No matching projects.",
};

export interface SearchDialogProps {
  /** A new object starts a new search, even while the dialog is open. */
  readonly request: {readonly scope: "all" | "projects"};
  readonly switcher: ProjectSwitcher | undefined;
  readonly onLeave: () => void;
}

export function SearchDialog({request, switcher, onLeave}: SearchDialogProps) {
  const {closeDialog} = useStudio();
  const [typed, setTyped] = useState({request, query: ""});
  const query = typed.request === request ? typed.query : "";
  const isSwitcher = request.scope === "projects";

  const ownItems = useProjectContentItems();
  const projects = switcher ? projectItems(switcher, isSwitcher, closeDialog) : [];
  const items = isSwitcher ? projects : [...ownItems, ...projects];

  const showAllProjects = () => {
    closeDialog();
    onLeave();
  };

  return (
    <Modal title={isSwitcher ? "Switch project" : "Search this project"} onClose={closeDialog}>
      <CommandSearch
        query={query}
        onQueryChange={text => setTyped({request, query: text})}
        items={items.filter(({label}) => indexOfQuery(label, query) >= 0)}
        {...(isSwitcher && SWITCHER_TEXTS)}
      />
      {switcher && (
        <div className="search-footer">
          <TextButton onClick={showAllProjects}>All projects</TextButton>
        </div>
      )}
    </Modal>
  );
}

/** The commands, sessions and files of the open project. */
function useProjectContentItems(): CommandSearchItem[] {
  const {createSession, selectSession, openFile, openDialog, closeDialog} = useStudio();
  const isCreating = useStudioState(state => state.creatingSession);
  const threads = useRoom(room => sortThreadsByActivity(room.threads, room.messages), shallowEqual);
  const paths = useSharedFiles(sortedFilePaths, shallowEqual);
  return [
    {
      id: "new-session",
      label: "New session",
      detail: "Create",
      icon: <SquarePen size={15} />,
      disabled: isCreating,
      onSelect: () => void createSession(),
    },
    {
      id: "new-file",
      label: "New file",
      detail: "Create",
      icon: <FilePlus size={15} />,
      onSelect: () => openDialog({kind: "file"}),
    },
    ...threads.map(thread => ({
      id: `session:${thread.id}`,
      label: thread.title,
      detail: thread.archivedAt ? "Archived" : "Session",
      icon: <SessionIcon thread={thread} />,
      onSelect() {
        selectSession(thread.id);
        closeDialog();
      },
    })),
    ...paths.map(path => ({
      id: `file:${path}`,
      label: path,
      detail: "File",
      icon: <File size={15} />,
      onSelect() {
        openFile(path);
        closeDialog();
      },
    })),
  ];
}

function projectStatus({current, mark, archived}: SwitcherProject) {
  if (current) return {detail: "Current", spoken: "Current project"};
  if (mark) return {detail: RAIL_MARK_SHORT_LABELS[mark], spoken: RAIL_MARK_LABELS[mark]};
  return archived ? {detail: "Archived", spoken: "Archived project"} : undefined;
}

function projectItems(
  switcher: ProjectSwitcher,
  withCurrent: boolean,
  close: () => void,
): CommandSearchItem[] {
  const {projects, onOpen, onOpenInWindow} = switcher;
  return projects
    .filter(({current}) => withCurrent || !current)
    .sort((a, b) => Number(a.archived) - Number(b.archived))
    .map(project => {
      const {id, name, current, mark, elsewhere} = project;
      const status = projectStatus(project);
      const windowAction = elsewhere ? "Show window" : "New window";
      return {
        id: `project:${id}`,
        label: name,
        group: "Projects",
        detail: status?.detail,
        ariaLabel: status ? `${name}, ${status.spoken}` : name,
        icon: (
          <>
            <ProjectBadge projectId={id} size={20} />
            <RailMarkIcon mark={mark} />
          </>
        ),
        alternate: onOpenInWindow && !current ? windowAction : undefined,
        onSelect(options) {
          close();
          if (options?.alternate) onOpenInWindow?.(id);
          else if (!current) onOpen(id);
        },
      };
    });
}
