import {existsSync} from "node:fs";
import {copyFile, lstat, mkdir, readFile, rm, stat, utimes, writeFile} from "node:fs/promises";
import {join} from "node:path";
import {credentialRuleByName, isPrivateKeyHead} from "#shared/complete-copy/credential-rules.ts";
import {isErrno} from "#shared/files/errno.ts";
import {openPlainFile, readInto} from "#shared/files/plain-files.ts";
import {credentialContent, keepBytes} from "#shell/complete-export/files/content-checks.ts";
import {Failure} from "../failure.ts";
import {createGit, type Git} from "../git.ts";
import {configVariables} from "../git-environment.ts";

const MAX_FILE_BYTES = 50_000_000;
/** How much later snapshots may add to the first one's objects. */
const MAX_CACHE_GROWTH_KIB = 256 * 1024;
/** For hashing many new files, possibly through a slow clean filter. */
const TIMEOUT_MS = 600_000;

const SETTINGS = {
  "core.fsmonitor": "false",
  // Would write to the user's Git folder.
  "core.splitIndex": "false",
  // Would refuse files with mixed line endings.
  "core.safecrlf": "false",
};

/** An entry of Git's `--raw -z` diff format: the old mode, the old object and the path. */
const OLD_ENTRY = /:(\d+) \d+ ([0-9a-f]+) [0-9a-f]+ [A-Z]\0([^\0]+)\0/g;

export interface SnapshotOptions {
  readonly gitDir: string;
  /** The variables of `openObjectCache`. */
  readonly objects: Record<string, string>;
  /** A folder for temporary files. Replaced if an interrupted run has left it behind. */
  readonly scratch: string;
  /** What the uncommitted changes are relative to. */
  readonly baseTree: string;
  readonly signal: AbortSignal;
}

/**
 * Writes the working tree of the current directory as a Git tree and returns its id. Uncommitted changes to credential
 * files and to very large files are left out. Works on a copy of the index.
 */
export async function writeSnapshotTree(options: SnapshotOptions): Promise<string> {
  const {gitDir, objects, scratch, baseTree, signal} = options;
  const index = join(scratch, "index");
  const git = createGit(signal, {
    ...objects,
    ...configVariables({...SETTINGS, ...(await filterSettings(signal))}),
    GIT_INDEX_FILE: index,
    GIT_NO_LAZY_FETCH: "1",
  });
  await rm(scratch, {recursive: true, force: true});
  await mkdir(scratch);
  await copyIndex(join(gitDir, "index"), index);

  const untracked = "--untracked-files=all";
  const status = ["status", "--porcelain", "-z", untracked, "--no-renames", "--ignore-submodules=dirty"];
  const listing = await readWorkingTree(git, status);
  const included = new Set<string>();
  const pathspecs = ["."];
  for (const [, path = ""] of listing.matchAll(/.. ([^\0]+)\0/g)) {
    signal.throwIfAborted();
    if (await isWithheld(path)) pathspecs.push(`:(top,literal,exclude)${path}`);
    else included.add(path);
  }
  const add = [
    "add",
    "--all",
    "--sparse",
    "--ignore-errors",
    "--pathspec-from-file=-",
    "--pathspec-file-nul",
  ];
  // Exits with 1 if it had to leave out a file, for example an unreadable one.
  if (included.size > 0) await readWorkingTree(git, add, pathspecs.join("\0"));

  // Also takes out what was staged before, and files that appeared after the listing.
  const changes = await git.output(["diff-index", "--cached", "--no-renames", "--no-abbrev", "-z", baseTree]);
  // Names that are not valid UTF-8 were altered in decoding, so they could not be taken out.
  if (changes.includes("\ufffd")) throw new Failure("refused", "A changed file's name is not valid UTF-8.");
  const restored = [...changes.matchAll(OLD_ENTRY)].filter(([, , , path = ""]) => !included.has(path));
  await git.output(["update-index", "--replace", "-z", "--index-info"], {
    input: restored.map(([, mode, object, path]) => `${mode} ${object}\t${path}\0`).join(""),
  });
  const tree = await git.output(["write-tree", "--missing-ok"]);
  await rm(scratch, {recursive: true});
  return tree;
}

