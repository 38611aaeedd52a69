import {accessSync, constants, linkSync, lstatSync, readdirSync} from "node:fs";
import {copyFile, mkdir, stat} from "node:fs/promises";
import {dirname, join} from "node:path";
import {isErrno} from "#shared/files/errno.ts";
import {createGit, type Git} from "../git.ts";
import type {Checkout} from "./checkout.ts";
import {type Journal, stampOf, writeJournal} from "./journal.ts";

/** An entry of `git diff-tree -r -z`: the old mode, the new mode and the path. */
const CHANGE = /:(\d{6}) (\d{6}) [^\0]*\0([^\0]+)\0/g;
const ABSENT = "000000";
const SUBMODULE = "160000";

/** An entry of `git ls-files -v -z` whose edits Git ignores: assume-unchanged or skip-worktree. */
const UNWATCHED = /(?:^|\0)[a-zS] ([^\0]+)/g;

export interface Update {
  readonly branch: string;
  readonly from: string;
  readonly to: string;
}

export interface StagingLimits {
  readonly signal: AbortSignal;
  /** Limits each Git command, which may have to fetch missing objects. */
  readonly timeoutMs: number;
}

/**
 * Checks out the changed files and the new index in `folder`, where a missing object, a failing filter or a full disk
 * does no harm. Returns false if the update would not leave a clean checkout.
 */
export async function stageUpdate(
  git: Git,
  {topLevel, gitDir}: Checkout,
  folder: string,
  update: Update,
  {signal, timeoutMs}: StagingLimits,
): Promise<boolean> {
  const files = join(folder, "new");
  await mkdir(files, {recursive: true});
  // Files are moved into place, which a linked worktree on another disk rules out.
  if ((await stat(files)).dev !== (await stat(topLevel)).dev) return false;

  const index = stampOf(join(gitDir, "index"));
  await copyFile(join(gitDir, "index"), join(folder, "index"));
  if (!canLink(join(folder, "index"))) return false;
  const runWithIndex = (name: string, ...args: string[]) =>
    createGit(signal, {GIT_DIR: gitDir, GIT_WORK_TREE: files, GIT_INDEX_FILE: join(folder, name)}).run(
      ["-c", "core.fsmonitor=false", ...args],
      {cwd: files, timeoutMs},
    );
  const readTree = ["read-tree", "-m", "-u", "--no-recurse-submodules", update.from, update.to];
  const checkout = await runWithIndex("index", ...readTree);
  // Git tolerates the failure of an optional filter and writes the unfiltered content.
  if (checkout.code !== 0 || checkout.stderr.includes("external filter")) return false;
  // An index without timestamps makes Git compare contents: filters may not restore what they were given.
  const compare = [
    ["read-tree", update.to],
    ["update-index", "--ignore-missing", "--refresh"],
  ];
  for (const command of compare)
    if ((await runWithIndex("unread-index", ...command)).code !== 0) return false;

  const changes = await listChanges(git, topLevel, files, update);
  if (changes) await writeJournal(folder, {...update, index, files: changes});
  return changes !== undefined;
}

/** Whether the disk has hard links, which installing an update needs. exFAT and some network drives have none. */
function canLink(file: string): boolean {
  try {
    linkSync(file, `${file}-linked`);
    return true;
  } catch {
    return false;
  }
}

/** Whether files can be added to the folder or, if there is none yet, to the closest one above it. */
function isWritable(folder: string): boolean {
  try {
    accessSync(folder, constants.W_OK);
    return true;
  } catch (error) {
    return isErrno(error, "ENOENT", "ENOTDIR") && isWritable(dirname(folder));
  }
}

/** Returns whatever is at the path of a new file, or is a file or link where that needs a folder. */
function obstacleTo(topLevel: string, path: string): string[] {
  let place = topLevel;
  for (const name of path.split("/")) {
    place = join(place, name);
    const status = lstatSync(place, {throwIfNoEntry: false});
    if (!status) return [];
    if (!status.isDirectory()) return [place];
  }
  return [place];
}

/** Returns undefined if a change cannot be made without a risk to the user's files. */
async function listChanges(
  git: Git,
  topLevel: string,
  staged: string,
  {from, to}: Update,
): Promise<Journal["files"] | undefined> {
  const unwatched = new Set(
    Array.from(
      (await git.output(["ls-files", "-v", "-z"], {cwd: topLevel})).matchAll(UNWATCHED),
      ([, path]) => path,
    ),
  );
  const deleted: Journal["files"] = [];
  const written: Journal["files"] = [];
  const obstacles: string[] = [];

  const options = ["-r", "-z", "--no-renames", "--ignore-submodules=none"];
  const diff = await git.output(["diff-tree", ...options, from, to], {cwd: topLevel});
  for (const [, oldMode, newMode, path = ""] of diff.matchAll(CHANGE)) {
    const next = stampOf(join(staged, path));
    // The name is not valid UTF-8.
    if (path.includes("\uFFFD")) return undefined;
    if (!isWritable(dirname(join(topLevel, path)))) return undefined;
    if (oldMode === ABSENT) {
      if (!next) continue;
      obstacles.push(...obstacleTo(topLevel, path));
      written.push({path, new: next});
      continue;
    }
    const existing = stampOf(join(topLevel, path));
    if (existing && unwatched.has(path)) return undefined;
    if (existing && oldMode === SUBMODULE && readdirSync(join(topLevel, path)).length > 0) return undefined;
    if (newMode === ABSENT) {
      if (existing) deleted.push({path, old: existing});
      continue;
    }
    // A sparse checkout may have neither file.
    if (Boolean(existing) !== Boolean(next)) return undefined;
    if (existing) written.push({path, old: existing, new: next});
  }

  // A path can be taken by a deleted file, perhaps under another spelling, or by a folder of deleted files.
  const freed = new Set(deleted.map(({old}) => old));
  const isFreed = (path: string): boolean => {
    if (freed.has(stampOf(path))) return true;
    const names = lstatSync(path).isDirectory() ? readdirSync(path) : [];
    return names.length > 0 && names.every(name => isFreed(join(path, name)));
  };
  const changes = [...deleted, ...written];
  // On a case-insensitive disk, two paths can be the same file.
  const areDistinct = (["old", "new"] as const).every(version => {
    const stamps = changes.flatMap(change => change[version] ?? []);
    return new Set(stamps).size === stamps.length;
  });
  return obstacles.every(isFreed) && areDistinct ? changes : undefined;
}
