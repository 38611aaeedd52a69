import {Eye} from "lucide-react";
import {Notice, Spinner, TextButton} from "#src/kit/controls.tsx";
import {useConnectionStatus, useRoom} from "#src/lib/studio/room/room-context.ts";
import {countText} from "#src/lib/text/text-limits.ts";
import {useMembers, useStudio, useStudioState} from "../studio-context.ts";

export function RoomBanners() {
  const {followMember, reviewConflicts} = useStudio();
  const connected = useConnectionStatus(status => status.connected);
  const connectionError = useConnectionStatus(status => status.connectionError);
  const followedId = useStudioState(state => state.followedMemberId);
  const followed = useMembers().find(({id}) => id === followedId);
  const conflicts = useRoom(room => room.conflicts.length);
  return (
    <>
      {!connected &&
        (connectionError ? (
          <Notice banner kind="warning">
            {connectionError}
          </Notice>
        ) : (
          <Notice banner className="connecting-banner" icon={<Spinner />}>
            Connecting to your room…
          </Notice>
        ))}
      {followedId && (
        <Notice
          banner
          icon={<Eye size={16} aria-hidden="true" />}
          action={<TextButton onClick={() => followMember(null)}>Stop following</TextButton>}
        >
          Following {followed?.name ?? "your friend"}
        </Notice>
      )}
      {conflicts > 0 && (
        <Notice
          banner
          kind="warning"
          action={<TextButton onClick={reviewConflicts}>Review changes</TextButton>}
        >
          {countText(conflicts, "file change needs", "file changes need")} review
        </Notice>
      )}
    </>
  );
}
