import {Rocket} from "lucide-react";
import {Notice} from "#src/kit/controls.tsx";
import {useRoom} from "#src/lib/studio/room/room-context.ts";
import {releaseCoordinationText} from "#src/lib/studio/sessions/release-coordination.ts";
import {useStudioState} from "../studio-context.ts";

/** The state of the release that the shown session takes part in, if any. */
export function ReleaseCoordinationNote() {
  const threadId = useStudioState(state => state.threadId);
  const text = useRoom(room => releaseCoordinationText(room, threadId));
  if (!text) return null;
  return (
    <Notice aria-label="Release coordination" icon={<Rocket size={16} aria-hidden="true" />}>
      {text}
    </Notice>
  );
}
