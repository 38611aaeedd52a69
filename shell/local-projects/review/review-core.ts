import {lstat, realpath} from "node:fs/promises";
import type {GitObjectFormat} from "#shared/bytes/digests.ts";
import {oidPattern} from "#shared/bytes/digests.ts";
import {validAbsolute, within} from "#shared/files/plain-files.ts";
import {gitMarker} from "#shell/git/git-marker.ts";
import {ReviewError} from "#shell/git/review-errors.ts";
import type {CapturedCore} from "./core-types.ts";
import {changed, type FolderIdentity, folderIdentity, unavailable} from "./guarded-files.ts";
import {runReviewCommand} from "./review-git.ts";
import {reviewThread} from "./review-thread.ts";

const LAYOUT_BYTES = 32 * 1024;
const NAME_BYTES = 4096;
const BRANCH_LENGTH = 1024;

export async function core(root: string): Promise<CapturedCore> {
  const selected = await directory(root);
  const layout = await repositoryLayout(root);
  if (layout === null) return {core: {selected, kind: "folder"}, index: null};

  const {objectFormat} = layout;
  const checkout = await directory(await realpath(layout.top));
  if (!within(checkout.path, root)) throw unavailable();
  const git = await directory(layout.git);
  const common = await directory(layout.common);
  const {files, indexBytes} = await reviewThread.call("readGitFiles", git, objectFormat);
  const branch = await branchName(root);
  const baseCommit = await commitOf(root, branch, objectFormat);
  return {
    core: {kind: "git", selected, checkout, git, common, objectFormat, ...files, branch, baseCommit},
    index: indexBytes,
  };
}

/** The identity of a canonical folder. */
export async function directory(path: string): Promise<FolderIdentity> {
  if (!validAbsolute(path) || (await realpath(path)) !== path) throw changed();
  const status = await lstat(path, {bigint: true});
  if (!status.isDirectory()) throw changed();
  return folderIdentity(path, status);
}

/** Locates a folder's Git directories; null outside a repository. */
async function repositoryLayout(root: string) {
  const flags = ["--show-toplevel", "--absolute-git-dir", "--git-common-dir", "--show-object-format"];
  const args = ["--path-format=absolute", ...flags];
  let output: Buffer;
  try {
    output = (await runReviewCommand(root, "rev-parse", args, {maxBuffer: LAYOUT_BYTES})).stdout;
  } catch (error) {
    // A folder in a repository that Git rejects must not pass as a plain folder.
    if (await gitMarker(root)) throw error;
    return null;
  }
  const lines = output.toString("utf8").trimEnd().split("\n");
  const [top, git, common, objectFormat] = lines;
  if (
    lines.length !== flags.length ||
    !validAbsolute(top) ||
    !validAbsolute(git) ||
    !validAbsolute(common) ||
    (objectFormat !== "sha1" && objectFormat !== "sha256")
  )
    throw unavailable();
  return {top, git, common, objectFormat} as const;
}

/** The short name of the current branch; null when HEAD is detached. */
async function branchName(root: string): Promise<string | null> {
  const branch = await nameOrNone(root, "symbolic-ref", ["--quiet", "--short", "HEAD"]);
  if (branch !== null && (branch.length > BRANCH_LENGTH || /[\0-\x1f]/.test(branch))) throw unavailable();
  return branch;
}

/** HEAD's commit; null on an unborn branch. */
async function commitOf(
  root: string,
  branch: string | null,
  objectFormat: GitObjectFormat,
): Promise<string | null> {
  const commit = await nameOrNone(root, "rev-parse", ["--verify", "--quiet", "HEAD"]);
  if (commit === null ? branch === null : !oidPattern(objectFormat).test(commit)) throw unavailable();
  return commit;
}

async function nameOrNone(root: string, command: string, args: readonly string[]): Promise<string | null> {
  try {
    const {stdout} = await runReviewCommand(root, command, args, {maxBuffer: NAME_BYTES});
    return stdout.toString("utf8").trim();
  } catch (error) {
    if (error instanceof ReviewError && error.exitCode === 1) return null;
    throw error;
  }
}
