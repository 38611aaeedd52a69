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
