import {copyFile, lstat, mkdir, rm, stat, utimes, writeFile} from "node:fs/promises";
import {join} from "node:path";
import {credentialRuleByName, isPrivateKeyHead} from "#shared/complete-copy/credential-rules.ts";
import {isErrno} from "#shared/files/errno.ts";
import {openPlainFile, readInto} from "#shared/files/plain-files.ts";
import {credentialContent, keepBytes} from "#shell/complete-export/files/content-checks.ts";
import {Failure} from "../failure.ts";
import {createGit} from "../git.ts";
import {configVariables} from "../git-environment.ts";

const MAX_FILE_BYTES = 50_000_000;
const MAX_CACHE_KIB = 256 * 1024;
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
    ...configVariables(SETTINGS),
    GIT_INDEX_FILE: index,
    GIT_NO_LAZY_FETCH: "1",
  });
  await rm(scratch, {recursive: true, force: true});
  await mkdir(scratch);
  await copyIndex(join(gitDir, "index"), index);

  const listing = await git.output(
    ["status", "--porcelain", "-z", "--untracked-files=all", "--no-renames", "--ignore-submodules=dirty"],
    {timeoutMs: TIMEOUT_MS},
  );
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
  if (included.size > 0) await git.find(add, {input: pathspecs.join("\0"), timeoutMs: TIMEOUT_MS});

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
  if (sizes.reduce((sum, size) => sum + size, 0) > MAX_CACHE_KIB) await rm(folder, {recursive: true});
  await mkdir(join(folder, "info"), {recursive: true});
  await writeFile(join(folder, "info/alternates"), `${join(commonDir, "objects")}\n`);
  return variables;
}
