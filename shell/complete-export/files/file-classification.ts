import {type BigIntStats, lstatSync, readdirSync, type Stats} from "node:fs";
import {join} from "node:path";
import {compareUtf8} from "#shared/bytes/strict-text.ts";
import {isFullProjectPath} from "#shared/complete-copy/copy-names.ts";
import {credentialRuleByName} from "#shared/complete-copy/credential-rules.ts";
import type {FileMode} from "#shared/complete-copy/manifest-records.ts";
import {createTimeSlicer} from "#shared/time-slicing.ts";
import {check, refuse} from "../export-errors.ts";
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
} from "../export-records.ts";
import {lookAt} from "./file-contents.ts";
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

/**
 * Decides for every tracked and untracked file, before any content is read, whether its bytes on disk are copied,
 * the index's content stands for it, or it stays behind.
 */
export async function classify(
  session: ExportSession,
  source: ExportSource,
  listing: SourceListing,
): Promise<FileClassification> {
  const {tracked, view} = listing;
  const paths = [...tracked.keys(), ...listing.untracked].sort(compareUtf8);
  const {subdirectory} = source;
  if (subdirectory !== "" && !paths.some(path => path.startsWith(`${subdirectory}/`)))
    refuse("FOLDER_IGNORED");

  const fileMode = view.git === undefined || (await countsFileModes(view.git));
  const filtered = await findFiltered(session, source, listing, paths);
  const walk = directoryWalker(source.toplevel);
  const withheld: WithheldFile[] = [];
  const disk: DiskRecord[] = [];
  const carried: CarriedRecord[] = [];
  const filteredNotCopied: string[] = [];

  const decide = (path: string): void => {
    if (!isFullProjectPath(path)) refuse("UNSUPPORTED_PATH", {path});
    const rule = credentialRuleByName(path);
    if (rule !== undefined && rule !== "probe-ssh-key") {
      withheld.push({path, rule});
      return;
    }
    const probe = rule !== undefined;
    const entry = tracked.get(path);
    const isFiltered = filtered.paths.has(path);
    if (entry === undefined && isFiltered) {
      filteredNotCopied.push(path);
      return;
    }
    const carry = ({mode, oid}: TrackedEntry) => carried.push({source: "index", path, mode, oid, probe});
    if (entry?.tag === SKIP_WORKTREE) {
      carry(entry);
      return;
    }

    const place = walk(path);
    const status = place === "blocked" ? undefined : lookAt(join(source.toplevel, path));
    if (status === undefined || (place === "ok" && status.isDirectory())) {
      // A tracked file that is gone was deleted; an untracked one was there a moment ago.
      if (entry === undefined) refuse("SOURCE_CHANGED", {path});
    } else if (place === "alias") {
      carry(entry ?? refuse("SOURCE_CHANGED", {path}));
    } else if (entry !== undefined && isFiltered && status.isFile()) {
      const {isCarried, leavesEdits} = filtered.judge(path, entry, fileMode);
      if (isCarried) carry(entry);
      if (leavesEdits) filteredNotCopied.push(path);
    } else {
      const mode = copiedMode(status, entry, fileMode) ?? refuse("UNSUPPORTED_FILE_TYPE", {path});
      const {size, dev, ino} = status;
      disk.push({source: "disk", path, mode, size, dev, ino, tracked: entry !== undefined, probe});
    }
  };

  const slicer = createTimeSlicer();
  for (const path of paths) {
    // A cancellation arrives between turns.
    if (slicer.shouldYield()) await slicer.yield();
    check(session.signal);
    decide(path);
  }
  return {withheld, disk, carried, filteredNotCopied};
}

/** Some file systems keep no executable bits; then the repository is told not to trust them. */
async function countsFileModes(git: SourceGit): Promise<boolean> {
  const {stdout} = await git(["config", "--bool", "--get", "core.filemode"], {ok: [0, 1]});
  return stdout.toString("latin1").trim() !== "false";
}

function copiedMode(status: Stats, entry: TrackedEntry | undefined, fileMode: boolean): FileMode | undefined {
  if (status.isSymbolicLink()) return "120000";
  if (!status.isFile()) return undefined;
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
  ): {readonly isCarried: boolean; readonly leavesEdits: boolean};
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
    indexMtimeNs = freshStatus(join(source.gitDir, "index"))?.mtimeNs;
  }
  return {
    paths,
    judge(path, entry, fileMode) {
      const disk = freshStatus(join(source.toplevel, path));
      const recorded = stats?.get(path);
      const empty = entry.oid === EMPTY_BLOB && disk?.size === 0n;
      if (entry.oid === EMPTY_BLOB && recorded?.intentToAdd) return {isCarried: false, leavesEdits: !empty};
      const same =
        disk !== undefined &&
        ((empty && entry.mode !== "120000" && sameExecutableBit(disk, entry, fileMode)) ||
          unchangedSinceIndex(recorded, disk, indexMtimeNs, entry, fileMode));
      return {isCarried: true, leavesEdits: !same};
    },
  };
}

function freshStatus(path: string): BigIntStats | undefined {
  try {
    return lstatSync(path, {bigint: true});
  } catch {
    return undefined;
  }
}

/** "blocked": some folder on the way is none, or a link. "alias": the disk spells the last name otherwise. */
type DirectoryWalker = (path: string) => "ok" | "blocked" | "alias";

/** What the walker asks of the disk. */
interface FolderReads {
  readonly isFolder: (folder: string) => boolean;
  readonly names: (folder: string) => readonly string[];
}

const diskReads: FolderReads = {
  isFolder: folder => freshStatus(folder)?.isDirectory() === true,
  names(folder) {
    try {
      return readdirSync(folder);
    } catch {
      return [];
    }
  },
};

/**
 * Tells whether a project path leads through real folders to a name that stands there as written; a disk that
 * ignores letter case finds files under other spellings too. Each folder is looked at once.
 */
export function directoryWalker(root: string, {isFolder, names}: FolderReads = diskReads): DirectoryWalker {
  const real = new Map<string, boolean>([["", isFolder(root)]]);
  const listed = new Map<string, ReadonlySet<string>>();
  const isReal = (folder: string): boolean => {
    let answer = real.get(folder);
    if (answer === undefined) {
      answer = isReal(parentOf(folder)) && isFolder(join(root, folder));
      real.set(folder, answer);
    }
    return answer;
  };
  const namesIn = (folder: string): ReadonlySet<string> => {
    let answer = listed.get(folder);
    if (answer === undefined) {
      answer = new Set(names(join(root, folder)).map(name => name.normalize("NFC")));
      listed.set(folder, answer);
    }
    return answer;
  };
  return path => {
    const parent = parentOf(path);
    if (!isReal(parent)) return "blocked";
    const name = path.slice(parent === "" ? 0 : parent.length + 1).normalize("NFC");
    return namesIn(parent).has(name) ? "ok" : "alias";
  };
}

const parentOf = (path: string) => path.slice(0, Math.max(0, path.lastIndexOf("/")));
