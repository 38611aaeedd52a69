import {constants, type Stats} from "node:fs";
import {chmod, type FileHandle, mkdtemp, open, realpath, rm} from "node:fs/promises";
import {tmpdir} from "node:os";
import {isAbsolute, join, relative, sep} from "node:path";

/** What `stamp` needs of a file's status. */
export type FileIdentity = Pick<Stats, "dev" | "ino" | "mode" | "size" | "mtimeMs" | "ctimeMs">;

/**
 * One text for a file's identity and state. Two statuses with equal stamps describe the same file, unchanged
 * in content, rights and place.
 */
export function stamp(status: FileIdentity): string {
  return [status.dev, status.ino, status.mode, status.size, status.mtimeMs, status.ctimeMs].join(":");
}

/** Whether a value is an absolute path that programs and messages can safely be given. */
export function validAbsolute(path: unknown): path is string {
  return typeof path === "string" && path.length <= 4096 && isAbsolute(path) && !/[\0-\x1f]/.test(path);
}

/** Whether `path` is `folder` or lies below it. Both are absolute and canonical. */
export function within(folder: string, path: string): boolean {
  const rest = relative(folder, path);
  return rest === "" || (rest !== ".." && !rest.startsWith(`..${sep}`) && !rest.startsWith(sep));
}

/**
 * Opens a file for reading without following a link at its end and without waiting for a pipe's writer. The
 * caller asks the handle's status whether it is a regular file before reading.
 */
export function openPlainFile(path: string): Promise<FileHandle> {
  return open(path, constants.O_RDONLY | constants.O_NOFOLLOW | constants.O_NONBLOCK);
}

/** A new folder that only this user can enter, as its canonical path. */
export async function makePrivateFolder(prefix: string, parent = tmpdir()): Promise<string> {
  const folder = await realpath(await mkdtemp(join(parent, prefix)));
  await chmod(folder, 0o700);
  return folder;
}

/** Removes a private folder with all below it, also while a program that just ended lets go of its files. */
export async function removePrivateFolder(folder: string): Promise<void> {
  await rm(folder, {recursive: true, force: true, maxRetries: 3});
}
