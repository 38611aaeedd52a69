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

/** Where people's home folders and disks lie; none of these is a project. */
const SHARED_ROOTS = ["/Users", "/home", "/Volumes"];

/**
 * Finds out what a folder is: a Git checkout, a folder inside one, or a plain folder. What a complete copy must
 * never take, or cannot take faithfully, is refused here. Nothing is written.
 */
export async function resolveSource(session: ExportSession, checkoutPath: string): Promise<ExportSource> {
  const checkout = await canonicalDirectory(checkoutPath).catch(() => refuse("INVALID_REQUEST"));
  if (unsafeRoot(checkout, session.home)) refuse("UNSAFE_ROOT");
  const folders = await askGit(session, checkout);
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

/** The folders that Git itself names, or nothing where Git cannot open a repository. */
async function askGit(
  session: ExportSession,
  checkout: string,
): Promise<Pick<GitSource, "toplevel" | "gitDir" | "commonDir"> | undefined> {
  const query = ["--show-toplevel", "--absolute-git-dir", "--git-common-dir", "--show-object-format"];
  const answer = await metadataGit(session, [
    "-C",
    checkout,
    "rev-parse",
    "--path-format=absolute",
    ...query,
  ]).catch((error: unknown) => {
    if (error instanceof GitFailure) return undefined;
    throw error;
  });
  if (answer === undefined) return undefined;
  const lines = decodeUtf8(answer.stdout).trimEnd().split("\n");
  const format = lines.pop();
  if (lines.length !== 3 || !lines.every(validAbsolute)) refuse("REPOSITORY_DAMAGED");
  if (format !== "sha1") refuse("UNSUPPORTED_OBJECT_FORMAT");
  const [toplevel = "", gitDir = "", commonDir = ""] = await Promise.all(lines.map(canonicalDirectory)).catch(
    () => refuse("REPOSITORY_DAMAGED"),
  );
  return {toplevel, gitDir, commonDir};
}

/** A folder that Git does not take for a repository is a plain one, unless something says that it should be one. */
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

/** Where a checkout's Git data lies. A repository that cannot be copied faithfully is refused by its reason. */
async function readLayout({probe, signal}: ExportSession, root: string): Promise<RepositoryLayout> {
  try {
    const layout = await layoutFor(root);
    const {format} = await readConfig(layout, probe, signal);
    if (format !== "sha1") refuse("UNSUPPORTED_OBJECT_FORMAT");
    return layout;
  } catch (error) {
    // Part of the repository is gone, or all of it: a linked checkout outlives the one it was made from.
    if (isErrno(error, "ENOENT")) refuse("REPOSITORY_DAMAGED");
    throw error;
  }
}

/** Whether a folder is a whole disk, holds people's home folders, or is or contains this user's home. */
export function unsafeRoot(directory: string, home: string | undefined): boolean {
  return (
    dirname(directory) === directory ||
    SHARED_ROOTS.includes(directory) ||
    dirname(directory) === "/Volumes" ||
    (home !== undefined && within(directory, home))
  );
}

/** Refuses folders of another user, as Git does, because their settings could make Git run programs. */
async function assertOwned(directories: readonly string[]): Promise<void> {
  const user = process.getuid?.();
  if (user === undefined) return;
  for (const directory of directories) if ((await lstat(directory)).uid !== user) refuse("UNSAFE_OWNERSHIP");
}
