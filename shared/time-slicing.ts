import type {Hash} from "node:crypto";
import {setImmediate} from "node:timers/promises";

const SLICE_MS = 5;
const DIGEST_CHUNK_BYTES = 1024 * 1024;

/** Cooperative time slicing: splits long synchronous work so that it does not block the event loop. */
export interface TimeSlicer {
  /** Whether the current slice is used up. Cheap enough to call for every item. */
  shouldYield(): boolean;
  /** Yields to the event loop and starts a new slice. */
  yield(): Promise<void>;
}

export function createTimeSlicer(): TimeSlicer {
  let deadline = performance.now() + SLICE_MS;
  return {
    shouldYield: () => performance.now() >= deadline,
    async yield() {
      await setImmediate();
      deadline = performance.now() + SLICE_MS;
    },
  };
}

/** Hashes `bytes` in chunks and returns the hex digest. */
export async function digestTimeSliced(hash: Hash, bytes: Uint8Array, slicer: TimeSlicer): Promise<string> {
  for (let start = 0; start < bytes.length; start += DIGEST_CHUNK_BYTES) {
    hash.update(bytes.subarray(start, start + DIGEST_CHUNK_BYTES));
    if (slicer.shouldYield()) await slicer.yield();
  }
  return hash.digest("hex");
}

/** Work that can be paused at every `yield`, so the same code runs synchronously or time-sliced. */
export type Steps<Result = void> = Generator<undefined, Result, undefined>;

export function runToCompletion<Result>(steps: Steps<Result>): Result {
  for (;;) {
    const step = steps.next();
    if (step.done) return step.value;
  }
}

/** Reading the clock costs more than a typical step. */
const STEPS_PER_CLOCK_READ = 16;

/** Runs `steps` in time slices. `check` is called regularly and cancels the work by throwing. */
export async function runTimeSliced<Result>(
  steps: Steps<Result>,
  slicer: TimeSlicer,
  check: () => void,
): Promise<Result> {
  for (;;) {
    check();
    for (let count = 0; count < STEPS_PER_CLOCK_READ; count++) {
      const step = steps.next();
      if (step.done) return step.value;
    }
    if (slicer.shouldYield()) await slicer.yield();
  }
}
