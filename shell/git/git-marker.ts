import {lstat} from "node:fs/promises";
import {dirname, join} from "node:path";
import {isErrno} from "#shared/files/errno.ts";

export interface GitMarker {
  /** The `.git` entry that was found, or the bare repository itself. */
  readonly path: string;
  /** The folder containing the `.git` entry; absent for a bare repository or an unreadable entry. */
  readonly root?: string;
}

/** Searches a folder and its ancestors for a repository, using `lstat` only. */
export async function gitMarker(folder: string): Promise<GitMarker | undefined> {
  for (const level of levels(folder)) {
    const path = join(level, ".git");
    const entry = await entryType(path);
    if (entry === "unreadable") return {path};
    if (entry !== "absent") return {path, root: level};
    if (
      (await entryType(join(level, "HEAD"))) === "file" &&
      (await entryType(join(level, "objects"))) === "folder"
    )
      return {path: level};
  }
  return undefined;
}

/** Whether a folder or an ancestor has a `.git` entry of any type; bare repositories do not count. */
export async function hasGitMarker(folder: string): Promise<boolean> {
  for (const level of levels(folder)) if ((await entryType(join(level, ".git"))) !== "absent") return true;
  return false;
}

function* levels(folder: string): Generator<string> {
  let level = folder;
  while (true) {
    yield level;
    const parent = dirname(level);
    if (parent === level) return;
    level = parent;
  }
}

async function entryType(path: string): Promise<"absent" | "unreadable" | "file" | "folder" | "other"> {
  try {
    const status = await lstat(path);
    return status.isFile() ? "file" : status.isDirectory() ? "folder" : "other";
  } catch (error) {
    return isErrno(error, "ENOENT", "ENOTDIR") ? "absent" : "unreadable";
  }
}
