import {type BigIntStats, constants} from "node:fs";
import {lstat, readdir} from "node:fs/promises";
import {join} from "node:path";
import {compareUtf8} from "../../shared/bytes/strict-text.ts";
import {isFullProjectPath} from "../../shared/complete-copy/copy-names.ts";
import {credentialRuleByName} from "../../shared/complete-copy/credential-rules.ts";
import type {FileMode} from "../../shared/complete-copy/manifest-records.ts";
import type {DiskThread} from "./disk-thread.ts";
import {check, refuse} from "./export-errors.ts";
import type {
  CarriedRecord,
  DiskRecord,
  ExportSession,
  ExportSource,
  FileClassification,
  SourceGit,
  SourceListing,
  TrackedEntry,
  WithheldFile,
} from "./export-records.ts";
import type {DiskStatus} from "./file-contents.ts";
import {
  filteredPaths,
  type IndexStat,
  indexStats,
  sameExecutableBit,
  unchangedSinceIndex,
} from "./filtered-files.ts";

/** Git's id of a file without content. */
const EMPTY_BLOB = "e69de29bb2d1d6434b8b29ae775ad8c2e48c5391";
const SKIP_WORKTREE = "S";
/** How many files the disk is asked about at once. */
const LOOK_AT_ONCE = 1000;

/**
 * Decides for every tracked and untracked file, before any content is read, whether its bytes on disk are copied,
 * the index's content stands for it, or it stays behind.
 */
export async function classify(
  session: ExportSession,
  source: ExportSource,
  listing: SourceListing,
  disk: DiskThread,
): Promise<FileClassification> {
  const {tracked, view} = listing;
  const paths = [...new Set([...tracked.keys(), ...listing.untracked])].sort(compareUtf8);
  const {subdirectory} = source;
  if (subdirectory !== "" && !paths.some(path => path.startsWith(`${subdirectory}/`)))
    refuse("FOLDER_IGNORED");

  const fileMode = view.git === undefined || (await countsFileModes(view.git));
  const filtered = await findFiltered(session, source, listing, paths);
  const walk = directoryWalker(source.toplevel);

  const decide = async (path: string, status: DiskStatus | undefined): Promise<Decision> => {
    check(session.signal);
    if (!isFullProjectPath(path)) refuse("UNSUPPORTED_PATH", {path});
    const rule = credentialRuleByName(path);
    if (rule !== undefined && rule !== "probe-ssh-key") return {withheld: {path, rule}};
    const probe = rule !== undefined;
    const entry = tracked.get(path);
    const isFiltered = filtered.paths.has(path);
    if (entry === undefined && isFiltered) return {filteredNotCopied: path};
    const fromIndex = ({mode, oid}: TrackedEntry): CarriedRecord => ({
      source: "index",
      path,
      mode,
      oid,
      probe,
    });
    if (entry?.tag === SKIP_WORKTREE) return {carried: fromIndex(entry)};

    const place = await walk(path);
    if (status === undefined || (place === "ok" && isFolder(status))) {
      // A tracked file that is gone was deleted; an untracked one was there a moment ago.
      if (entry === undefined) refuse("SOURCE_CHANGED", {path});
      return {};
    }
    if (place === "alias") return {carried: fromIndex(entry ?? refuse("SOURCE_CHANGED", {path}))};
    if (entry !== undefined && isFiltered && isFile(status)) {
      const {carry, leftBehind} = await filtered.judge(path, entry, fileMode);
      return {
        ...(carry && {carried: fromIndex(entry)}),
        ...(leftBehind && {filteredNotCopied: path}),
      };
    }
    const mode = copiedMode(status, entry, fileMode) ?? refuse("UNSUPPORTED_FILE_TYPE", {path});
    const {size, dev, ino} = status;
    return {read: {source: "disk", path, mode, size, dev, ino, tracked: entry !== undefined, probe}};
  };

  const withheld: WithheldFile[] = [];
  const read: DiskRecord[] = [];
  const carried: CarriedRecord[] = [];
  const filteredNotCopied: string[] = [];
  for (let start = 0; start < paths.length; start += LOOK_AT_ONCE) {
    const group = paths.slice(start, start + LOOK_AT_ONCE);
    const onDisk = group.filter(path => isFullProjectPath(path) && tracked.get(path)?.tag !== SKIP_WORKTREE);
    // The folders on the way are read side by side; each is remembered.
    const places = await Promise.all(onDisk.map(walk));
    const reachable = onDisk.filter((_, index) => places[index] !== "blocked");
    const absolute = reachable.map(path => join(source.toplevel, path));
    const found = await disk.call("lookAt", absolute);
    const statuses = new Map(reachable.map((path, index) => [path, found[index]]));
    for (const path of group) {
      const decision = await decide(path, statuses.get(path));
      if (decision.withheld !== undefined) withheld.push(decision.withheld);
      if (decision.read !== undefined) read.push(decision.read);
      if (decision.carried !== undefined) carried.push(decision.carried);
      if (decision.filteredNotCopied !== undefined) filteredNotCopied.push(decision.filteredNotCopied);
    }
  }
  return {withheld, disk: read, carried, filteredNotCopied};
}

