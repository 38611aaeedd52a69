import {constants, openSync, readSync, type Stats} from "node:fs";
import {chmod, type FileHandle, lstat, mkdtemp, open, opendir, realpath, rm, unlink} from "node:fs/promises";
import {tmpdir} from "node:os";
import {isAbsolute, join, relative, sep} from "node:path";

type Inode = Pick<Stats, "dev" | "ino">;
export type FileIdentity = Pick<Stats, "dev" | "ino" | "mode" | "size" | "mtimeMs" | "ctimeMs">;

/** Equal stamps mean the same file (device and inode) with unchanged content, mode and location. */
export function stamp(status: FileIdentity): string {
  return [status.dev, status.ino, status.mode, status.size, status.mtimeMs, status.ctimeMs].join(":");
}

/** Whether two stats are of the same inode, whatever has changed about it. */
export const isSameFile = (a: Inode, b: Inode) => a.dev === b.dev && a.ino === b.ino;

/** Whether a file belongs to the current user. Always false on platforms without user ids. */
export const isOwned = (status: Stats) => status.uid === process.getuid?.();

/** Whether a value is an absolute path that is safe to pass to child processes and to show in messages. */
export function validAbsolute(path: unknown): path is string {
  return typeof path === "string" && path.length <= 4096 && isAbsolute(path) && !/[\0-\x1f]/.test(path);
}

/** Whether `path` is `folder` or a descendant of it. Both must be absolute and canonical. */
export function within(folder: string, path: string): boolean {
  const rest = relative(folder, path);
  return rest === "" || (rest !== ".." && !rest.startsWith(`..${sep}`) && !rest.startsWith(sep));
}

const READ_PLAIN = constants.O_RDONLY | constants.O_NOFOLLOW | constants.O_NONBLOCK;

/**
 * Opens a file for reading without following a final symlink or blocking on a FIFO. Callers must `stat` the
 * handle and check for a regular file before reading.
 */
export function openPlainFile(path: string): Promise<FileHandle> {
  return open(path, READ_PLAIN);
}

/** Synchronous `openPlainFile`; returns the file descriptor. */
export const openPlainFileSync = (path: string): number => openSync(path, READ_PLAIN);

/**
 * Reads from `position` until `buffer` is full or the file ends, and returns the number of bytes read. A buffer one
 * byte longer than the expected size detects a file that grew.
 */
export async function readInto(file: FileHandle, buffer: Uint8Array, position = 0): Promise<number> {
  let filled = 0;
  while (filled < buffer.length) {
    const {bytesRead} = await file.read(buffer, filled, buffer.length - filled, position + filled);
    if (bytesRead === 0) break;
    filled += bytesRead;
  }
  return filled;
}

/** Synchronous `readInto`. */
export function readIntoSync(descriptor: number, buffer: Uint8Array, position = 0): number {
  let filled = 0;
  while (filled < buffer.length) {
    const bytesRead = readSync(descriptor, buffer, filled, buffer.length - filled, position + filled);
    if (bytesRead === 0) break;
    filled += bytesRead;
  }
  return filled;
}

/** Creates a temporary folder with mode 0700 and returns its canonical path. */
export async function makePrivateFolder(prefix: string, parent = tmpdir()): Promise<string> {
  const folder = await realpath(await mkdtemp(join(parent, prefix)));
  await chmod(folder, 0o700);
  return folder;
}

/** Removes a folder recursively without following symlinks. Retries while an exiting process still holds files. */
export async function removePrivateFolder(folder: string): Promise<void> {
  try {
    if ((await lstat(folder)).isDirectory()) await unlinkInBatches(folder);
  } catch {
    // `rm` retries whatever is left and reports what cannot be removed.
  }
  await rm(folder, {recursive: true, force: true, maxRetries: 3});
}

const UNLINK_BATCH = 64;

/** `rm` starts on all entries of a folder at once, which blocks the event loop for seconds when there are 100,000. */
async function unlinkInBatches(folder: string): Promise<void> {
  const batch: string[] = [];
  const flush = () => Promise.allSettled(batch.splice(0).map(path => unlink(path)));
  for await (const entry of await opendir(folder, {bufferSize: UNLINK_BATCH})) {
    const path = join(folder, entry.name);
    if (entry.isDirectory()) await removePrivateFolder(path);
    else batch.push(path);
    if (batch.length === UNLINK_BATCH) await flush();
  }
  await flush();
}
