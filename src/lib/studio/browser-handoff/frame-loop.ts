/*
 * Requests frames one after another, passing the `seq` on screen so that only newer ones are
 * shown. Ordinary failures are retried with growing delays, while a lost handoff pauses the loop
 * until the owner calls `resume`.
 */
import {errorStatus} from "#src/lib/service/api.ts";
import {createPoller} from "#src/lib/state/poller.ts";
import {type HandoffFrame, isRouteUnavailable} from "./handoff-responses.ts";

const RETRY_STEP_MS = 1500;
const MAX_RETRY_MS = 10_000;
/** A service that returns nothing without holding the request must not be polled in a tight loop. */
const FAST_RESPONSE_MS = 200;
const EMPTY_RESPONSE_PAUSE_MS = 500;

interface FrameLoopOptions {
  /** The frame on screen. */
  readonly shown: () => HandoffFrame | null;
  readonly load: (after: number, signal: AbortSignal) => Promise<HandoffFrame | undefined>;
  readonly onFrame: (frame: HandoffFrame) => void;
  /** Retrying is pointless. The loop waits for `resume`. */
  readonly onLost: (error: unknown) => void;
}

const isLost = (error: unknown) => isRouteUnavailable(error) || errorStatus(error) === 404;

/** Long-polls one handoff's frames. */
export function startFrameLoop({shown, load, onFrame, onLost}: FrameLoopOptions) {
  let isPaused = false;
  const poller = createPoller<{frame?: HandoffFrame; pauseMs: number}>({
    timeoutMs: null,
    async load(signal) {
      const startedAt = Date.now();
      const after = shown()?.seq;
      const frame = await load(after ?? 0, signal);
      // Without a frame on screen any `seq` is accepted. Otherwise an equal or older one counts as
      // empty, so the picture never goes backwards.
      if (frame && (after === undefined || frame.seq > after)) return {frame, pauseMs: 0};
      return {pauseMs: Date.now() - startedAt < FAST_RESPONSE_MS ? EMPTY_RESPONSE_PAUSE_MS : 0};
    },
    interval({value, error, failures}) {
      if (failures === 0) return value?.pauseMs ?? 0;
      // The wait grows by 1500 ms per failure, 1500, 3000, 4500 and so on, and is capped at 10
      // seconds from the seventh.
      return isLost(error) ? null : Math.min(RETRY_STEP_MS * failures, MAX_RETRY_MS);
    },
    onValue: ({frame}) => frame && onFrame(frame),
    onError(error) {
      if (!isLost(error)) return;
      // Set before the callback, so that a `resume` triggered by it is not ignored.
      isPaused = true;
      onLost(error);
    },
  });
  return {
    stop: poller.start(),
    resume(): void {
      if (!isPaused) return;
      isPaused = false;
      void poller.refresh();
    },
  };
}

export type FrameLoop = ReturnType<typeof startFrameLoop>;
