import {existsSync} from "node:fs";
import {link, lstat, mkdir, readFile, rename, rm, rmdir, unlink} from "node:fs/promises";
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

/** Installs a staged update. If anything is not as expected, everything is put back. */
export async function installUpdate(git: Git, checkout: Checkout, staged: string): Promise<void> {
  const {topLevel, gitDir} = checkout;
  const folder = installFolderIn(gitDir);
  await rename(staged, folder);
  const {files, index, ...update} = await readJournal(folder);
  try {
    // The new index is also Git's lock on the current one.
    await link(join(folder, "index"), join(gitDir, "index.lock"));
    if ((await stampOf(join(gitDir, "index"))) !== index) return;
    await using branch = await lockBranch(git, update);
    if (!branch || !(await isIdleOn(git, checkout, update.branch))) return;
    for (const {path, old, new: next} of files) {
      if (old) await retire(topLevel, path, join(folder, "old", path));
      if (old && !next) await removeEmptyParents(topLevel, path);
      if (next) await place(topLevel, path, join(folder, "new", path));
    }
    for (const {path, old} of files) if (old && old !== (await stampOf(join(folder, "old", path)))) return;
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
  const isLockOurs = (await stampOf(indexLock)) === (await stampOf(join(folder, "index")));
  const tip = await git.commitOf(`refs/heads/${branch}`);
  if (tip === to && isLockOurs) await rename(indexLock, indexFile);
  // Otherwise the user has run Git since a crash, and the files are no longer ours to move.
  else if (tip === from && (await stampOf(indexFile)) === index) await restoreFiles(topLevel, folder, files);
  if (isLockOurs) await rm(indexLock, {force: true});
  await removeStaleLocks(checkout, {branch, to});
  // Emptying it takes time, and half a folder could not be finished after a crash.
  const discarded = stagingFolderIn(gitDir);
  await rename(folder, discarded);
  await rm(discarded, {recursive: true});
  // Moving a file changes its timestamps in the file system, which Git would notice.
  await git.run(["update-index", "-q", "--refresh"], {cwd: topLevel});
}

async function restoreFiles(topLevel: string, folder: string, files: Journal["files"]): Promise<void> {
  for (const {path, old, new: next} of files.toReversed()) {
    const target = join(topLevel, path);
    if (next && (await stampOf(target)) === next)
      await ((await lstat(target)).isDirectory() ? rmdir(target) : unlink(target));
    // A folder may have been made for a file that was never placed, and be in the way of an old file.
    if (!old) await removeEmptyParents(topLevel, path);
    const saved = join(folder, "old", path);
    if (old && (await stampOf(saved)))
      await place(topLevel, path, saved).catch((error: unknown) => {
        // An editor has saved the file again.
        if (!isErrno(error, "EEXIST")) throw error;
      });
  }
}

async function retire(topLevel: string, path: string, saved: string): Promise<void> {
  await mkdir(dirname(saved), {recursive: true});
  await rename(join(topLevel, path), saved);
}

/** Moves a file to a free path, without following links. Throws EEXIST if the path is taken. */
async function place(topLevel: string, path: string, source: string): Promise<void> {
  let folder = topLevel;
  for (const name of path.split("/").slice(0, -1)) {
    folder = join(folder, name);
    await mkdir(folder).catch((error: unknown) => {
      if (!isErrno(error, "EEXIST")) throw error;
    });
    if (!(await lstat(folder)).isDirectory()) throw new Error("A parent folder is something else.");
  }
  const target = join(topLevel, path);
  // Never overwrites, but cannot link folders and, on macOS, symbolic links.
  if ((await lstat(source)).isFile()) return link(source, target);
  if (await stampOf(target)) throw Object.assign(new Error("The path is taken."), {code: "EEXIST"});
  await rename(source, target);
}

async function removeEmptyParents(topLevel: string, path: string): Promise<void> {
  try {
    for (let parent = dirname(path); parent !== "."; parent = dirname(parent))
      await rmdir(join(topLevel, parent));
  } catch {
    // It still has files.
  }
}

/** Removes the locks of `lockBranch` after a crash. No other command can have written the new commit there. */
async function removeStaleLocks({gitDir, commonDir}: Checkout, {branch, to}: Pick<Journal, "branch" | "to">) {
  const lock = join(commonDir, `refs/heads/${branch}.lock`);
  if (!existsSync(lock) || (await readFile(lock, "utf8")) !== `${to}\n`) return;
  await rm(join(gitDir, "HEAD.lock"), {force: true});
  await rm(lock, {force: true});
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
