import {Archive, ArchiveRestore} from "lucide-react";
import type {Thread} from "#shared/service/records.ts";
import {IconButton} from "#src/kit/controls.tsx";
import {shieldFromDoubleClick} from "#src/kit/press-shield.ts";
import {isReleaseCoordinator} from "#src/lib/studio/sessions/release-coordination.ts";
import {SessionIcon} from "../sessions/session-icon.tsx";
import {useStudio, useStudioState} from "../studio-context.ts";
import {ScrollingTitle} from "./scrolling-title.tsx";

export interface SessionRowProps {
  readonly thread: Thread;
  readonly archived: boolean;
  readonly running: boolean;
  /** An archive or restore request is in flight. */
  readonly busy: boolean;
  readonly connected: boolean;
  readonly onToggleArchived: () => void;
}

export function SessionRow({thread, archived, running, busy, connected, onToggleArchived}: SessionRowProps) {
  const {selectSession} = useStudio();
  const isCurrent = useStudioState(state => state.threadId === thread.id);
  const action = archived ? "Restore" : "Archive";
  return (
    <li className="session-row" data-thread-id={thread.id}>
      <button
        type="button"
        className="sidebar-row"
        aria-current={isCurrent ? "page" : undefined}
        onClick={() => selectSession(thread.id)}
      >
        <SessionIcon thread={thread} />
        <ScrollingTitle text={thread.title} />
        {isReleaseCoordinator(thread) && <span className="tag">Automatic</span>}
        {running && (
          <span className="working-dot" role="img" aria-label="Agent working" title="Agent working" />
        )}
      </button>
      <IconButton
        label={`${action} ${thread.title}`}
        title={connected ? `${action} session` : "Reconnect to change archived sessions"}
        disabled={!connected}
        busy={busy}
        onClick={({currentTarget}) => {
          shieldFromDoubleClick(currentTarget);
          onToggleArchived();
        }}
      >
        {archived ? <ArchiveRestore size={14} /> : <Archive size={14} />}
      </IconButton>
    </li>
  );
}
