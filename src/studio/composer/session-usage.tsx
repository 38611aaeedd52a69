import type {Thread} from "#shared/service/records.ts";
import {latestMaintenance} from "#src/lib/models/usage/context-records.ts";
import {useContextCompaction} from "#src/lib/models/usage/use-context-compaction.ts";
import {useRoom} from "#src/lib/studio/room/room-context.ts";
import {UsageMeter} from "#src/models/usage/usage-meter.tsx";
import {useIsForeignSession, useSessionBusy, useShownThread, useStudio} from "../studio-context.ts";

/** The usage popover of the shown session. */
export function SessionUsage() {
  const thread = useShownThread();
  return thread && <ThreadUsage thread={thread} />;
}

function ThreadUsage({thread}: {readonly thread: Thread}) {
  const {roomId, token} = useStudio();
  const threads = useRoom(room => room.threads);
  const busy = useSessionBusy();
  const owner = !useIsForeignSession();
  const compaction = useContextCompaction({
    roomId,
    threadId: thread.id,
    token,
    enabled: owner,
    busy,
    maintenance: latestMaintenance(thread.contextMaintenance),
  });
  return (
    <UsageMeter
      thread={thread}
      threads={threads}
      busy={busy}
      taskRoutingOwner={owner}
      compaction={compaction}
    />
  );
}
