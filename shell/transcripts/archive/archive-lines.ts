import {readSync} from "node:fs";
import {decodeStrictUtf8} from "#shared/bytes/strict-text.ts";
import {isRow, type JsonRow} from "../json-rows.ts";
import {refuseArchive} from "./archive-errors.ts";

const CHUNK_BYTES = 32_768;
/** Start small: often only the first line is needed. */
const FIRST_CHUNK_BYTES = 4_096;
const LONG_LINE_BYTES = 1_048_576;
const LINE_FEED = 0x0a;

export interface Line {
  /** Includes the line feed. Valid until the next line is read. */
  readonly bytes: Uint8Array;
  /** Where the next line starts. */
  readonly end: number;
  /** False for an unterminated last line. */
  readonly newline: boolean;
}

/** Reads the line at an offset, up to `max` bytes including its line feed. */
export type LineAt = (offset: number, max: number) => Line;

/** Buffered line reader over the first `size` bytes of an open file. Sequential reads cost one pass. */
export function createLineReader(descriptor: number, size: number): LineAt {
  let held = Buffer.allocUnsafe(FIRST_CHUNK_BYTES);
  /** The range of the file that is buffered in `held`. */
  let start = 0;
  let end = 0;

  const growBuffer = (offset: number, max: number) => {
    const kept = held.subarray(offset - start, end - start);
    const isTight = held.length < kept.length + CHUNK_BYTES || held.length < 2 * CHUNK_BYTES;
    // Allocate the maximum at once for a very long line, to avoid repeatedly growing and copying the buffer.
    const isLong = held.length >= LONG_LINE_BYTES;
    const longest = Math.min(size - offset, max) + 2 * CHUNK_BYTES;
    if (isTight) held = Buffer.allocUnsafe(isLong ? longest : 2 * held.length);
    kept.copy(held);
    start = offset;
  };

  return (offset, max) => {
    if (offset < start || offset > end) start = end = offset;
    let searched = offset;
    while (true) {
      const found = held.subarray(0, end - start).indexOf(LINE_FEED, searched - start);
      const lineEnd = found === -1 ? end : start + found + 1;
      if (lineEnd - offset > max) refuseArchive("RECORD_TOO_LARGE", {byteOffset: offset});
      if (found !== -1 || lineEnd >= size)
        return {bytes: held.subarray(offset - start, lineEnd - start), end: lineEnd, newline: found !== -1};
      searched = end;
      if (end > start && held.length - (end - start) < CHUNK_BYTES) growBuffer(offset, max);
      const free = held.length - (end - start);
      const wanted = Math.min(CHUNK_BYTES, free, size - end, max + 1 - (end - offset));
      const read = readSync(descriptor, held, end - start, wanted, end);
      if (read === 0) refuseArchive("SOURCE_CHANGED");
      end += read;
    }
  };
}

/** Parses the JSON object on a line. A blank line becomes a placeholder row. */
export function parseLine({bytes, newline}: Line, offset: number): JsonRow {
  const text = decodeStrictUtf8(bytes) ?? refuseArchive("MALFORMED_RECORD", {byteOffset: offset});
  if (text.trim() === "") return {type: "archive-empty-line"};
  let row: unknown;
  try {
    row = JSON.parse(text.startsWith("\ufeff") ? text.slice(1) : text);
  } catch {
    refuseArchive(newline ? "MALFORMED_RECORD" : "INCOMPLETE_RECORD", {byteOffset: offset});
  }
  return isRow(row) ? row : refuseArchive("MALFORMED_RECORD", {byteOffset: offset});
}
