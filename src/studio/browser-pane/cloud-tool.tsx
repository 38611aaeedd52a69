import {useRoom} from "#src/lib/studio/room/room-context.ts";
import {CloudWorkspaceSection} from "#src/workspace/cloud/cloud-workspace-button.tsx";
import {useStudio} from "../studio-context.ts";

/** A separate component, so that the room's frequent revisions re-render nothing else. */
export function CloudTool() {
  const {accountId, roomId} = useStudio();
  const revision = useRoom(room => room.revision);
  return <CloudWorkspaceSection accountId={accountId} projectId={roomId} projectRevision={revision} />;
}
