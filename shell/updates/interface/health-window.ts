import {scheduleUnref} from "#shared/schedule-unref.ts";
import {LIMITS} from "../format/limits.ts";

const HEALTH_TIMEOUT_MS = 20_000;

/** True once the interface has rendered. index.html must therefore ship `#root` empty. */
const HEALTH_PROBE = `(document.getElementById("root")?.childElementCount ?? 0) > 0`;

export type HealthVerdict = "healthy" | "timeout" | "unresponsive";

export interface HealthWindowOptions {
  readonly timeoutMs?: number;
  readonly probeTimeoutMs?: number;
}

/** Probes a new interface version that has not reported ready in time. At most one probe is pending. */
export function createHealthWindow(evaluateInPage: (script: string) => Promise<unknown>) {
  let cancelPending = () => {};

  return {
    cancel: () => cancelPending(),

    /** Replaces the pending probe. The returned function cancels this one, even while it awaits the page. */
    arm(
      onVerdict: (verdict: HealthVerdict) => void,
      {timeoutMs = HEALTH_TIMEOUT_MS, probeTimeoutMs = LIMITS.probeTimeout}: HealthWindowOptions = {},
    ): () => void {
      let settled = false;
      let cancelTimer = scheduleUnref(probe, timeoutMs);

      function cancel(): void {
        settled = true;
        cancelTimer();
      }

      function settle(verdict: HealthVerdict): void {
        if (settled) return;
        cancel();
        onVerdict(verdict);
      }

      async function probe(): Promise<void> {
        // A page whose main thread is blocked never responds.
        cancelTimer = scheduleUnref(() => settle("unresponsive"), probeTimeoutMs);
        const rendered = await evaluateInPage(HEALTH_PROBE).catch(() => false);
        settle(rendered === true ? "healthy" : "timeout");
      }

      cancelPending();
      cancelPending = cancel;
      return cancel;
    },
  };
}
