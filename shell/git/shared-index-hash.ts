import {createHash} from "node:crypto";
import type {GitObjectFormat} from "#shared/bytes/digests.ts";
import {ReviewError} from "./review-errors.ts";

const HEADER_BYTES = 12;
/** The stat data (times, device, inode, mode, owner, size) before an entry's object id. */
const ENTRY_STAT_BYTES = 40;
const EXTENDED_FLAG = 0x4000;
const PREFIX_LENGTH_BYTES = 10;
export const MAX_INDEX_ENTRIES = 500_000;

/**
 * Returns the hash of the shared index that a split index refers to, or null for an ordinary index. Parses
 * entry by entry, so "link" in a file name is never mistaken for the extension. Throws for a malformed index.
 */
export function sharedIndexHash(bytes: Buffer | null | undefined, format: GitObjectFormat): string | null {
  if (bytes === null || bytes === undefined) return null;
  const hashBytes = format === "sha256" ? 32 : 20;
  const end = bytes.length - hashBytes;
  assertValid(end >= HEADER_BYTES && bytes.toString("latin1", 0, 4) === "DIRC");
  const version = bytes.readUInt32BE(4);
  const entries = bytes.readUInt32BE(8);
  assertValid(version >= 2 && version <= 4 && entries <= MAX_INDEX_ENTRIES);
  assertValid(createHash(format).update(bytes.subarray(0, end)).digest().equals(bytes.subarray(end)));

  let position = HEADER_BYTES;
  for (let entry = 0; entry < entries; entry++) position = entryEnd(bytes, position, end, version, hashBytes);
  return linkedHash(bytes, position, end, hashBytes);
}

function entryEnd(bytes: Buffer, start: number, end: number, version: number, hashBytes: number): number {
  let position = start + ENTRY_STAT_BYTES + hashBytes + 2;
  assertValid(position <= end);
  if ((bytes.readUInt16BE(position - 2) & EXTENDED_FLAG) !== 0) {
    position += 2;
    assertValid(version > 2 && position <= end);
  }
  if (version === 4) {
    const limit = Math.min(end, position + PREFIX_LENGTH_BYTES);
    while (position < limit && bytes.readUInt8(position) >= 0x80) position++;
    assertValid(position < limit);
    position++;
  }
  const nameEnd = bytes.indexOf(0, position);
  assertValid(nameEnd >= 0 && nameEnd < end);
  const length = nameEnd + 1 - start;
  return start + (version === 4 ? length : Math.ceil(length / 8) * 8);
}

function linkedHash(bytes: Buffer, start: number, end: number, hashBytes: number): string | null {
  let hash: string | null = null;
  let position = start;
  while (position < end) {
    const data = position + 8;
    assertValid(data <= end);
    const size = bytes.readUInt32BE(position + 4);
    assertValid(data + size <= end);
    if (bytes.toString("latin1", position, position + 4) === "link") {
      assertValid(hash === null && size >= hashBytes);
      hash = bytes.toString("hex", data, data + hashBytes);
    }
    position = data + size;
  }
  assertValid(position === end);
  return hash;
}

function assertValid(condition: boolean): asserts condition {
  if (!condition) throw new ReviewError("REVIEW_UNAVAILABLE");
}
