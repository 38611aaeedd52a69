/*
 * Collects input for a moment, merges neighbouring events and sends the rest in batches, one after
 * another. A push starts a timer, which leads through `flush` to `drain`; while that runs, new
 * events simply join the queue.
 */
import {
  BROWSER_HANDOFF_LIMITS,
  type HandoffInputEvent,
  MAX_BATCH_EVENTS,
  MAX_SCROLL_PX,
} from "#shared/service/handoff-requests.ts";

const FLUSH_DELAY_MS = 100;

function merge(last: HandoffInputEvent | undefined, next: HandoffInputEvent): HandoffInputEvent | undefined {
  if (last?.type === "type" && next.type === "type") {
    const text = last.text + next.text;
    return text.length <= BROWSER_HANDOFF_LIMITS.typeChars ? {type: "type", text} : undefined;
  }
  if (last?.type === "scroll" && next.type === "scroll") {
    const dy = last.dy + next.dy;
    return Math.abs(dy) <= MAX_SCROLL_PX ? {type: "scroll", dy} : undefined;
  }
  return undefined;
}

/** Gathers input briefly and sends it in order, one batch at a time. `sendBatch` must not reject. */
export function createInputQueue(sendBatch: (events: readonly HandoffInputEvent[]) => Promise<void>) {
  let queue: HandoffInputEvent[] = [];
  let timer: ReturnType<typeof setTimeout> | undefined;
  let draining: Promise<void> | undefined;

  function cancelTimer(): void {
    clearTimeout(timer);
    timer = undefined;
  }

  async function drain(): Promise<void> {
    while (queue.length > 0) await sendBatch(queue.splice(0, MAX_BATCH_EVENTS));
    draining = undefined;
  }

  /** Resolves once everything queued has been sent. */
  async function flush(): Promise<void> {
    cancelTimer();
    // The check is essential: on an empty queue `drain` would finish before the assignment,
    // leaving `draining` set for good and no timer ever started again.
    if (queue.length > 0) draining ??= drain();
    await draining;
  }

  return {
    flush,
    /** Returns false when the queue is full. */
    push(event: HandoffInputEvent): boolean {
      // Merging is tried first, so a full queue still accepts text or scrolling that fits into its
      // last event.
      const merged = merge(queue.at(-1), event);
      if (merged) queue[queue.length - 1] = merged;
      else if (queue.length < BROWSER_HANDOFF_LIMITS.queuedInputs) queue.push(event);
      else return false;
      if (!draining) timer ??= setTimeout(flush, FLUSH_DELAY_MS);
      return true;
    },
    clear(): void {
      cancelTimer();
      // A batch already handed over is not recalled, but the drain loop then finds nothing more to
      // send.
      queue = [];
    },
  };
}

export type InputQueue = ReturnType<typeof createInputQueue>;
