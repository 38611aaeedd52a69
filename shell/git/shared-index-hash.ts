import {createHash} from "node:crypto";
import type {GitObjectFormat} from "#shared/bytes/digests.ts";
import {ReviewError} from "./review-errors.ts";

const HEADER_BYTES = 12;
/** Times, device, inode, mode, owner and size of an entry, in front of its object id. */
const ENTRY_STATUS_BYTES = 40;
const EXTENDED_FLAG = 0x4000;
const PREFIX_LENGTH_BYTES = 10;
export const MAX_INDEX_ENTRIES = 500_000;

/**
 * The hash of the shared index that a split index builds upon, or null when the index stands alone. The walk
 * follows the format's own boundaries, so "link" in a file name never counts; a malformed index is refused.
 */
export function sharedIndexHash(bytes: Buffer | null | undefined, format: GitObjectFormat): string | null {
  if (bytes === null || bytes === undefined) return null;
  const hashBytes = format === "sha256" ? 32 : 20;
  const end = bytes.length - hashBytes;
  demand(end >= HEADER_BYTES && bytes.toString("latin1", 0, 4) === "DIRC");
  const version = bytes.readUInt32BE(4);
  const entries = bytes.readUInt32BE(8);
  demand(version >= 2 && version <= 4 && entries <= MAX_INDEX_ENTRIES);
  demand(createHash(format).update(bytes.subarray(0, end)).digest().equals(bytes.subarray(end)));

  let position = HEADER_BYTES;
  for (let entry = 0; entry < entries; entry++) position = entryEnd(bytes, position, end, version, hashBytes);
  return linkedHash(bytes, position, end, hashBytes);
}

function entryEnd(bytes: Buffer, start: number, end: number, version: number, hashBytes: number): number {
  let position = start + ENTRY_STATUS_BYTES + hashBytes + 2;
  demand(position <= end);
  if ((bytes.readUInt16BE(position - 2) & EXTENDED_FLAG) !== 0) {
    position += 2;
    demand(version > 2 && position <= end);
  }
  if (version === 4) {
    const limit = Math.min(end, position + PREFIX_LENGTH_BYTES);
    while (position < limit && bytes.readUInt8(position) >= 0x80) position++;
    demand(position < limit);
    position++;
  }
  const nameEnd = bytes.indexOf(0, position);
  demand(nameEnd >= 0 && nameEnd < end);
  const length = nameEnd + 1 - start;
  return start + (version === 4 ? length : Math.ceil(length / 8) * 8);
}

function linkedHash(bytes: Buffer, start: number, end: number, hashBytes: number): string | null {
  let hash: string | null = null;
  let position = start;
  while (position < end) {
    const data = position + 8;
    demand(data <= end);
    const size = bytes.readUInt32BE(position + 4);
    demand(data + size <= end);
    if (bytes.toString("latin1", position, position + 4) === "link") {
      demand(hash === null && size >= hashBytes);
      hash = bytes.toString("hex", data, data + hashBytes);
    }
    position = data + size;
  }
  demand(position === end);
  return hash;
}

function demand(condition: boolean): asserts condition {
  if (!condition) throw new ReviewError("REVIEW_UNAVAILABLE");
}
