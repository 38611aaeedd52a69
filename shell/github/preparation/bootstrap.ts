import {link, mkdir} from "node:fs/promises";
import {join} from "node:path";
import {isErrno} from "#shared/files/errno.ts";
import {DEFAULT_FOLDER_EXCLUDES, WORKING_REF} from "#shell/complete-export/complete-export.ts";
import {fsyncDirectory, writeNewFile} from "#shell/files/private-files.ts";
import {layoutFor, type RepositoryLayout} from "#shell/git/repository-layout.ts";
import type {CreationAttempt} from "./attempt.ts";
import type {CreationReceipt} from "./creation-records.ts";
import {PreparationError} from "./errors.ts";

/**
 * Turns a plain folder into a checkout of the published snapshot. The Git directory is built elsewhere, and the only
 * write to the folder is a `.git` file that points to it.
 */
export async function bootstrapCheckout(
  attempt: CreationAttempt,
  receipt: CreationReceipt,
): Promise<RepositoryLayout> {
  const {git, folder, scratch, creation, capture} = attempt;
  const {gitDir} = creation;
  const bundle = capture.parts.find(part => part.name === "working");
  if (!bundle) throw new PreparationError("incompatibleCapture");
  await mkdir(gitDir, {mode: 0o700}).catch((error: unknown) => {
    throw isErrno(error, "EEXIST") ? new PreparationError("bootstrapPending") : error;
  });

  await git.local("init", "--template=", `--separate-git-dir=${gitDir}`, join(scratch, "bootstrap-work"));
  // The capture left these files out, so Git must not count them as uncommitted work.
  await mkdir(join(gitDir, "info"), {recursive: true});
  await writeNewFile(join(gitDir, "info", "exclude"), `${DEFAULT_FOLDER_EXCLUDES.join("\n")}\n`);
  const branch = `refs/heads/${receipt.defaultBranch}`;
  const run = (...command: string[]) => git.local("--git-dir", gitDir, ...command);
  // The branch may be the one that `git init` has already pointed HEAD at.
  await run("fetch", "--no-tags", "--update-head-ok", bundle.file, `${WORKING_REF}:${branch}`);
  await run("symbolic-ref", "HEAD", branch);
  await run("read-tree", capture.working.commit);

  await attempt.assertSource();
  await creation.log({phase: "bootstrap", repositoryId: receipt.id, gitDir});
  await createMarker(attempt, `gitdir: ${gitDir}\n`);
  return await layoutFor(folder);
}

/** Never replaces a `.git` entry. A hard link makes the file appear complete: an empty one would break Git. */
async function createMarker({folder, scratch}: CreationAttempt, content: string): Promise<void> {
  const marker = join(folder, ".git");
  const staged = join(scratch, "git-marker");
  await writeNewFile(staged, content, {flush: true});
  await link(staged, marker).catch(async (error: unknown) => {
    // The project is on another volume, or on one without hard links.
    if (!isErrno(error, "EXDEV", "ENOTSUP", "EPERM")) throw error;
    await writeNewFile(marker, content, {flush: true});
  });
  await fsyncDirectory(folder);
}
