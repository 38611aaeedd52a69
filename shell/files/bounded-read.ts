import type {Stats} from "node:fs";
import {lstat, realpath} from "node:fs/promises";
import {dirname, sep} from "node:path";
import {isErrno} from "#shared/files/errno.ts";
import {isSameFile, openPlainFile, readInto, stamp} from "#shared/files/plain-files.ts";

const REGISTRY_BYTES = 8 * 1024 * 1024;

const LINK = "File changed or is a symbolic link. Refresh the preview.";
const PARENT_LINK = "File parent changed or is a symbolic link. Refresh the preview.";
const CHANGED_AT_OPENING = "File changed while being opened. Refresh the preview.";
const TOO_LARGE = "File is unavailable or exceeds the size limit.";
const CHANGED = "File changed while being read. Refresh the preview.";
const PATH_CHANGED = "File path changed while being read. Refresh the preview.";
const PARENT_CHANGED = "File parent changed while being read. Refresh the preview.";

/**
 * Reads a regular file of at most `maxBytes` and throws, without retrying, if it changes during the read.
 * With `root`, a canonical folder, the file must be inside it and no path segment may be a symlink.
 */
export async function boundedRead(file: string, maxBytes: number, root?: string): Promise<Buffer> {
  if (root !== undefined && !file.startsWith(root + sep)) throw new Error(LINK);
  const isCanonical = async () => root === undefined || (await realpath(file)) === file;
  if (!(await isCanonical())) throw new Error(LINK);
  const parents = root === undefined ? [] : await statParents(file, root);
  const expected = await lstat(file);
  if (!expected.isFile()) throw new Error(LINK);

  await using opened = await openPlainFile(file);
  const before = await opened.stat();
  if (stamp(before) !== stamp(expected)) throw new Error(CHANGED_AT_OPENING);
  if (!before.isFile() || before.size > maxBytes) throw new Error(TOO_LARGE);
  const buffer = Buffer.allocUnsafe(before.size + 1);
  const size = await readInto(opened, buffer);
  if (size !== before.size || stamp(await opened.stat()) !== stamp(before)) throw new Error(CHANGED);

  if (stamp(await lstat(file)) !== stamp(before)) throw new Error(PATH_CHANGED);
  for (const parent of parents)
    if (!isSameFolder(await lstat(parent.path), parent.status)) throw new Error(PARENT_CHANGED);
  if (!(await isCanonical())) throw new Error(LINK);
  return buffer.subarray(0, size);
}

interface Parent {
  readonly path: string;
  readonly status: Stats;
}

async function statParents(file: string, root: string): Promise<readonly Parent[]> {
  const paths: string[] = [];
  for (let path = dirname(file); path !== root; path = dirname(path)) paths.unshift(path);
  const parents: Parent[] = [];
  for (const path of [root, ...paths]) {
    const status = await lstat(path);
    if (!status.isDirectory()) throw new Error(PARENT_LINK);
    parents.push({path, status});
  }
  return parents;
}

/** Compares identity only: a folder's times and size change whenever an entry does. */
function isSameFolder(now: Stats, before: Stats): boolean {
  return now.isDirectory() && isSameFile(now, before);
}

export type RegistryRead =
  {readonly data: unknown} | {readonly error: "not-found" | "unsupported" | "unavailable"};

/** Reads another program's JSON list of projects. Never throws. */
export async function registry(file: string): Promise<RegistryRead> {
  try {
    return {data: JSON.parse((await boundedRead(file, REGISTRY_BYTES)).toString("utf8"))};
  } catch (error) {
    if (error instanceof SyntaxError) return {error: "unsupported"};
    return {error: isErrno(error, "ENOENT") ? "not-found" : "unavailable"};
  }
}
