import {type BigIntStats, closeSync, constants, fstatSync, lstatSync, openSync, readSync} from "node:fs";
import {join} from "node:path";
import {sha256Hex} from "#shared/bytes/digests.ts";
import {isErrno} from "#shared/files/errno.ts";
import {ReviewError} from "#shell/git/review-errors.ts";
import {isReviewable} from "./reviewed-paths.ts";

// Everything here waits for the disk where it stands, which only the review's own thread may do: there it takes a
// fifth of the time that asynchronous calls need.

/** A folder on this disk. The numbers are texts, as they may exceed what a number holds exactly. */
export interface FolderIdentity {
  readonly path: string;
  readonly dev: string;
  readonly ino: string;
}

export interface FileStamp {
  readonly dev: string;
  readonly ino: string;
  readonly size: number;
  readonly mode: number;
  /** Milliseconds, with fractions. */
  readonly mtime: number;
  readonly ctime: number;
}

export interface FileState extends FileStamp {
  readonly hash: string;
}

export interface FoundEntry {
  readonly stat: FileStamp;
  readonly type: "file" | "link" | "directory" | "special";
  /** The folders between the top and the entry. */
  readonly parents: readonly FolderIdentity[];
}

/** What stands at a path of a working tree. */
export type WorktreeState =
  | FoundEntry
  | {readonly missing: true; readonly parents: readonly FolderIdentity[]}
  /** Something other than a folder stands on the way. */
  | {readonly blocked: true; readonly parents: readonly FolderIdentity[]}
  | {readonly unsupported: true};

export interface FileStateOptions {
  readonly maxBytes: number;
  /** The file as it was seen before. */
  readonly expected?: FileStamp;
  /** Folders that must stay the same while the file is read. */
  readonly parents: readonly FolderIdentity[];
}

/** The system does not tell what stands at a path. For a review, that is a change like any other. */
export class Unreadable extends ReviewError {
  constructor() {
    super("REVIEW_CHANGED");
  }
}

export const changed = () => new ReviewError("REVIEW_CHANGED");
export const unavailable = () => new ReviewError("REVIEW_UNAVAILABLE");

/** Two states, cores or stamps say the same when their JSON texts are equal. */
export function demandSame(left: object, right: object): void {
  if (JSON.stringify(left) !== JSON.stringify(right)) throw changed();
}

export function folderIdentity(path: string, {dev, ino}: BigIntStats): FolderIdentity {
  return {path, dev: String(dev), ino: String(ino)};
}

/** The state and contents of a regular file that nothing touched from the first look to the last. */
export function fileState(
  file: string,
  {maxBytes, expected, parents}: FileStateOptions,
): {readonly state: FileState; readonly bytes: Buffer} {
  const status = statusOf(file);
  if (status === undefined) throw changed();
  if (!status.isFile() || status.size > maxBytes) throw unavailable();
  const stamp = fileStamp(status);
  if (expected !== undefined) demandSame(expected, stamp);
  assertFolders(parents);
  const bytes = readWhole(file, stamp);
  assertFolders(parents);
  return {state: {...stamp, hash: sha256Hex(bytes)}, bytes};
}

function readWhole(file: string, stamp: FileStamp): Buffer {
  const handle = openUnfollowed(file);
  try {
    demandSame(fileStamp(fstatSync(handle, {bigint: true})), stamp);
    const buffer = Buffer.allocUnsafe(stamp.size + 1);
    let filled = 0;
    while (filled < buffer.length) {
      const bytes = readSync(handle, buffer, filled, buffer.length - filled, filled);
      if (bytes === 0) break;
      filled += bytes;
    }
    if (filled !== stamp.size) throw changed();
    demandSame(fileStamp(fstatSync(handle, {bigint: true})), stamp);
    const after = statusOf(file);
    if (after === undefined) throw changed();
    demandSame(fileStamp(after), stamp);
    return buffer.subarray(0, filled);
  } finally {
    closeSync(handle);
  }
}

function openUnfollowed(file: string): number {
  try {
    return openSync(file, constants.O_RDONLY | constants.O_NOFOLLOW | constants.O_NONBLOCK);
  } catch (error) {
    throw isErrno(error, "ENOENT", "ENOTDIR", "ELOOP") ? changed() : error;
  }
}

function assertFolders(folders: readonly FolderIdentity[]): void {
  for (const {path, dev, ino} of folders) {
    const status = statusOf(path);
    if (!status?.isDirectory() || String(status.dev) !== dev || String(status.ino) !== ino) throw changed();
  }
}

/** The folders on the way to an entry, as far as they are there. */
export type Way =
  | {readonly parents: readonly FolderIdentity[]}
  | Extract<WorktreeState, {readonly missing: true} | {readonly blocked: true}>;

/**
 * Looks at a path from the top down and follows no link. Who looks at many paths in one go may keep the `ways` to their
 * folders meanwhile, and so look at each folder once.
 */
export function worktreeState(top: string, relative: string, ways = new Map<string, Way>()): WorktreeState {
  if (!isReviewable(relative)) return {unsupported: true};
  const folder = relative.slice(0, Math.max(0, relative.lastIndexOf("/")));
  const way = ways.get(folder) ?? wayTo(top, folder);
  ways.set(folder, way);
  if ("missing" in way || "blocked" in way) return way;
  const {parents} = way;
  const status = statusOf(join(top, relative));
  return status === undefined
    ? {missing: true, parents}
    : {stat: fileStamp(status), type: typeOf(status), parents};
}

function wayTo(top: string, folder: string): Way {
  const parents: FolderIdentity[] = [];
  let path = top;
  for (const name of folder === "" ? [] : folder.split("/")) {
    path = join(path, name);
    const status = statusOf(path);
    if (status === undefined) return {missing: true, parents};
    parents.push(folderIdentity(path, status));
    if (!status.isDirectory()) return {blocked: true, parents};
  }
  return {parents};
}

export function isAbsent(path: string): boolean {
  return statusOf(path) === undefined;
}

function statusOf(path: string): BigIntStats | undefined {
  try {
    return lstatSync(path, {bigint: true, throwIfNoEntry: false});
  } catch {
    throw new Unreadable();
  }
}

function typeOf(status: BigIntStats): FoundEntry["type"] {
  if (status.isFile()) return "file";
  if (status.isSymbolicLink()) return "link";
  return status.isDirectory() ? "directory" : "special";
}

function fileStamp({dev, ino, size, mode, mtimeNs, ctimeNs}: BigIntStats): FileStamp {
  return {
    dev: String(dev),
    ino: String(ino),
    size: Number(size),
    mode: Number(mode),
    mtime: Number(mtimeNs) / 1e6,
    ctime: Number(ctimeNs) / 1e6,
  };
}
