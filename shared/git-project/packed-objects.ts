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
  /** As declared; nothing was inflated yet. */
  readonly size: number;
  /** Where the compressed contents begin. */
  readonly start: number;
}

const MAX_FURTHER_LENGTH_BYTES = 7;

/** Reads what stands in front of an object. `end` is where the pack's objects must end. */
export function readObjectHeader(pack: Buffer, position: number, end: number): ObjectHeader {
  if (position >= end) fail("invalid-pack", "The project pack is truncated.");
  let start = position + 1;
  let byte = pack.readUInt8(position);
  const type = (byte >> 4) & 7;
  let size = byte & 15;
  // The length may need more than 32 bits, so it is added up and never shifted.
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
  /** Where the compressed contents end. */
  readonly end: number;
}

const PIECE_BYTES = 1024 * 1024;
/** Up to here an object is inflated at once: handing each to another thread would take twenty times as long. */
const SMALL_BYTES = 64 * 1024;
const inflateAside = promisify(inflate);

/** Inflates one object, and hardly a byte more than its header declares. */
export async function inflateObject(
  pack: Buffer,
  {size, start}: ObjectHeader,
  end: number,
): Promise<InflatedObject> {
  const options = {
    info: true,
    maxOutputLength: size + 1,
    chunkSize: Math.max(64, Math.min(size + 1, PIECE_BYTES)),
  };
  let inflated: unknown;
  if (size <= SMALL_BYTES)
    try {
      // Compressed contents may be padded without end, so only what is usual is looked at here.
      inflated = inflateSync(pack.subarray(start, Math.min(end, start + 2 * size + 1024)), options);
    } catch {
      // The whole input decides.
    }
  try {
    inflated ??= await inflateAside(pack.subarray(start, end), options);
  } catch {
    fail("invalid-pack", "Invalid or oversized compressed project object.");
  }
  if (!isAnswerWithInfo(inflated) || inflated.buffer.length !== size || inflated.engine.bytesWritten === 0)
    fail("invalid-pack", "Invalid project object size.");
  return {content: inflated.buffer, end: start + inflated.engine.bytesWritten};
}

/** What the platform answers when asked for `info`, which its types do not tell. */
function isAnswerWithInfo(
  answer: unknown,
): answer is {readonly buffer: Buffer; readonly engine: {readonly bytesWritten: number}} {
  return typeof answer === "object" && answer !== null && "buffer" in answer && "engine" in answer;
}
