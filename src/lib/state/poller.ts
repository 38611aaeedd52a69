import {untilAborted} from "#shared/until-aborted.ts";
import {anyOf, type WakeSource} from "./wake-sources.ts";

const DEFAULT_TIMEOUT_MS = 30_000;

/** What the next interval may depend on. */
export interface PollHistory<Value> {
  /** The last successful result; it survives later failures. */
  readonly value: Value | undefined;
  /** What the last load threw; undefined after a success. */
  readonly error: unknown;
  /** Consecutive failures, for backoff. */
  readonly failures: number;
}

export interface PollOptions<Value> {
  /**
   * Milliseconds from the end of one load to the start of the next; null (the default) loads only on demand. To slow
   * down in a background window: `() => stretchPollInterval(1500)`.
   */
  readonly interval?: number | null | ((history: PollHistory<Value>) => number | null);
  /** Aborts a load and fails it with a `TimeoutError`. 30 s by default; null for none. */
  readonly timeoutMs?: number | null;
  /** Events that call `refresh`: `onFocus`, `onVisible`, `onOnline`, `onRoomSignal(roomId)` or any other source. */
  readonly wakeOn?: readonly WakeSource[];
  /** Skips the load, but not the schedule, while it returns false. For example `isPageVisible`. */
  readonly when?: () => boolean;
}

export interface PollerOptions<Value> extends PollOptions<Value> {
  readonly load: (signal: AbortSignal) => Promise<Value>;
  /** False waits one interval before the first load. */
  readonly immediate?: boolean;
  /** Neither this nor `onError` is called for a load that was superseded, discarded or stopped. */
  readonly onValue?: (value: Value) => void;
  readonly onError?: (error: unknown) => void;
}

export interface Poller<Value> {
  /** Starts polling. Returns a stop function; a stopped poller can be started again. */
  readonly start: () => () => void;
  /** Loads now, or joins the load in flight. Never rejects. */
  readonly refresh: () => Promise<void>;
  /** Aborts the load in flight and loads again. Use it after a write, which that load may predate. */
  readonly reload: () => Promise<void>;
  /** Takes a value obtained elsewhere, such as a write's response, in place of the load in flight. */
  readonly accept: (value: Value) => void;
  /** Evaluates `interval` again after something it depends on has changed. */
  readonly reschedule: () => void;
}

type Outcome<Value> = {readonly value: Value} | {readonly error: unknown};

/** Settles on abort even when `load` ignores its signal, as IPC calls do. */
async function attempt<Value>(
  load: (signal: AbortSignal) => Promise<Value>,
  controller: AbortController,
  timeoutMs: number | null,
): Promise<Outcome<Value>> {
  const {signal} = controller;
  const timeOut = () => controller.abort(new DOMException("The request timed out.", "TimeoutError"));
  const timer = timeoutMs === null ? undefined : setTimeout(timeOut, timeoutMs);
  try {
    return {value: await untilAborted(load(signal), signal)};
  } catch (error) {
    return {error};
  } finally {
    clearTimeout(timer);
  }
}

/** Loads a value repeatedly with at most one request in flight. Components use `useResource`. */
export function createPoller<Value>(options: PollerOptions<Value>): Poller<Value> {
  const {
    load,
    interval = null,
    timeoutMs = DEFAULT_TIMEOUT_MS,
    wakeOn = [],
    when,
    immediate = true,
  } = options;
  let isStarted = false;
  let history: PollHistory<Value> = {value: undefined, error: undefined, failures: 0};
  let inFlight: {readonly controller: AbortController; readonly done: Promise<void>} | undefined;
  let wait: {readonly ms: number; readonly timer: ReturnType<typeof setTimeout>} | undefined;
  let idleSince = 0;

  const cancelWait = () => {
    clearTimeout(wait?.timer);
    wait = undefined;
  };

  const cancel = () => {
    cancelWait();
    inFlight?.controller.abort();
    inFlight = undefined;
  };

  const reschedule = () => {
    if (!isStarted || inFlight) return;
    const ms = typeof interval === "function" ? interval(history) : interval;
    if (ms === wait?.ms) return;
    cancelWait();
    if (ms === null) return;
    const elapsed = Math.max(0, Date.now() - idleSince);
    wait = {ms, timer: setTimeout(refresh, Math.max(0, ms - elapsed))};
  };

  const becomeIdle = () => {
    inFlight = undefined;
    idleSince = Date.now();
    reschedule();
  };

  const settle = (outcome: Outcome<Value>) => {
    history =
      "value" in outcome
        ? {value: outcome.value, error: undefined, failures: 0}
        : {value: history.value, error: outcome.error, failures: history.failures + 1};
    // Schedule first so that a callback that throws cannot end the polling.
    becomeIdle();
    if ("value" in outcome) options.onValue?.(outcome.value);
    else options.onError?.(outcome.error);
    // The callback may have changed what the interval depends on.
    reschedule();
  };

  const refresh = async (): Promise<void> => {
    if (!isStarted) return;
    if (inFlight) return inFlight.done;
    cancelWait();
    if (when && !when()) return becomeIdle();
    const controller = new AbortController();
    const done = attempt(load, controller, timeoutMs).then(outcome => {
      if (inFlight?.controller === controller) settle(outcome);
    });
    inFlight = {controller, done};
    return done;
  };

  return {
    start() {
      isStarted = true;
      const unsubscribe = anyOf(wakeOn)(() => void refresh());
      if (immediate) void refresh();
      else becomeIdle();
      return () => {
        isStarted = false;
        unsubscribe();
        cancel();
      };
    },
    refresh,
    reload() {
      cancel();
      return refresh();
    },
    accept(value) {
      if (!isStarted) return;
      cancel();
      settle({value});
    },
    reschedule,
  };
}
