import {MessageSquare, Rocket} from "lucide-react";
import type {Thread} from "#shared/service/records.ts";
import {isReleaseCoordinator} from "#src/lib/studio/sessions/release-coordination.ts";
import {ToolMark} from "#src/models/tool-mark.tsx";

export function SessionIcon({thread}: {readonly thread: Thread}) {
  if (isReleaseCoordinator(thread)) return <Rocket size={15} aria-hidden="true" />;
  if (thread.source) return <ToolMark tool={thread.source.tool} size={15} />;
  return <MessageSquare size={15} aria-hidden="true" />;
}
