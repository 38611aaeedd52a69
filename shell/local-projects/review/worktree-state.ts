import type {BigIntStats} from "node:fs";
import {lstat} from "node:fs/promises";
import {join} from "node:path";
import {systemCode} from "../../complete-export/export-errors.ts";
import {changed, type FileStamp, type FolderIdentity, fileStamp, folderIdentity} from "./review-core.ts";
import {isReviewable} from "./reviewed-paths.ts";

export interface FoundEntry {
  readonly stat: FileStamp;
  readonly type: "file" | "link" | "directory" | "special";
  /** The folders between the checkout's top and the entry. */
  readonly parents: readonly FolderIdentity[];
}

/** What stands at a path of the working tree. */
export type WorktreeState =
  | FoundEntry
  | {readonly missing: true; readonly parents: readonly FolderIdentity[]}
  /** Something other than a folder stands on the way. */
  | {readonly blocked: true; readonly parents: readonly FolderIdentity[]}
  | {readonly unsupported: true};

/** Looks from the top down and follows no link. */
export async function worktreeState(top: string, relative: string): Promise<WorktreeState> {
  if (!isReviewable(relative)) return {unsupported: true};
  const parents: FolderIdentity[] = [];
  let path = top;
  const names = relative.split("/");
  for (const [index, name] of names.entries()) {
    path = join(path, name);
    const status = await statusOf(path);
    if (status === undefined) return {missing: true, parents};
    if (index === names.length - 1) return {stat: fileStamp(status), type: typeOf(status), parents};
    parents.push(folderIdentity(path, status));
    if (!status.isDirectory()) return {blocked: true, parents};
  }
  return {unsupported: true};
}

async function statusOf(path: string): Promise<BigIntStats | undefined> {
  try {
    return await lstat(path, {bigint: true});
  } catch (error) {
    if (["ENOENT", "ENOTDIR"].includes(systemCode(error) ?? "")) return undefined;
    throw changed();
  }
}

function typeOf(status: BigIntStats): FoundEntry["type"] {
  if (status.isFile()) return "file";
  if (status.isSymbolicLink()) return "link";
  return status.isDirectory() ? "directory" : "special";
}
