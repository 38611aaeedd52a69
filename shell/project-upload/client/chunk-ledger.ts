import {FULL_PROJECT_PART_ORDER} from "#shared/complete-copy/copy-names.ts";
import {chunkCount, chunkLength, type ProjectUploadState} from "#shared/complete-copy/upload-protocol.ts";
import {type PersistedImportPart, partBytes} from "../jobs/import-state.ts";
import {stop} from "../upload-control.ts";

export interface Chunk {
  readonly part: PersistedImportPart;
  readonly index: number;
  readonly offset: number;
  readonly length: number;
}

const keyOf = (part: PersistedImportPart, index: unknown) => `${part.name}/${index}`;

/** Tracks which chunks the service has confirmed, and counts the uploaded bytes. */
export function createChunkLedger(parts: readonly PersistedImportPart[]) {
  const total = partBytes({parts});
  const ordered = FULL_PROJECT_PART_ORDER.flatMap(name => parts.filter(part => part.name === name));
  const received = new Set<string>();
  /** The bytes flushed so far in each chunk's current attempt. */
  const inFlight = new Map<Chunk, number>();
  let chunks: readonly Chunk[] = [];
  let confirmed = 0;
  let floor = 0;

  const isReceived = ({part, index}: Chunk) => received.has(keyOf(part, index));

  function recount(): void {
    confirmed = chunks.filter(isReceived).reduce((sum, chunk) => sum + chunk.length, 0);
  }

  return {
    total,
    isReceived,
    missingChunks: () => chunks.filter(chunk => !isReceived(chunk)),

    /** Takes the service's list of received chunks, replacing the known ones or adding to them. */
    adopt({chunkBytes, parts: sessionParts}: ProjectUploadState, {merge}: {readonly merge: boolean}): void {
      if (sessionParts.length !== parts.length) stop("INTEGRITY");
      if (!merge) received.clear();
      chunks = ordered.flatMap(part => {
        const remote = sessionParts.find(({name}) => name === part.name);
        const count = chunkCount(part.bytes, chunkBytes);
        // A session that expects other parts than the ones on disk can never verify.
        if (remote?.bytes !== part.bytes || remote.sha256 !== part.sha256 || remote.chunks !== count)
          stop("INTEGRITY");
        for (const index of remote.receivedChunks)
          if (Number.isSafeInteger(index)) received.add(keyOf(part, index));
        return Array.from({length: count}, (_, index) => ({
          part,
          index,
          offset: index * chunkBytes,
          length: chunkLength(part.bytes, chunkBytes, index),
        }));
      });
      recount();
    },

    markReceived({part, index}: Chunk): void {
      received.add(keyOf(part, index));
      recount();
    },

    addFlushed(chunk: Chunk, bytes: number): void {
      inFlight.set(chunk, (inFlight.get(chunk) ?? 0) + bytes);
    },

    endAttempt: (chunk: Chunk) => void inFlight.delete(chunk),

    /** Never decreases, even when an attempt fails or the service loses chunks. */
    completedBytes({verifying}: {readonly verifying: boolean}): number {
      const sent = [...inFlight.values()].reduce((sum, bytes) => sum + bytes, confirmed);
      floor = verifying ? total : Math.min(total, Math.max(floor, sent));
      return floor;
    },

    /** Starts counting from zero, for a new import id. */
    reset(): void {
      received.clear();
      confirmed = 0;
      floor = 0;
    },
  };
}
