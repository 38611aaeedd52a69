import {Notice, TextButton} from "#src/kit/controls.tsx";
import {copyFailureText} from "#src/lib/lobby/transcript-copy/failure-text.ts";
import type {TranscriptSyncController} from "#src/lib/lobby/transcript-copy/sync/use-transcript-sync.ts";

export interface CopyFailureNoticeProps {
  /** The open project. */
  readonly roomId: string;
  readonly sync: TranscriptSyncController;
}

/** The banner for a failed conversation copy. Sessions that are still being written need none: the sync continues them. */
export function CopyFailureNotice({roomId, sync: {status, start, dismiss}}: CopyFailureNoticeProps) {
  if (status?.phase !== "failed" || status.roomId !== roomId) return null;
  const {checkoutPath, result} = status;
  return (
    <Notice
      banner
      kind="warning"
      action={<TextButton onClick={() => void start({roomId, checkoutPath})}>Try again</TextButton>}
      dismissLabel="Dismiss warning"
      onDismiss={() => dismiss(roomId)}
    >
      {copyFailureText(result)}
    </Notice>
  );
}
