import {promisify} from "node:util";
import {inflate, inflateSync} from "node:zlib";
import {fail} from "./transfer-settings.ts";

export const COMMIT = 1;
export const TREE = 2;
export const BLOB = 3;
const OFFSET_DELTA = 6;
const REFERENCE_DELTA = 7;

export type ObjectType = typeof COMMIT | typeof TREE | typeof BLOB;

export interface ObjectHeader {
  readonly type: ObjectType;
  /** The declared size, not yet verified by inflating. */
  readonly size: number;
  /** The offset of the compressed data. */
  readonly start: number;
}

const MAX_FURTHER_LENGTH_BYTES = 7;

/** Parses a pack object header. `end` is the offset at which the pack's objects must end. */
export function readObjectHeader(pack: Buffer, position: number, end: number): ObjectHeader {
  if (position >= end) fail("invalid-pack", "The project pack is truncated.");
  let start = position + 1;
  let byte = pack.readUInt8(position);
  const type = (byte >> 4) & 7;
  let size = byte & 15;
  // The size can exceed 32 bits, so multiply instead of shifting.
  for (let further = 0, unit = 16; byte >= 0x80; further++, unit *= 128) {
    if (further === MAX_FURTHER_LENGTH_BYTES || start >= end)
      fail("invalid-pack", "Invalid Git object length.");
    byte = pack.readUInt8(start++);
    size += (byte & 127) * unit;
  }
  if (type === OFFSET_DELTA || type === REFERENCE_DELTA)
    fail("unsupported-delta", "Project bundles must use the supported non-delta transfer format.");
  if (type !== COMMIT && type !== TREE && type !== BLOB)
    fail("invalid-pack", "Unsupported project object type.");
  return {type, size, start};
}

export interface InflatedObject {
  readonly content: Buffer;
  /** The end offset of the compressed data. */
  readonly end: number;
}

const CHUNK_BYTES = 1024 * 1024;
/** Objects up to this size are inflated synchronously; going through the thread pool is twenty times slower. */
const SMALL_BYTES = 64 * 1024;
const inflateAsync = promisify(inflate);

/** Inflates one object, with the output capped just above its declared size. */
export async function inflateObject(
  pack: Buffer,
  {size, start}: ObjectHeader,
  end: number,
): Promise<InflatedObject> {
  const options = {
    info: true,
    maxOutputLength: size + 1,
    chunkSize: Math.max(64, Math.min(size + 1, CHUNK_BYTES)),
  };
  let inflated: unknown;
  if (size <= SMALL_BYTES)
    try {
      // A deflate stream can be padded indefinitely, so the synchronous path reads only a typical length.
      inflated = inflateSync(pack.subarray(start, Math.min(end, start + 2 * size + 1024)), options);
    } catch {
      // Fall back to inflating from the whole input.
    }
  try {
    inflated ??= await inflateAsync(pack.subarray(start, end), options);
  } catch {
    fail("invalid-pack", "Invalid or oversized compressed project object.");
  }
  if (!isInflateInfo(inflated) || inflated.buffer.length !== size || inflated.engine.bytesWritten === 0)
    fail("invalid-pack", "Invalid project object size.");
  return {content: inflated.buffer, end: start + inflated.engine.bytesWritten};
}

/** zlib's result with `info: true`, which its type definitions do not describe. */
function isInflateInfo(
  result: unknown,
): result is {readonly buffer: Buffer; readonly engine: {readonly bytesWritten: number}} {
  return typeof result === "object" && result !== null && "buffer" in result && "engine" in result;
}
