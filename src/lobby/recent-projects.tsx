import {Archive, ArchiveRestore, ArrowRight, Lock} from "lucide-react";
import {useEffect, useRef, useState} from "react";
import type {RoomSummary} from "#shared/service/records.ts";
import {EmptyNote, ErrorLine, IconButton, Spinner} from "../kit/controls.tsx";
import {UNTITLED_PROJECT} from "../lib/app/projects/recent-projects.ts";
import {useEventListener} from "../lib/state/use-event-listener.ts";
import {
  readArchivedProjects,
  setProjectArchived,
  subscribeArchivedProjects,
} from "../lib/storage/archived-projects.ts";
import {formatMonthDay} from "../lib/text/time.ts";
import {OPEN_SWITCHER_EVENT} from "../lib/workspace/rail/switcher-menu.ts";
import {ProjectBadge} from "../people/emblems/emblem-variants.tsx";
import "./recent-projects.css";

export interface RecentProjectsProps {
  /** Key the component by it. */
  readonly accountId: string;
  readonly rooms: readonly RoomSummary[];
  /** The project whose row shows a spinner. */
  readonly openingId: string | null;
  readonly disabled: (room: RoomSummary) => boolean;
  readonly onOpen: (room: RoomSummary) => void;
}

/** The account's projects, split by this device's archive. */
export function RecentProjects({accountId, rooms, openingId, disabled, onOpen}: RecentProjectsProps) {
  const [archivedIds, setArchivedIds] = useState(() => readArchivedProjects(accountId));
  const [hasSaveFailed, setSaveFailed] = useState(false);
  const activeList = useRef<HTMLUListElement>(null);
  useEffect(() => subscribeArchivedProjects(accountId, setArchivedIds), [accountId]);
  useEventListener(window, OPEN_SWITCHER_EVENT, () =>
    activeList.current?.querySelector<HTMLElement>(".project-open:enabled")?.focus(),
  );

  const setArchived = (projectId: string, archived: boolean): boolean => {
    try {
      setProjectArchived(accountId, projectId, archived);
      setSaveFailed(false);
      return true;
    } catch {
      setSaveFailed(true);
      return false;
    }
  };

  const rowsOf = (archived: boolean) =>
    rooms
      .filter(({id}) => archivedIds.includes(id) === archived)
      .map(room => (
        <ProjectRow
          key={room.id}
          room={room}
          archived={archived}
          opening={room.id === openingId}
          disabled={disabled(room)}
          onOpen={() => onOpen(room)}
          onToggleArchived={() => setArchived(room.id, !archived)}
        />
      ));
  const activeRows = rowsOf(false);
  const archivedRows = rowsOf(true);

  return (
    <>
      {hasSaveFailed && <ErrorLine>Could not save your archive on this device. Please try again.</ErrorLine>}
      {activeRows.length > 0 ? (
        <ul ref={activeList} className="lobby-card project-list" aria-label="Recent projects">
          {activeRows}
        </ul>
      ) : (
        <EmptyNote>All your projects are archived. Restore one below, or create a new project.</EmptyNote>
      )}
      {archivedRows.length > 0 && (
        <details className="archived-projects">
          <summary>
            Archived projects <span className="tag">{archivedRows.length}</span>
          </summary>
          <p>
            Hidden from your recent projects on this device. Your files, sessions and collaborators are
            unchanged.
          </p>
          <ul className="lobby-card project-list" aria-label="Archived projects">
            {archivedRows}
          </ul>
        </details>
      )}
    </>
  );
}

interface ProjectRowProps {
  readonly room: RoomSummary;
  readonly archived: boolean;
  readonly opening: boolean;
  readonly disabled: boolean;
  readonly onOpen: () => void;
  /** Returns whether the row moves to the other list. */
  readonly onToggleArchived: () => boolean;
}

function ProjectRow({room, archived, opening, disabled, onOpen, onToggleArchived}: ProjectRowProps) {
  const row = useRef<HTMLLIElement>(null);
  const name = room.name || UNTITLED_PROJECT;
  const details = [
    room.role === "owner" ? "Your project" : "Shared with you",
    formatMonthDay(room.updatedAt ?? ""),
  ];

  const toggleArchived = () => {
    const neighbor = row.current?.nextElementSibling ?? row.current?.previousElementSibling;
    // This row is about to unmount with the focus in it.
    if (onToggleArchived())
      neighbor?.querySelector<HTMLElement>(".icon-button")?.focus({preventScroll: true});
  };

  return (
    <li ref={row} className="project-row">
      <button type="button" className="project-open" disabled={disabled} aria-busy={opening} onClick={onOpen}>
        <ProjectBadge projectId={room.id} size={56} motion="calm" />
        <span className="project-text">
          <strong>
            <span title={name}>{name}</span>
            {room.private && <Lock size={13} role="img" aria-label="Private project" />}
          </strong>
          <span>{details.filter(Boolean).join(" · ")}</span>
        </span>
        {opening ? <Spinner /> : <ArrowRight size={16} aria-hidden="true" />}
      </button>
      <IconButton
        label={`${archived ? "Restore" : "Archive"} ${name}`}
        title={archived ? "Restore to recent projects" : "Archive from your list on this device"}
        disabled={disabled}
        onClick={toggleArchived}
      >
        {archived ? <ArchiveRestore size={16} /> : <Archive size={16} />}
      </IconButton>
    </li>
  );
}