/** What becomes of one path; nothing when it is no longer part of the project. */
interface Decision {
  readonly withheld?: WithheldFile;
  readonly read?: DiskRecord;
  readonly carried?: CarriedRecord;
  readonly filteredNotCopied?: string;
}

/** Some file systems keep no executable bits; then the repository is told not to trust them. */
async function countsFileModes(git: SourceGit): Promise<boolean> {
  const {stdout} = await git(["config", "--bool", "--get", "core.filemode"], {ok: [0, 1]});
  return stdout.toString("latin1").trim() !== "false";
}

const typeOf = ({mode}: DiskStatus) => mode & constants.S_IFMT;
const isFile = (status: DiskStatus) => typeOf(status) === constants.S_IFREG;
const isFolder = (status: DiskStatus) => typeOf(status) === constants.S_IFDIR;

function copiedMode(
  status: DiskStatus,
  entry: TrackedEntry | undefined,
  fileMode: boolean,
): FileMode | undefined {
  if (typeOf(status) === constants.S_IFLNK) return "120000";
  if (!isFile(status)) return undefined;
  if (fileMode) return (status.mode & 0o100) !== 0 ? "100755" : "100644";
  return entry !== undefined && !entry.unmerged && entry.mode !== "120000" ? entry.mode : "100644";
}

interface FilteredFiles {
  readonly paths: ReadonlySet<string>;
  /** Whether the index's content is copied for a tracked file, and whether something of the file stays behind. */
  judge(
    path: string,
    entry: TrackedEntry,
    fileMode: boolean,
  ): Promise<{readonly carry: boolean; readonly leftBehind: boolean}>;
}

async function findFiltered(
  session: ExportSession,
  source: ExportSource,
  {view: {git}, tracked}: SourceListing,
  working: readonly string[],
): Promise<FilteredFiles> {
  const paths: ReadonlySet<string> =
    source.kind === "git" && git !== undefined
      ? await filteredPaths(session, source, git, working)
      : new Set<string>();
  const wanted = new Set([...paths].filter(path => tracked.has(path)));
  let stats: ReadonlyMap<string, IndexStat> | undefined;
  let indexMtimeNs: bigint | undefined;
  if (wanted.size > 0 && source.kind === "git" && git !== undefined) {
    stats = await indexStats(git, wanted);
    indexMtimeNs = (await freshStatus(join(source.gitDir, "index")))?.mtimeNs;
  }
  return {
    paths,
    async judge(path, entry, fileMode) {
      const disk = await freshStatus(join(source.toplevel, path));
      const recorded = stats?.get(path);
      const empty = entry.oid === EMPTY_BLOB && disk?.size === 0n;
      if (entry.oid === EMPTY_BLOB && recorded?.intentToAdd) return {carry: false, leftBehind: !empty};
      const same =
        disk !== undefined &&
        ((empty && entry.mode !== "120000" && sameExecutableBit(disk, entry, fileMode)) ||
          unchangedSinceIndex(recorded, disk, indexMtimeNs, entry, fileMode));
      return {carry: true, leftBehind: !same};
    },
  };
}

function freshStatus(path: string): Promise<BigIntStats | undefined> {
  return lstat(path, {bigint: true}).catch(() => undefined);
}

/** "blocked": some folder on the way is none, or a link. "alias": the disk spells the last name otherwise. */
type DirectoryWalker = (path: string) => Promise<"ok" | "blocked" | "alias">;

/** What the walker asks of the disk. */
interface FolderReads {
  readonly isFolder: (folder: string) => Promise<boolean>;
  readonly names: (folder: string) => Promise<readonly string[]>;
}

const diskReads: FolderReads = {
  isFolder: folder =>
    lstat(folder).then(
      status => status.isDirectory(),
      () => false,
    ),
  names: folder => readdir(folder).catch(() => []),
};

/**
 * Tells whether a project path leads through real folders to a name that stands there as written; a disk that
 * ignores letter case finds files under other spellings too. Each folder is looked at once.
 */
export function directoryWalker(root: string, {isFolder, names}: FolderReads = diskReads): DirectoryWalker {
  const real = new Map<string, Promise<boolean>>();
  const listed = new Map<string, Promise<ReadonlySet<string>>>();
  const isReal = (folder: string): Promise<boolean> => {
    let answer = real.get(folder);
    if (answer === undefined) {
      answer = folder === "" ? isFolder(root) : parentIsReal(folder);
      real.set(folder, answer);
    }
    return answer;
  };
  const parentIsReal = async (folder: string) =>
    (await isReal(parentOf(folder))) && (await isFolder(join(root, folder)));
  const namesIn = (folder: string): Promise<ReadonlySet<string>> => {
    let answer = listed.get(folder);
    if (answer === undefined) {
      answer = names(join(root, folder)).then(found => new Set(found.map(name => name.normalize("NFC"))));
      listed.set(folder, answer);
    }
    return answer;
  };
  return async path => {
    const parent = parentOf(path);
    if (!(await isReal(parent))) return "blocked";
    const name = path.slice(parent === "" ? 0 : parent.length + 1).normalize("NFC");
    return (await namesIn(parent)).has(name) ? "ok" : "alias";
  };
}

const parentOf = (path: string) => path.slice(0, Math.max(0, path.lastIndexOf("/")));
