/*
 * Turns a bundle into a working folder in stages. The path is checked and its ancestors'
 * identities are recorded before the import, so a later replacement is noticed. Git prepares the
 * repository in its temporary place, and only then is the destination created, filled through the
 * guard and given the repository as `.git`. A failure while filling it triggers the guard's
 * cleanup.
 */
import {cp, lstat, mkdir, realpath, rename} from "node:fs/promises";
import {devNull} from "node:os";
import {dirname, isAbsolute, join, resolve} from "node:path";
import type {GitProjectFile} from "../bridge/local-projects.ts";
import {isErrno} from "../files/errno.ts";
import {type GitProjectImport, withImportedBundle} from "./bundle-import.ts";
import {guardDestination} from "./guarded-destination.ts";
import {type IsolatedGit, QUIET_OUTPUT_BYTES} from "./isolated-git.ts";
import {fail, GIT_PROJECT_REF, type GitProjectOptions} from "./transfer-settings.ts";

export interface MaterializedProject extends Omit<GitProjectImport, "files"> {
  readonly files: readonly GitProjectFile[];
}

/**
 * Creates a folder with a snapshot's files and a repository at its commit. Nothing is written outside it, even if
 * another process changes the surrounding folders meanwhile.
 */
export async function materializeGitProjectBundle(
  bundle: Uint8Array,
  destination: string,
  options?: GitProjectOptions,
): Promise<MaterializedProject> {
  // Resolving must change nothing: `/a/../b` becomes `/b` and is refused, as is a trailing slash.
  if (typeof destination !== "string" || !isAbsolute(destination) || resolve(destination) !== destination)
    fail("invalid-destination", "Choose a new absolute project directory.");
  const parent = dirname(destination);
  if ((await realpath(parent)) !== parent)
    fail("invalid-destination", "The destination parent must be a canonical owned directory.");
  const guard = guardDestination(destination);
  if (await exists(destination))
    fail("destination-exists", "Project materialization requires an absent destination.");

  return await withImportedBundle(bundle, options, async ({result, repo, git, config: {check}}) => {
    await prepareRepository(repo, git, result.commit);
    check();
    // This step stays outside the cleanup below, because a folder that already exists belongs to
    // someone else.
    try {
      guard.make();
    } catch (error) {
      if (isErrno(error, "EEXIST")) fail("destination-exists", "The project destination already exists.");
      throw error;
    }
    try {
      for (const {path, bytes, mode} of result.files) {
        check();
        await guard.writeFile(path, bytes, mode === "100755" ? 0o755 : 0o644);
      }
      // The guard cannot watch the move itself, so the destination is verified on both sides of
      // it.
      await guard.assertAll();
      await move(repo, join(destination, ".git"));
      await guard.assertAll();
      check();
    } catch (error) {
      await guard.clean();
      throw error;
    }
    return {...result, files: result.files.map(({bytes: _, ...file}) => file)};
  });
}

/** Converts the imported repository to a non-bare one without a checkout, so no content filter runs. */
async function prepareRepository(repo: string, git: IsolatedGit["git"], commit: string): Promise<void> {
  const settings = {
    "core.bare": "false",
    "core.hooksPath": ".git/disabled-hooks",
    "core.fsmonitor": "false",
    "core.autocrlf": "false",
    "core.attributesFile": devNull,
  };
  // `read-tree` fills the index; without it, Git would report every file as deleted from the index
  // and untracked.
  for (const command of [
    ["update-ref", GIT_PROJECT_REF, commit],
    ["symbolic-ref", "HEAD", GIT_PROJECT_REF],
    ["read-tree", commit],
    ...Object.entries(settings).map(setting => ["config", "--local", ...setting]),
  ])
    await git(command, {maxOutput: QUIET_OUTPUT_BYTES});
  await mkdir(join(repo, "disabled-hooks"), {mode: 0o700});
}

async function exists(path: string): Promise<boolean> {
  try {
    // `lstat` does not follow links, so a dangling symlink counts as existing.
    await lstat(path);
    return true;
  } catch (error) {
    if (isErrno(error, "ENOENT")) return false;
    throw error;
  }
}

async function move(from: string, to: string): Promise<void> {
  try {
    await rename(from, to);
  } catch (error) {
    // A rename cannot cross file systems, so the repository is copied instead, without overwriting
    // existing files.
    if (!isErrno(error, "EXDEV")) throw error;
    await cp(from, to, {recursive: true, force: false, errorOnExist: true});
  }
}