/** Runs a command that passes changed files through the user's clean filters. */
async function readWorkingTree(git: Git, args: readonly string[], input?: string): Promise<string> {
  const {code, stdout} = await git.run(args, {input, timeoutMs: TIMEOUT_MS});
  if (code !== 0 && code !== 1)
    throw new Failure("refused", "Git could not read the changed files. One of your clean filters may fail.");
  return stdout.toString();
}

/**
 * Makes every clean filter a required one. Git would add a file as it is if another filter fails, for example because
 * its program is not on an agent's PATH, and the filter may be there to encrypt the file or to take out secrets.
 */
async function filterSettings(signal: AbortSignal): Promise<Record<string, string>> {
  const names = String.raw`^filter\..*\.(clean|process)$`;
  const listing = (await createGit(signal).find(["config", "-z", "--get-regexp", names])) ?? "";
  // Of several values, the last one counts. An empty one turns the filter off.
  const commands = new Map(
    [...listing.matchAll(/([^\0\n]+)\n([^\0]*)/g)].map(([, key = "", value]) => [key, value]),
  );
  const active = [...commands].filter(([, command]) => command);
  return Object.fromEntries(active.map(([key]) => [key.replace(/[^.]+$/, "required"), "true"]));
}

async function copyIndex(source: string, target: string): Promise<void> {
  try {
    const {mtimeMs} = await stat(source);
    await copyFile(source, target);
    // Git compares this time with those of the files to decide which ones may have changed unnoticed.
    await utimes(target, 0, Math.floor(mtimeMs / 1000));
  } catch (error) {
    // A new repository has no index.
    if (!isErrno(error, "ENOENT")) throw error;
  }
}

async function isWithheld(path: string): Promise<boolean> {
  const rule = credentialRuleByName(path);
  if (rule && rule !== "probe-ssh-key") return true;
  try {
    const status = await lstat(path);
    if (!status.isFile()) return false;
    if (status.size > MAX_FILE_BYTES) return true;
    await using file = await openPlainFile(path);
    const buffer = Buffer.alloc(keepBytes(path, status.size));
    const head = buffer.subarray(0, await readInto(file, buffer));
    return isPrivateKeyHead(head) || credentialContent(path, status.size, head);
  } catch (error) {
    // A deleted file is an ordinary change; one that cannot be checked is not published.
    return !isErrno(error, "ENOENT", "ENOTDIR");
  }
}

/**
 * Prepares a folder for the snapshots' objects, which would otherwise pile up in the repository. Kept between runs, it
 * saves sending unchanged files again. Returns the variables that make Git write to it.
 */
export async function openObjectCache(folder: string, commonDir: string, signal: AbortSignal) {
  const variables = {GIT_OBJECT_DIRECTORY: folder};
  await mkdir(folder, {recursive: true});
  const counts = await createGit(signal, variables).output(["count-objects", "--verbose"]);
  const sizes = [...counts.matchAll(/^size[a-z-]*: (\d+)$/gm)].map(([, size]) => Number(size));
  const size = sizes.reduce((sum, part) => sum + part, 0);
  // A snapshot of many files can exceed any fixed limit. Without its objects, all of them would be sent again.
  const firstSize = join(folder, "info/first-size");
  if (!existsSync(firstSize)) {
    if (size > 0) await writeFile(firstSize, String(size));
  } else if (size - Number(await readFile(firstSize, "utf8")) > MAX_CACHE_GROWTH_KIB)
    await rm(folder, {recursive: true});
  await mkdir(join(folder, "info"), {recursive: true});
  await writeFile(join(folder, "info/alternates"), `${join(commonDir, "objects")}\n`);
  return variables;
}
