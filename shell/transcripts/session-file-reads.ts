import {
  closeSync,
  constants,
  fstatSync,
  lstatSync,
  openSync,
  readSync,
  realpathSync,
  type Stats,
} from "node:fs";
import {stamp} from "#shared/files/plain-files.ts";

/**
 * Reads of the files in which local agents keep their sessions. Links and whatever is no regular file are refused, and
 * every read has a bound. All failures are errors for the caller to judge; their texts reach no user.
 */

const MAX_LINE_BYTES = 1_048_576;
const FILE_BUDGET_BYTES = 1_073_741_824;
const CHUNK_BYTES = 262_144;
const LINE_FEED = 0x0a;

/** What lies at a path itself; nothing where that cannot be looked at. */
export function lookAt(path: string): Stats | undefined {
  try {
    return lstatSync(path);
  } catch {
    return undefined;
  }
}

export interface RegularFile extends Disposable {
  readonly descriptor: number;
  readonly size: number;
  readonly mtimeMs: number;
}

/** Opens a file that is no link and that no link leads to. */
export function openRegular(path: string): RegularFile {
  if (realpathSync.native(path) !== path) throw new Error("A link leads to the session file.");
  const status = lstatSync(path);
  if (!status.isFile()) throw new Error("The session file is no regular file.");
  const descriptor = openSync(path, constants.O_RDONLY | constants.O_NOFOLLOW | constants.O_NONBLOCK);
  const close = () => closeSync(descriptor);
  if (stamp(fstatSync(descriptor)) !== stamp(status)) {
    close();
    throw new Error("The session file changed while it was being opened.");
  }
  return {descriptor, size: status.size, mtimeMs: status.mtimeMs, [Symbol.dispose]: close};
}

/** The first line of a file, when it ends within the first `max` bytes. */
export function readHead(
  path: string,
  max: number,
): {readonly line: string | null; readonly mtimeMs: number} {
  using file = openRegular(path);
  const {size, mtimeMs} = file;
  const bytes = readStart(file, Math.min(size, max));
  const lineFeed = bytes.indexOf(LINE_FEED);
  if (lineFeed !== -1) return {line: bytes.toString("utf8", 0, lineFeed), mtimeMs};
  const isWhole = bytes.length > 0 && bytes.length === size;
  return {line: isWhole ? bytes.toString() : null, mtimeMs};
}

/** The text of a file of at most `max` bytes. */
export function readWhole(path: string, max: number): string {
  using file = openRegular(path);
  if (file.size > max) throw new Error("The session file is too large.");
  return readStart(file, file.size).toString();
}

function readStart({descriptor}: RegularFile, length: number): Buffer {
  const bytes = Buffer.allocUnsafe(length);
  return bytes.subarray(0, readSync(descriptor, bytes, 0, length, 0));
}

export interface StreamOptions {
  /** Longer lines are passed over; they are never held whole. */
  readonly maxLineBytes?: number;
  /** How many of the first bytes are read. */
  readonly budget?: number;
  /** Asked after every line. */
  readonly shouldStop?: () => boolean;
}

/**
 * Hands over the lines of a file in their order. The last one may lack its end: it may still be being written, or the
 * budget cut it.
 */
export function streamLines(
  path: string,
  onLine: (line: string) => void,
  {maxLineBytes = MAX_LINE_BYTES, budget = FILE_BUDGET_BYTES, shouldStop = () => false}: StreamOptions = {},
): void {
  using file = openRegular(path);
  const end = Math.min(file.size, budget);
  const chunk = Buffer.allocUnsafe(Math.min(CHUNK_BYTES, end));
  /** What earlier chunks held of the current line, unless that is too long already. */
  let begun: Buffer[] = [];
  let begunBytes = 0;

  const finish = (rest: Buffer) => {
    const length = begunBytes + rest.length;
    const line = begun.length === 0 ? rest : Buffer.concat([...begun, rest]);
    begun = [];
    begunBytes = 0;
    if (length <= maxLineBytes) onLine(line.toString());
  };

  for (let position = 0; position < end; ) {
    const read = readSync(file.descriptor, chunk, 0, Math.min(chunk.length, end - position), position);
    if (read === 0) break;
    position += read;
    const bytes = chunk.subarray(0, read);
    let start = 0;
    for (
      let lineFeed = bytes.indexOf(LINE_FEED);
      lineFeed !== -1;
      lineFeed = bytes.indexOf(LINE_FEED, start)
    ) {
      finish(bytes.subarray(start, lineFeed));
      if (shouldStop()) return;
      start = lineFeed + 1;
    }
    begunBytes += read - start;
    if (begunBytes > maxLineBytes) begun = [];
    else begun.push(Buffer.from(bytes.subarray(start)));
  }
  if (begunBytes > 0) finish(Buffer.alloc(0));
}
