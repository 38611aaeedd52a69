import {closeSync, fstatSync, lstatSync, opendirSync, realpathSync, type Stats} from "node:fs";
import {sha256Hex} from "#shared/bytes/digests.ts";
import {isErrno} from "#shared/files/errno.ts";
import {openPlainFileSync, readIntoSync} from "#shared/files/plain-files.ts";
import {archiveError, HISTORY_ARCHIVE_LIMITS, refuseArchive} from "./archive-errors.ts";

/**
 * Safe reads of files and folders that other programs are writing to. The calls are synchronous: the archive runs in a
 * worker thread, where that is many times faster than awaiting each one.
 */

/** Fingerprints a file's identity and state; revisions are derived from it. */
export function stamp({dev, ino, size, mtimeMs, ctimeMs}: Stats): string {
  return [dev, ino, size, mtimeMs, ctimeMs].join(":");
}

export function directoryStamp({dev, ino, mtimeMs, ctimeMs}: Stats): string {
  return [dev, ino, mtimeMs, ctimeMs].join(":");
}

export const revisionOf = (status: Stats): string => sha256Hex(stamp(status));

const OWN_USER = process.getuid?.();

type PathKind = "file" | "folder";

/** Stats a path, requiring that the current user owns it and that it contains no symlink. */
export function safePath(path: string, kind: PathKind): Stats {
  return safePathIfExists(path, kind) ?? refuseArchive("UNREADABLE_SOURCE");
}

function safePathIfExists(path: string, kind: PathKind): Stats | undefined {
  try {
    if (realpathSync.native(path) !== path) refuseArchive("UNSAFE_SOURCE");
    const status = lstatSync(path);
    const isKind = kind === "folder" ? status.isDirectory() : status.isFile() && status.nlink === 1;
    const isOwn = OWN_USER === undefined || status.uid === OWN_USER;
    return isKind && isOwn ? status : refuseArchive("UNSAFE_SOURCE");
  } catch (error) {
    if (isErrno(error, "ENOENT")) return undefined;
    throw archiveError(error);
  }
}

/**
 * Runs a read and throws, without retrying, if the file changes meanwhile. With an expected revision, the file must
 * also be the one that was listed.
 */
export function withFile<Result>(
  path: string,
  expectedRevision: string | undefined,
  read: (descriptor: number, status: Stats) => Result,
): Result {
  const status = safePath(path, "file");
  const expected = stamp(status);
  if (expectedRevision !== undefined && sha256Hex(expected) !== expectedRevision)
    refuseArchive("SOURCE_CHANGED");
  let descriptor: number | undefined;
  try {
    descriptor = openPlainFileSync(path);
    if (stamp(fstatSync(descriptor)) !== expected) refuseArchive("SOURCE_CHANGED");
    const result = read(descriptor, status);
    const isSame = stamp(fstatSync(descriptor)) === expected && stamp(safePath(path, "file")) === expected;
    return isSame ? result : refuseArchive("SOURCE_CHANGED");
  } catch (error) {
    throw archiveError(error);
  } finally {
    if (descriptor !== undefined) closeSync(descriptor);
  }
}

/** Reads bytes at an offset; returns fewer at end of file. */
export function readBytes(descriptor: number, offset: number, length: number): Buffer {
  const bytes = Buffer.allocUnsafeSlow(length);
  return bytes.subarray(0, readIntoSync(descriptor, bytes, offset));
}

export interface FolderNames {
  /** Ascending by UTF-16 code units. */
  readonly names: readonly string[];
  readonly stamp: string;
  /** The last change is old enough that any further change would alter the stamp. */
  readonly isSettled: boolean;
}

/** File system timestamps have a granularity of up to two seconds. */
const SETTLED_MS = 3_000;

/**
 * Lists a folder, or returns undefined if it is missing. With `expectedStamp` from an earlier page, the folder must
 * exist unchanged.
 */
export function namesIn(folder: string, expectedStamp?: string): FolderNames | undefined {
  const status =
    expectedStamp === undefined ? safePathIfExists(folder, "folder") : safePath(folder, "folder");
  if (status === undefined) return undefined;
  const current = directoryStamp(status);
  if (expectedStamp !== undefined && current !== expectedStamp) refuseArchive("SOURCE_CHANGED");
  const isSettled = Date.now() - Math.max(status.mtimeMs, status.ctimeMs) > SETTLED_MS;
  const names = readNames(folder);
  if (directoryStamp(safePath(folder, "folder")) !== current) refuseArchive("SOURCE_CHANGED");
  return {names: names.sort(), stamp: current, isSettled};
}

function readNames(folder: string): string[] {
  try {
    using entries = opendirSync(folder, {bufferSize: 1_024});
    const names: string[] = [];
    for (let entry = entries.readSync(); entry; entry = entries.readSync()) {
      if (names.length === HISTORY_ARCHIVE_LIMITS.directoryEntries) refuseArchive("DIRECTORY_TOO_LARGE");
      names.push(entry.name);
    }
    return names;
  } catch (error) {
    throw archiveError(error);
  }
}
