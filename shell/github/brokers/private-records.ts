import {randomUUID} from "node:crypto";
import type {Stats} from "node:fs";
import {link, lstat, mkdir, readdir, realpath, rm} from "node:fs/promises";
import {basename, dirname, isAbsolute, join} from "node:path";
import {isErrno} from "#shared/files/errno.ts";
import {isOwned, isSameFile, stamp} from "#shared/files/plain-files.ts";
import {RepositoryTransferError} from "#shared/repository-transfer/transfer-errors.ts";
import {fsyncDirectory, replacePrivateFile, writeNewFile} from "#shell/files/private-files.ts";
import {stableBytes} from "#shell/git/metadata-reads.ts";
import {CredentialsUnavailableError} from "./broker-error.ts";

const MAX_RECORD_BYTES = 65_536;
const TEMPORARY_SUFFIX = ".tmp";

/** Whether a file belongs to the current user and grants nothing to anyone else. */
export const isPrivate = (status: Stats) => isOwned(status) && (status.mode & 0o077) === 0;

/** Whether a regular file is private and has no other hard link through which it could be reached. */
export const isPrivateFile = (status: Stats) => status.isFile() && status.nlink === 1 && isPrivate(status);

/** Throws unless the path is a private folder with no symlink anywhere on the way to it. */
export async function privateDirectory(path: string): Promise<void> {
  if (!isAbsolute(path) || (await realpath(path)) !== path) throw new CredentialsUnavailableError();
  const status = await lstat(path);
  if (!status.isDirectory() || !isPrivate(status)) throw new CredentialsUnavailableError();
}

/** Creates a private folder and its parents. An existing folder is checked, never repaired. */
export async function ensurePrivateDirectory(path: string): Promise<void> {
  await mkdir(path, {recursive: true, mode: 0o700});
  await privateDirectory(path);
}

/** Reads a record that no other user can have written. Throws ENOENT if it does not exist. */
export async function readPrivateJSON(file: string, maxBytes = MAX_RECORD_BYTES): Promise<unknown> {
  await privateDirectory(dirname(file));
  let before = await lstat(file);
  if (before.isFile() && before.nlink > 1) {
    await removeTemporaryNames(file, before);
    before = await lstat(file);
  }
  if (!isPrivateFile(before)) throw new CredentialsUnavailableError();
  const bytes = await stableBytes(file, maxBytes).catch((error: unknown) => {
    throw error instanceof RepositoryTransferError ? new CredentialsUnavailableError({cause: error}) : error;
  });
  const after = await lstat(file);
  if (!isPrivateFile(after) || stamp(after) !== stamp(before)) throw new CredentialsUnavailableError();
  return JSON.parse(bytes.toString("utf8"));
}

/** Like `readPrivateJSON`, but returns undefined for a missing record. */
export async function readOptionalJSON(file: string): Promise<unknown> {
  try {
    return await readPrivateJSON(file);
  } catch (error) {
    if (isErrno(error, "ENOENT")) return undefined;
    throw error;
  }
}

/**
 * Writes a record once; throws EEXIST if there is one. Records are never repaired, so a crash or a full disk must
 * not leave a partial one: the content is flushed under a temporary name and published with a hard link, which
 * unlike a rename cannot replace anything.
 */
export async function writePrivateJSON(file: string, value: object): Promise<void> {
  await privateDirectory(dirname(file));
  const temporary = `${file}.${randomUUID()}${TEMPORARY_SUFFIX}`;
  try {
    await writeNewFile(temporary, JSON.stringify(value), {flush: true});
    await link(temporary, file);
  } finally {
    await rm(temporary, {force: true});
  }
  await fsyncDirectory(dirname(file));
}

/** Writes a record unless there is one, and returns the one that is now on disk. */
export async function ensurePrivateJSON(file: string, value: object): Promise<unknown> {
  try {
    await writePrivateJSON(file, value);
    return value;
  } catch (error) {
    if (!isErrno(error, "EEXIST")) throw error;
    return await readPrivateJSON(file);
  }
}

/** Writes a record in place of the one that is there, if any. It is on disk when this resolves. */
export async function replacePrivateJSON(file: string, value: object): Promise<void> {
  await privateDirectory(dirname(file));
  await replacePrivateFile(file, JSON.stringify(value), {flush: true, createFolder: false});
  await fsyncDirectory(dirname(file));
}

export const isSameJSON = (a: unknown, b: unknown) => JSON.stringify(a) === JSON.stringify(b);

/** Finishes a write that was interrupted between publishing the record and removing its temporary name. */
async function removeTemporaryNames(file: string, record: Stats): Promise<void> {
  for (const name of await readdir(dirname(file))) {
    if (!name.startsWith(`${basename(file)}.`) || !name.endsWith(TEMPORARY_SUFFIX)) continue;
    await removeIfSame(join(dirname(file), name), record);
  }
}

/** Removes a path only if it still names the given file. */
export async function removeIfSame(path: string, file: Stats): Promise<void> {
  const current = await lstat(path).catch(() => undefined);
  if (current && isSameFile(current, file)) await rm(path, {force: true});
}
