import {createPoller} from "#src/lib/state/poller.ts";

const SCAN_INTERVAL_MS = 60_000;

export interface ScanSchedulerOptions<Target> {
  /** From the end of one pass to the start of the next. */
  readonly intervalMs?: number;
  /** Checked before each pass and each target. */
  readonly canRun: () => boolean;
  readonly scan: (signal: AbortSignal) => Promise<readonly Target[]>;
  readonly sync: (target: Target, signal: AbortSignal) => Promise<void>;
}

/** Periodically scans for targets and syncs them one after another. Stopping is final. */
export function createScanScheduler<Target>(options: ScanSchedulerOptions<Target>) {
  const {intervalMs = SCAN_INTERVAL_MS, canRun, scan, sync} = options;
  const poller = createPoller({
    interval: intervalMs,
    timeoutMs: null,
    when: canRun,
    async load(signal) {
      for (const target of await scan(signal)) {
        if (signal.aborted || !canRun()) return;
        // A failed target must not block the others; the next pass retries it.
        await sync(target, signal).catch(() => undefined);
      }
    },
  });
  let stopPolling: (() => void) | undefined;

  return {
    start(): void {
      stopPolling ??= poller.start();
    },
    refresh: poller.refresh,
    stop(): void {
      stopPolling ??= () => undefined;
      stopPolling();
    },
  };
}
