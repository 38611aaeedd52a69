import {useRoom} from "#src/lib/studio/room/room-context.ts";
import {approvalsText, pendingApprovals} from "#src/lib/studio/sessions/session-activity.ts";
import {useStudio} from "../studio-context.ts";

/**
 * Announces to screen readers how many messages wait for the user's approval. Not part of `<main>`: that is inert while
 * the sidebar covers it, and screen readers would repeat the count afterwards.
 */
export function ApprovalAnnouncement() {
  const {memberId} = useStudio();
  const pending = useRoom(room => pendingApprovals(room, memberId).length);
  return (
    <span className="visually-hidden" role="status">
      {pending > 0 && approvalsText(pending)}
    </span>
  );
}
