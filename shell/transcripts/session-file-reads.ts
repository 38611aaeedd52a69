import {closeSync, fstatSync, lstatSync, readSync, realpathSync, type Stats} from "node:fs";
import {openPlainFileSync, readIntoSync, stamp} from "#shared/files/plain-files.ts";

/**
 * Bounded reads of local agents' session files. Symlinks and non-regular files are rejected. Callers handle every
 * error; the messages are never shown to users.
 */

const MAX_LINE_BYTES = 1_048_576;
const FILE_BUDGET_BYTES = 1_073_741_824;
const CHUNK_BYTES = 262_144;
const LINE_FEED = 0x0a;

/** Returns undefined if `lstat` fails for any reason. */
export function tryLstat(path: string): Stats | undefined {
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

/** Opens a regular file whose path contains no symlink. */
export function openRegular(path: string): RegularFile {
  if (realpathSync.native(path) !== path) throw new Error("A link leads to the session file.");
  const status = lstatSync(path);
  if (!status.isFile()) throw new Error("The session file is no regular file.");
  const descriptor = openPlainFileSync(path);
  const close = () => closeSync(descriptor);
  if (stamp(fstatSync(descriptor)) !== stamp(status)) {
    close();
    throw new Error("The session file changed while it was being opened.");
  }
  return {descriptor, size: status.size, mtimeMs: status.mtimeMs, [Symbol.dispose]: close};
}

/** Reads the first line of a file, which must end within `max` bytes. */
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

/** Reads a text file of at most `max` bytes. */
export function readWhole(path: string, max: number): string {
  using file = openRegular(path);
  if (file.size > max) throw new Error("The session file is too large.");
  return readStart(file, file.size).toString();
}

function readStart({descriptor}: RegularFile, length: number): Buffer {
  const bytes = Buffer.allocUnsafe(length);
  return bytes.subarray(0, readIntoSync(descriptor, bytes));
}

export interface StreamOptions {
  /** Longer lines are skipped without being buffered. */
  readonly maxLineBytes?: number;
  /** Maximum number of bytes to read. */
  readonly budget?: number;
  /** Called after every line. */
  readonly shouldStop?: () => boolean;
}

/** Streams a file's lines in order. The last one may be incomplete: still being written, or cut by the budget. */
export function streamLines(
  path: string,
  onLine: (line: string) => void,
  {maxLineBytes = MAX_LINE_BYTES, budget = FILE_BUDGET_BYTES, shouldStop = () => false}: StreamOptions = {},
): void {
  using file = openRegular(path);
  const end = Math.min(file.size, budget);
  const chunk = Buffer.allocUnsafe(Math.min(CHUNK_BYTES, end));
  /** Earlier chunks of the current line, dropped once it exceeds the limit. */
  let pending: Buffer[] = [];
  let pendingBytes = 0;

  const finish = (rest: Buffer) => {
    const length = pendingBytes + rest.length;
    const line = pending.length === 0 ? rest : Buffer.concat([...pending, rest]);
    pending = [];
    pendingBytes = 0;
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
    pendingBytes += read - start;
    if (pendingBytes > maxLineBytes) pending = [];
    else pending.push(Buffer.from(bytes.subarray(start)));
  }
  if (pendingBytes > 0) finish(Buffer.alloc(0));
}
