import type {FullImportProgress} from "#shared/bridge/project-copies.ts";
import {scheduleUnref} from "#shared/schedule-unref.ts";
import type {Broadcast} from "../bridge/channels.ts";

const UPLOAD_PROGRESS_CHANNEL = "kivo:projects:upload-progress";
const PROGRESS_INTERVAL_MS = 250;
const MAX_REMEMBERED_PROGRESS = 16;

const TERMINAL_STAGES: ReadonlySet<FullImportProgress["stage"]> = new Set([
  "complete",
  "paused",
  "failed",
  "cancelled",
]);

export type JobIdentity = Pick<FullImportProgress, "importId" | "checkoutPath">;

export type ProgressFields = Pick<FullImportProgress, "stage"> &
  Partial<Omit<FullImportProgress, "stage" | keyof JobIdentity>>;

export interface ImportProgressOptions {
  readonly broadcast: Broadcast;
  readonly now: () => number;
  readonly intervalMs?: number;
}

export type ImportProgress = ReturnType<typeof createImportProgress>;
export type ProgressThrottle = ReturnType<ImportProgress["createThrottle"]>;

export function progressEvent(
  {importId, checkoutPath}: JobIdentity,
  {stage, fraction = null, completedBytes = 0, totalBytes = 0, files, error}: ProgressFields,
): FullImportProgress {
  return {
    importId,
    checkoutPath,
    stage,
    fraction,
    completedBytes,
    totalBytes,
    ...(files && {files}),
    ...(error && {error}),
  };
}

/** A resumed upload counts from zero until the service lists its chunks; the windows must not see that. */
function withoutRegress(
  event: FullImportProgress,
  before: FullImportProgress | undefined,
): FullImportProgress {
  if (!before || before.completedBytes <= event.completedBytes) return event;
  const {completedBytes} = before;
  const totalBytes = Math.max(before.totalBytes, event.totalBytes);
  const floor = totalBytes > 0 ? completedBytes / totalBytes : 0;
  const fraction = event.fraction === null ? null : Math.max(event.fraction, floor);
  return {...event, completedBytes, totalBytes, fraction};
}

/** Broadcasts progress to every window and remembers the latest event of recent import ids. */
export function createImportProgress({
  broadcast,
  now,
  intervalMs = PROGRESS_INTERVAL_MS,
}: ImportProgressOptions) {
  /** In least-recently-updated order. */
  const remembered = new Map<string, FullImportProgress>();
  let closed = false;

  function send(event: FullImportProgress): void {
    try {
      if (!closed) broadcast(UPLOAD_PROGRESS_CHANNEL, event);
    } catch {
      // Progress is for display only.
    }
  }

  function remember(event: FullImportProgress): void {
    remembered.delete(event.importId);
    remembered.set(event.importId, event);
    const [oldest] = remembered.keys();
    if (oldest && remembered.size > MAX_REMEMBERED_PROGRESS) remembered.delete(oldest);
  }

  /** A trailing-edge throttle for one running job. Stage changes and terminal events bypass it. */
  function createThrottle() {
    let latest: FullImportProgress | undefined;
    let sent: {readonly at: number; readonly stage: FullImportProgress["stage"]} | undefined;
    let cancelTimer: (() => void) | undefined;

    function dropPending(): void {
      cancelTimer?.();
      cancelTimer = undefined;
    }

    function flush(): void {
      dropPending();
      if (!latest) return;
      sent = {at: now(), stage: latest.stage};
      send(latest);
    }

    return {
      report(event: FullImportProgress): void {
        latest = withoutRegress(event, remembered.get(event.importId));
        remember(latest);
        const waitMs = sent?.stage === event.stage ? sent.at + intervalMs - now() : 0;
        if (waitMs <= 0 || TERMINAL_STAGES.has(event.stage)) flush();
        else cancelTimer ??= scheduleUnref(flush, Math.min(waitMs, intervalMs));
      },
      latest: () => latest,
      dispose: dropPending,
    };
  }

  return {
    /** Sends immediately, without throttling or remembering. */
    send,
    createThrottle,
    rememberedFor: (importId: string) => remembered.get(importId),
    close(): void {
      closed = true;
    },
  };
}
