import type {Hash} from "node:crypto";
import {setImmediate as nextTurn} from "node:timers/promises";

const TURN_MS = 5;
const DIGEST_PIECE_BYTES = 1024 * 1024;

/** Divides long work on the event loop into turns, between which others are served. */
export interface Turns {
  /** Whether the work should wait for its next turn. Cheap enough to ask for every item. */
  isOver(): boolean;
  next(): Promise<void>;
}

export function createTurns(): Turns {
  let end = performance.now() + TURN_MS;
  return {
    isOver: () => performance.now() >= end,
    async next() {
      await nextTurn();
      end = performance.now() + TURN_MS;
    },
  };
}

/** Adds bytes to a hash; many of them take several turns. */
export async function digestInTurns(hash: Hash, bytes: Uint8Array, turns: Turns): Promise<string> {
  for (let start = 0; start < bytes.length; start += DIGEST_PIECE_BYTES) {
    hash.update(bytes.subarray(start, start + DIGEST_PIECE_BYTES));
    if (turns.isOver()) await turns.next();
  }
  return hash.digest("hex");
}

/** Work that can pause at every `yield`, whoever does it: at one go, or in turns. */
export type Steps<Result = void> = Generator<undefined, Result, undefined>;

export function finishAtOnce<Result>(steps: Steps<Result>): Result {
  for (;;) {
    const step = steps.next();
    if (step.done) return step.value;
  }
}

/** Steps are short: looking at the clock after each would take longer than many of them. */
const STEPS_AT_ONCE = 16;

/** Does the work in turns. `check` is asked again and again, and ends the work by throwing. */
export async function finishInTurns<Result>(
  steps: Steps<Result>,
  turns: Turns,
  check: () => void,
): Promise<Result> {
  for (;;) {
    check();
    for (let count = 0; count < STEPS_AT_ONCE; count++) {
      const step = steps.next();
      if (step.done) return step.value;
    }
    if (turns.isOver()) await turns.next();
  }
}
