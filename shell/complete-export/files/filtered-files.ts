import type {BigIntStats} from "node:fs";
import {decodeStrictUtf8} from "#shared/bytes/strict-text.ts";
import {decodeUtf8, FullExportError, refuse} from "../export-errors.ts";
import {GitFailure, userGit} from "../export-git.ts";
import type {ExportSession, GitAnswer, GitSource, SourceGit, TrackedEntry} from "../export-records.ts";

/**
 * Files that a program of the user's translates between the repository and the disk. The repository holds what
 * its "clean" side made, which a copy cannot make again; so it takes the index's content and tells of local edits.
 */

/** Answers of the attribute query that name no driver whose commands matter here. */
const NO_FILTER_DRIVER = ["unspecified", "unset", "set", "lfs"];
const FILTER_COMMAND_KEYS = "^filter\\..*\\.(clean|smudge|process)$";
const FILTER_COMMAND_KEY = /^filter\.(.*)\.(?:clean|smudge|process)$/s;
/** Marks an entry that was announced with `git add -N`: nothing of the file is in the index yet. */
const CE_INTENT_TO_ADD = 0x20000000;

/** The paths whose filter driver has a command. */
export async function filteredPaths(
  session: ExportSession,
  source: GitSource,
  git: SourceGit,
  paths: readonly string[],
): Promise<ReadonlySet<string>> {
  if (paths.length === 0) return new Set();
  const {stdout} = await git(
    ["-c", `core.attributesFile=${session.attributesFile}`, "check-attr", "-z", "--stdin", "filter"],
    {
      input: `${paths.join("\0")}\0`,
      streamed: true,
      ...(session.systemAttributes && {extraEnv: {GIT_ATTR_NOSYSTEM: "0"}}),
    },
  );
  const text = decodeUtf8(stdout);
  const drivers = new Map<string, string>();
  let position = 0;
  for (const path of paths) {
    const start = position + path.length + "\0filter\0".length;
    const end = text.indexOf("\0", start);
    if (!text.startsWith(`${path}\0filter\0`, position) || end < 0) refuse("REPOSITORY_DAMAGED");
    const driver = text.slice(start, end);
    if (!NO_FILTER_DRIVER.includes(driver)) drivers.set(path, driver);
    position = end + 1;
  }
  if (position !== text.length) refuse("REPOSITORY_DAMAGED");
  if (drivers.size === 0) return new Set();
  const configured = await configuredFilterDrivers(session, source, git);
  const filtered = [...drivers].filter(([, driver]) => configured?.has(driver) ?? true);
  return new Set(filtered.map(([path]) => path));
}

/** The filter drivers that have a command, or undefined when that cannot be told: then every one may have. */
async function configuredFilterDrivers(
  session: ExportSession,
  source: GitSource,
  git: SourceGit,
): Promise<ReadonlySet<string> | undefined> {
  const query = ["-z", "--get-regexp", FILTER_COMMAND_KEYS];
  const options = {ok: [0, 1]};
  const users = (scope: string) =>
    userGit(session, ["-C", source.toplevel, "config", scope, "--includes", ...query], options);
  const answers: GitAnswer[] = [];
  try {
    answers.push(await users("--system"), await users("--global"), await git(["config", ...query], options));
  } catch (error) {
    const unknown =
      error instanceof GitFailure ||
      (error instanceof FullExportError && !["NOT_ENOUGH_DISK", "CANCELLED"].includes(error.code));
    if (unknown) return undefined;
    throw error;
  }

  const commands = new Map<string, boolean>();
  for (const {stdout} of answers) {
    const items = decodeStrictUtf8(stdout)?.split("\0");
    if (items?.pop() !== "") return undefined;
    for (const item of items) {
      const [key = "", ...value] = item.split("\n");
      if (!FILTER_COMMAND_KEY.test(key)) return undefined;
      // A key without "=" is an error that Git stops at, so it counts as a command.
      commands.set(key, value.length === 0 || value.join("\n") !== "");
    }
  }
  const set = [...commands].filter(([, isSet]) => isSet);
  return new Set(set.map(([key]) => FILTER_COMMAND_KEY.exec(key)?.[1] ?? ""));
}

/** What the index remembers of a file's status, in Git's 32-bit fields. */
export interface IndexStat {
  readonly mtimeSec: bigint;
  readonly mtimeNsec: bigint;
  readonly ino: bigint;
  readonly size: bigint;
  readonly intentToAdd: boolean;
}

const DEBUG_BLOCK =
  / {2}ctime: \d+:\d+\n {2}mtime: (\d+):(\d+)\n {2}dev: \d+\tino: (\d+)\n {2}uid: \d+\tgid: \d+\n {2}size: (\d+)\tflags: ([0-9a-f]{1,8})\n/y;

/** The index's status of the wanted paths, or undefined when Git's answer cannot be read. */
export async function indexStats(
  git: SourceGit,
  wanted: ReadonlySet<string>,
): Promise<ReadonlyMap<string, IndexStat> | undefined> {
  const {stdout} = await git(["ls-files", "-z", "--debug", "--full-name"], {streamed: true});
  const text = stdout.toString("latin1");
  const stats = new Map<string, IndexStat>();
  let position = 0;
  while (position < text.length) {
    const end = text.indexOf("\0", position);
    const path = end < 0 ? undefined : decodeStrictUtf8(stdout.subarray(position, end));
    DEBUG_BLOCK.lastIndex = end + 1;
    const block = DEBUG_BLOCK.exec(text);
    if (path === undefined || block === null) return undefined;
    position = DEBUG_BLOCK.lastIndex;
    if (!wanted.has(path) || stats.has(path)) continue;
    const [, mtimeSec = "", mtimeNsec = "", ino = "", size = "", flags = ""] = block;
    stats.set(path, {
      mtimeSec: BigInt(mtimeSec),
      mtimeNsec: BigInt(mtimeNsec),
      ino: BigInt(ino),
      size: BigInt(size),
      intentToAdd: (Number.parseInt(flags, 16) & CE_INTENT_TO_ADD) !== 0,
    });
  }
  return stats;
}

type DiskStat = Pick<BigIntStats, "mode" | "size" | "ino" | "mtimeNs">;

const NANOSECONDS = 1_000_000_000n;
const field32 = (value: bigint) => BigInt.asUintN(32, value);

/**
 * Whether a file is as it was when the index recorded it, by Git's own reasoning. An entry recorded without
 * nanoseconds may hide a change made in the second in which the index was written.
 */
export function unchangedSinceIndex(
  recorded: IndexStat | undefined,
  disk: DiskStat,
  indexMtimeNs: bigint | undefined,
  entry: TrackedEntry,
  fileMode: boolean,
): boolean {
  if (recorded === undefined || entry.unmerged || entry.mode === "120000") return false;
  const seconds = disk.mtimeNs / NANOSECONDS;
  if (field32(disk.size) !== recorded.size || field32(seconds) !== recorded.mtimeSec) return false;
  const sameInstant =
    recorded.mtimeNsec !== 0n
      ? disk.mtimeNs % NANOSECONDS === recorded.mtimeNsec
      : indexMtimeNs !== undefined && indexMtimeNs / NANOSECONDS > seconds;
  const sameInode = recorded.ino === 0n || field32(disk.ino) === recorded.ino;
  return sameInstant && sameInode && sameExecutableBit(disk, entry, fileMode);
}

export function sameExecutableBit(
  disk: Pick<DiskStat, "mode">,
  entry: TrackedEntry,
  fileMode: boolean,
): boolean {
  return !fileMode || ((disk.mode & 0o100n) !== 0n) === (entry.mode === "100755");
}
