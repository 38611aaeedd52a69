import {lstat} from "node:fs/promises";
import {dirname, relative, sep} from "node:path";
import {isErrno} from "#shared/files/errno.ts";
import {validAbsolute, within} from "#shared/files/plain-files.ts";
import {gitMarker} from "#shell/git/git-marker.ts";
import {canonicalDirectory} from "#shell/git/metadata-reads.ts";
import {layoutFor, type RepositoryLayout, readConfig} from "#shell/git/repository-layout.ts";
import {decodeUtf8, refuse} from "../export-errors.ts";
import {GitFailure, metadataGit} from "../export-git.ts";
import type {ExportSession, ExportSource, GitSource} from "../export-records.ts";

/** Parents of home folders and mounted disks; never a project. */
const SHARED_ROOTS = ["/Users", "/home", "/Volumes"];

/**
 * Determines whether a folder is a Git checkout, a folder inside one, or a plain folder. Rejects sources that
 * are unsafe to copy or cannot be copied faithfully. Writes nothing.
 */
export async function resolveSource(session: ExportSession, checkoutPath: string): Promise<ExportSource> {
  const checkout = await canonicalDirectory(checkoutPath).catch(() => refuse("INVALID_REQUEST"));
  if (unsafeRoot(checkout, session.home)) refuse("UNSAFE_ROOT");
  const folders = await queryGitFolders(session, checkout);
  if (folders === undefined) return resolveWithoutGit(session, checkout);

  const {toplevel, gitDir, commonDir} = folders;
  if (!within(toplevel, checkout)) refuse("REPOSITORY_DAMAGED");
  if (unsafeRoot(toplevel, session.home)) refuse("UNSAFE_ROOT");
  if (within(toplevel, session.probe)) refuse("INVALID_REQUEST");
  await assertOwned([commonDir, toplevel]);
  const layout = await readLayout(session, toplevel);
  if (layout.gitDir !== gitDir || layout.commonDir !== commonDir) refuse("REPOSITORY_DAMAGED");
  const subdirectory = relative(toplevel, checkout).split(sep).join("/");
  return {kind: "git", checkout, ...folders, objects: layout.objects, layout, subdirectory};
}

/** Returns undefined if Git cannot open a repository there. */
async function queryGitFolders(
  session: ExportSession,
  checkout: string,
): Promise<Pick<GitSource, "toplevel" | "gitDir" | "commonDir"> | undefined> {
  const query = ["--show-toplevel", "--absolute-git-dir", "--git-common-dir", "--show-object-format"];
  const result = await metadataGit(session, [
    "-C",
    checkout,
    "rev-parse",
    "--path-format=absolute",
    ...query,
  ]).catch((error: unknown) => {
    if (error instanceof GitFailure) return undefined;
    throw error;
  });
  if (result === undefined) return undefined;
  const lines = decodeUtf8(result.stdout).trimEnd().split("\n");
  const format = lines.pop();
  if (lines.length !== 3 || !lines.every(validAbsolute)) refuse("REPOSITORY_DAMAGED");
  if (format !== "sha1") refuse("UNSUPPORTED_OBJECT_FORMAT");
  const [toplevel = "", gitDir = "", commonDir = ""] = await Promise.all(lines.map(canonicalDirectory)).catch(
    () => refuse("REPOSITORY_DAMAGED"),
  );
  return {toplevel, gitDir, commonDir};
}

/**
 * Git found no repository: it is a plain folder, unless a marker shows that a repository is there but
 * unusable.
 */
async function resolveWithoutGit(session: ExportSession, checkout: string): Promise<ExportSource> {
  const marker = await gitMarker(checkout);
  if (marker === undefined) {
    if (within(checkout, session.probe)) refuse("INVALID_REQUEST");
    return {kind: "folder", checkout, toplevel: checkout, subdirectory: ""};
  }
  await assertOwned([marker.path]);
  if (marker.root !== undefined) await readLayout(session, marker.root);
  refuse("REPOSITORY_DAMAGED");
}

/** Locates a checkout's Git data, and throws the specific error for an unsupported repository. */
async function readLayout({probe, signal}: ExportSession, root: string): Promise<RepositoryLayout> {
  try {
    const layout = await layoutFor(root);
    const {format} = await readConfig(layout, probe, signal);
    if (format !== "sha1") refuse("UNSUPPORTED_OBJECT_FORMAT");
    return layout;
  } catch (error) {
    // Part or all of the repository is gone, e.g. a linked worktree whose main repository was deleted.
    if (isErrno(error, "ENOENT")) refuse("REPOSITORY_DAMAGED");
    throw error;
  }
}

/** Whether a folder is a whole disk, a parent of home folders, or this user's home or an ancestor of it. */
export function unsafeRoot(directory: string, home: string | undefined): boolean {
  return (
    dirname(directory) === directory ||
    SHARED_ROOTS.includes(directory) ||
    dirname(directory) === "/Volumes" ||
    (home !== undefined && within(directory, home))
  );
}

/**
 * Rejects folders owned by another user, as Git does, because their configuration could make Git run
 * programs.
 */
async function assertOwned(directories: readonly string[]): Promise<void> {
  const user = process.getuid?.();
  if (user === undefined) return;
  for (const directory of directories) if ((await lstat(directory)).uid !== user) refuse("UNSAFE_OWNERSHIP");
}
