import {
  existsSync,
  linkSync,
  lstatSync,
  mkdirSync,
  readFileSync,
  renameSync,
  rmdirSync,
  rmSync,
  unlinkSync,
} from "node:fs";
import {dirname, join} from "node:path";
import type {Writable} from "node:stream";
import {isErrno} from "#shared/files/errno.ts";
import type {Git} from "../git.ts";
import {type Checkout, isIdleOn} from "./checkout.ts";
import {type Journal, readJournal, stampOf} from "./journal.ts";

/** Present while an update is being installed, or after that was interrupted. */
export const installFolderIn = (gitDir: string) => join(gitDir, "tobble-fast-forward");

/** Belongs to this process, and is abandoned if that is killed. */
export const stagingFolderIn = (gitDir: string) => join(gitDir, `tobble-staged-${process.pid}`);

/**
 * Installs a staged update. If anything is not as expected, everything is put back. Synchronous calls keep the time
 * short in which the checkout is incomplete.
 */
export async function installUpdate(git: Git, checkout: Checkout, staged: string): Promise<void> {
  const {topLevel, gitDir} = checkout;
  const folder = installFolderIn(gitDir);
  renameSync(staged, folder);
  const {files, index, ...update} = await readJournal(folder);
  try {
    // The new index is also Git's lock on the current one.
    linkSync(join(folder, "index"), join(gitDir, "index.lock"));
    if (stampOf(join(gitDir, "index")) !== index) return;
    await using branch = await lockBranch(git, update);
    if (!branch || !(await isIdleOn(git, checkout, update.branch))) return;
    for (const {path, old, new: next} of files) {
      if (old) retire(topLevel, path, join(folder, "old", path));
      if (old && !next) removeEmptyParents(topLevel, path);
      if (next) place(topLevel, path, join(folder, "new", path));
    }
    for (const {path, old} of files) if (old && old !== stampOf(join(folder, "old", path))) return;
    await branch.commit();
  } finally {
    await finishUpdate(git, checkout);
  }
}

/** Completes an update whose branch has moved, and undoes any other. Files that were edited meanwhile are kept. */
export async function finishUpdate(git: Git, checkout: Checkout): Promise<void> {
  const {topLevel, gitDir} = checkout;
  const folder = installFolderIn(gitDir);
  const {branch, from, to, index, files} = await readJournal(folder);
  const indexFile = join(gitDir, "index");
  const indexLock = `${indexFile}.lock`;
  const isLockOurs = stampOf(indexLock) === stampOf(join(folder, "index"));
  // Unlike `rev-parse`, tells a missing branch from a failure, which leaves everything to the next refresh.
  const tip = await git.output(["for-each-ref", "--format=%(objectname)", `refs/heads/${branch}`]);
  if (tip === to && isLockOurs) renameSync(indexLock, indexFile);
  // Otherwise the user has run Git since a crash, and the files are no longer ours to move.
  else if (tip === from && stampOf(indexFile) === index) restoreFiles(topLevel, folder, files);
  if (isLockOurs) rmSync(indexLock, {force: true});
  removeStaleLocks(checkout, {branch, to});
  // Emptying it takes time, and half a folder could not be finished after a crash.
  const discarded = stagingFolderIn(gitDir);
  renameSync(folder, discarded);
  rmSync(discarded, {recursive: true});
  // Moving a file changes its timestamps in the file system, which Git would notice.
  await git.run(["update-index", "-q", "--refresh"], {cwd: topLevel});
}

function restoreFiles(topLevel: string, folder: string, files: Journal["files"]): void {
  for (const {path, old, new: next} of files.toReversed()) {
    const target = join(topLevel, path);
    if (next && stampOf(target) === next) {
      if (lstatSync(target).isDirectory()) rmdirSync(target);
      else unlinkSync(target);
    }
    // A folder may have been made for a file that was never placed, and be in the way of an old file.
    if (!old) removeEmptyParents(topLevel, path);
    const saved = join(folder, "old", path);
    if (!old || !stampOf(saved)) continue;
    try {
      place(topLevel, path, saved);
    } catch (error) {
      // An editor has saved the file again.
      if (!isErrno(error, "EEXIST")) throw error;
    }
  }
}

function retire(topLevel: string, path: string, saved: string): void {
  mkdirSync(dirname(saved), {recursive: true});
  renameSync(join(topLevel, path), saved);
}

/** Moves a file to a free path, without following links. Throws EEXIST if the path is taken. */
function place(topLevel: string, path: string, source: string): void {
  let folder = topLevel;
  for (const name of path.split("/").slice(0, -1)) {
    folder = join(folder, name);
    const status = lstatSync(folder, {throwIfNoEntry: false});
    if (!status) mkdirSync(folder);
    else if (!status.isDirectory()) throw new Error("A parent folder is something else.");
  }
  const target = join(topLevel, path);
  // Never overwrites, but cannot link folders and, on macOS, symbolic links.
  if (lstatSync(source).isFile()) linkSync(source, target);
  else if (stampOf(target)) throw Object.assign(new Error("The path is taken."), {code: "EEXIST"});
  else renameSync(source, target);
}

function removeEmptyParents(topLevel: string, path: string): void {
  try {
    for (let parent = dirname(path); parent !== "."; parent = dirname(parent))
      rmdirSync(join(topLevel, parent));
  } catch {
    // It still has files.
  }
}

/** Removes the locks of `lockBranch` after a crash. No other command can have written the new commit there. */
function removeStaleLocks({gitDir, commonDir}: Checkout, {branch, to}: Pick<Journal, "branch" | "to">) {
  const lock = join(commonDir, `refs/heads/${branch}.lock`);
  if (!existsSync(lock) || readFileSync(lock, "utf8") !== `${to}\n`) return;
  rmSync(join(gitDir, "HEAD.lock"), {force: true});
  rmSync(lock, {force: true});
}

/** Locks the branch and HEAD until disposed. Returns undefined if they are locked already or have moved. */
async function lockBranch(git: Git, {branch, from, to}: Omit<Journal, "files" | "index">) {
  const prepared = Promise.withResolvers<boolean>();
  let stdin: Writable | undefined;
  let output = "";
  const exit = git.run(["update-ref", "-m", "tobble refresh: Fast-forward", "--stdin"], {
    timeoutMs: null,
    input(pipe) {
      stdin = pipe;
      pipe.write(`start\nupdate refs/heads/${branch} ${to} ${from}\nprepare\n`);
    },
    stdout: {
      onData(chunk) {
        output += chunk;
        if (output.includes("prepare: ok")) prepared.resolve(true);
      },
    },
  });
  const end = async (command: string) => {
    if (stdin?.writable) stdin.end(command);
    await exit;
  };
  exit.then(() => prepared.resolve(false), prepared.reject);
  if (!(await prepared.promise)) return undefined;
  return {commit: () => end("commit\n"), [Symbol.asyncDispose]: () => end("")};
}
