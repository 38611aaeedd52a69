import {MessageSquareShare} from "lucide-react";
import type {Message, Room} from "#shared/service/records.ts";
import {Button, TextButton} from "#src/kit/controls.tsx";
import {
  pendingApprovals,
  precedingUserMessage,
  type SessionActivityRow,
} from "#src/lib/studio/sessions/session-activity.ts";
import {countText} from "#src/lib/text/text-limits.ts";
import {Avatar} from "#src/people/avatar.tsx";
import {useStudio} from "../studio-context.ts";

export interface ActivityRowProps {
  readonly room: Room;
  readonly row: SessionActivityRow;
  /** The context message being written goes to this session. */
  readonly isTarget: boolean;
  readonly onOpen: () => void;
  /** Absent for the session on screen. */
  readonly onMessage?: () => void;
}

function taskText(task: Message | undefined): string {
  if (task?.content.trim()) return task.content;
  return task?.attachments?.length ? "Working with attachments" : "No task yet";
}

export function ActivityRow({room, row, isTarget, onOpen, onMessage}: ActivityRowProps) {
  const {memberId} = useStudio();
  const {thread, queued, task, person, status, detail} = row;
  const isWorking = status === "Working";
  const needsApproval = pendingApprovals(room, memberId).some(
    ({targetThreadId}) => targetThreadId === thread.id,
  );
  return (
    <li className="session-activity-row small-buttons">
      <Avatar member={{id: `session-agent:${thread.id}`, name: `${thread.title} AI`}} />
      <div>
        <div className="session-activity-heading">
          <button type="button" onClick={onOpen}>
            {thread.title}
          </button>
          <span className="session-activity-status" data-status={status}>
            {isWorking && <span className="working-dot" />}
            {status}
            {isWorking && queued.length > 0 && ` · ${queued.length} queued`}
          </span>
        </div>
        <p className="session-activity-task">
          {person && <strong>{person.id === memberId ? `${person.name} · you` : person.name}</strong>}
          <span>{taskText(task)}</span>
        </p>
        <p className="session-activity-detail">{detail}</p>
        {needsApproval && <TextButton onClick={onOpen}>Messages need your approval</TextButton>}
        {queued.length > 0 && (
          <details>
            <summary>{countText(queued.length, "queued request")}</summary>
            <ol>
              {queued.map(reply => {
                const request = precedingUserMessage(room.messages, reply);
                return (
                  <li key={reply.id} className="session-activity-task">
                    <strong>{request?.authorName || "Teammate"}</strong>
                    <span>{request?.content || "Request with attachments"}</span>
                  </li>
                );
              })}
            </ol>
          </details>
        )}
      </div>
      {onMessage && (
        <Button aria-label={`Message ${thread.title}`} aria-pressed={isTarget} onClick={onMessage}>
          <MessageSquareShare size={14} aria-hidden="true" />
          Message
        </Button>
      )}
    </li>
  );
}
