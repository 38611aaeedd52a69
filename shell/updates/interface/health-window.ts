import {scheduleUnref} from "#shared/schedule-unref.ts";
import {LIMITS} from "../format/limits.ts";

const LOADED = {timeoutMs: 20_000, probeTimeoutMs: LIMITS.probeTimeout};

/** Generous, because a slow machine must not lose a healthy version. */
const LOADING = {timeoutMs: 45_000, probeTimeoutMs: 15_000};

/** Users give up on a broken page before the verdict. */
const EARLY_PROBE_MS = 10_000;

/** True once the interface has rendered. index.html must therefore ship `#root` empty. */
const HEALTH_PROBE = `(document.getElementById("root")?.childElementCount ?? 0) > 0`;

export type HealthVerdict = "healthy" | "timeout" | "unresponsive";

export interface HealthListeners {
  readonly onVerdict: (verdict: HealthVerdict) => void;
  /** Called when the page seems broken, well before the verdict. May be called twice. */
  readonly onSuspicion: () => void;
}

export interface HealthWindowOptions {
  /** The page has not finished loading. Until it has, only an unresponsive page fails the check. */
  readonly isLoading?: boolean;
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
      {onVerdict, onSuspicion}: HealthListeners,
      {isLoading = false, ...timeouts}: HealthWindowOptions = {},
    ): () => void {
      const {timeoutMs, probeTimeoutMs} = {...(isLoading ? LOADING : LOADED), ...timeouts};
      let settled = false;
      let cancelTimer = scheduleUnref(probe, timeoutMs);
      let cancelEarlyTimer = scheduleUnref(probeEarly, EARLY_PROBE_MS);

      function cancel(): void {
        settled = true;
        cancelTimer();
        cancelEarlyTimer();
      }

      async function probeEarly(): Promise<void> {
        cancelEarlyTimer = scheduleUnref(onSuspicion, LIMITS.probeTimeout);
        const rendered = await evaluateInPage(HEALTH_PROBE).catch(() => false);
        cancelEarlyTimer();
        if (rendered !== true && !isLoading && !settled) onSuspicion();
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
        if (rendered === true) return settle("healthy");
        if (!isLoading) return settle("timeout");
        if (settled) return;
        // Slow, or the computer slept meanwhile.
        cancelTimer();
        cancelTimer = scheduleUnref(probe, timeoutMs);
      }

      cancelPending();
      cancelPending = cancel;
      return cancel;
    },
  };
}
