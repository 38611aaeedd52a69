import {type BigIntStats, closeSync, fstatSync, lstatSync} from "node:fs";
import {join} from "node:path";
import {sha256Hex} from "#shared/bytes/digests.ts";
import {isErrno} from "#shared/files/errno.ts";
import {openPlainFileSync, readIntoSync} from "#shared/files/plain-files.ts";
import {ReviewError} from "#shell/git/review-errors.ts";
import {isReviewable} from "./reviewed-paths.ts";

// Everything here is synchronous, so it may only run on the review worker thread. There it is five times faster
// than the asynchronous API.

/** Identifies a folder on disk. The numbers are strings because they can exceed `Number.MAX_SAFE_INTEGER`. */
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
  /** Fractional milliseconds. */
  readonly mtime: number;
  readonly ctime: number;
}

export interface FileState extends FileStamp {
  readonly hash: string;
}

export interface FoundEntry {
  readonly stat: FileStamp;
  readonly type: "file" | "link" | "directory" | "special";
  /** The folders between the top level and the entry. */
  readonly parents: readonly FolderIdentity[];
}

/** The state of one path in a working tree. */
export type WorktreeState =
  | FoundEntry
  | {readonly missing: true; readonly parents: readonly FolderIdentity[]}
  /** An ancestor is not a folder. */
  | {readonly blocked: true; readonly parents: readonly FolderIdentity[]}
  | {readonly unsupported: true};

export interface FileStateOptions {
  readonly maxBytes: number;
  /** The stamp from an earlier stat, which must still match. */
  readonly expected?: FileStamp;
  /** Folders that must not be replaced during the read. */
  readonly parents: readonly FolderIdentity[];
}

/** A path could not be stat-ed. A review treats that as a change. */
export class UnreadablePathError extends ReviewError {
  constructor() {
    super("REVIEW_CHANGED");
  }
}

export const changed = () => new ReviewError("REVIEW_CHANGED");
export const unavailable = () => new ReviewError("REVIEW_UNAVAILABLE");

/** Throws unless two states, cores or stamps serialize to the same JSON. */
export function assertSame(left: object, right: object): void {
  if (JSON.stringify(left) !== JSON.stringify(right)) throw changed();
}

export function folderIdentity(path: string, {dev, ino}: BigIntStats): FolderIdentity {
  return {path, dev: String(dev), ino: String(ino)};
}

/** Reads a regular file's state and contents. Throws if it changes during the read. */
export function fileState(
  file: string,
  {maxBytes, expected, parents}: FileStateOptions,
): {readonly state: FileState; readonly bytes: Buffer} {
  const status = statusOf(file);
  if (status === undefined) throw changed();
  if (!status.isFile() || status.size > maxBytes) throw unavailable();
  const stamp = fileStamp(status);
  if (expected !== undefined) assertSame(expected, stamp);
  assertFolders(parents);
  const bytes = readWhole(file, stamp);
  assertFolders(parents);
  return {state: {...stamp, hash: sha256Hex(bytes)}, bytes};
}

function readWhole(file: string, stamp: FileStamp): Buffer {
  const handle = openNoFollow(file);
  try {
    assertSame(fileStamp(fstatSync(handle, {bigint: true})), stamp);
    const buffer = Buffer.allocUnsafe(stamp.size + 1);
    const filled = readIntoSync(handle, buffer);
    if (filled !== stamp.size) throw changed();
    assertSame(fileStamp(fstatSync(handle, {bigint: true})), stamp);
    const after = statusOf(file);
    if (after === undefined) throw changed();
    assertSame(fileStamp(after), stamp);
    return buffer.subarray(0, filled);
  } finally {
    closeSync(handle);
  }
}

function openNoFollow(file: string): number {
  try {
    return openPlainFileSync(file);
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

/** The ancestor folders of an entry, as far as they exist. */
export type Ancestry =
  | {readonly parents: readonly FolderIdentity[]}
  | Extract<WorktreeState, {readonly missing: true} | {readonly blocked: true}>;

/**
 * Stats a path from the top down without following symlinks. When checking a batch of paths, share one
 * `ancestryCache` so that each folder is stat-ed once.
 */
export function worktreeState(
  top: string,
  relative: string,
  ancestryCache = new Map<string, Ancestry>(),
): WorktreeState {
  if (!isReviewable(relative)) return {unsupported: true};
  const folder = relative.slice(0, Math.max(0, relative.lastIndexOf("/")));
  const ancestry = ancestryCache.get(folder) ?? statAncestors(top, folder);
  ancestryCache.set(folder, ancestry);
  if ("missing" in ancestry || "blocked" in ancestry) return ancestry;
  const {parents} = ancestry;
  const status = statusOf(join(top, relative));
  return status === undefined
    ? {missing: true, parents}
    : {stat: fileStamp(status), type: typeOf(status), parents};
}

function statAncestors(top: string, folder: string): Ancestry {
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
    throw new UnreadablePathError();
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
