import {isUtf8} from "node:buffer";
import {join} from "node:path";
import type {GitSnapshotFile} from "#shared/bridge/local-projects.ts";
import {PRIVATE_KEY_TEXT} from "#shared/secrets/formats/private-keys.ts";
import {
  type Ancestry,
  changed,
  type FileStamp,
  type FoundEntry,
  fileState,
  UnreadablePathError,
  unavailable,
  type WorktreeState,
  worktreeState,
} from "../review/guarded-files.ts";

export interface SnapshotEntry extends GitSnapshotFile {
  readonly sha256: string;
}

export interface Candidate {
  readonly path: string;
  /** Set if the path alone excludes the file. */
  readonly exclusion: string | null;
}

/** A copyable file, or the reason a candidate is excluded. */
export type FileInspection =
  | {
      readonly entry: SnapshotEntry;
      /** Changes with the file's contents, mode or location. */
      readonly stamp: string;
      /** The contents, if requested. */
      readonly bytes: Uint8Array | null;
    }
  | {readonly excluded: string};

export interface InspectionOptions {
  readonly fileBytes: number;
  /** The limit for one call. */
  readonly totalBytes: number;
  readonly withBytes?: boolean;
}

export interface Inspections {
  readonly files: readonly FileInspection[];
  readonly bytesRead: number;
}

/** Reads files in order. Returns null if their total size exceeds the limit. */
export function inspectFiles(
  root: string,
  candidates: readonly Candidate[],
  {fileBytes, totalBytes, withBytes = false}: InspectionOptions,
): Inspections | null {
  const stateOf = createBatchStat(root);
  let bytesRead = 0;
  const files: FileInspection[] = [];
  for (const {path, exclusion} of candidates) {
    const found = exclusion ?? copyable(stateOf(path), fileBytes);
    if (typeof found === "string") {
      files.push({excluded: found});
      continue;
    }
    bytesRead += found.stat.size;
    if (bytesRead > totalBytes) return null;
    // `assertUntouched` later detects an ancestor folder that was swapped during the read.
    const guard = {maxBytes: fileBytes, expected: found.stat, parents: []};
    const {state, bytes} = fileState(join(root, path), guard);
    if (PRIVATE_KEY_TEXT.test(bytes.toString("latin1"))) {
      files.push({excluded: "Private key contents"});
      continue;
    }
    const entry: SnapshotEntry = {
      path,
      bytes: bytes.length,
      mode: (state.mode & 0o111) === 0 ? "100644" : "100755",
      kind: bytes.includes(0) || !isUtf8(bytes) ? "binary" : "text",
      sha256: state.hash,
    };
    files.push({entry, stamp: stampOf(state), bytes: withBytes ? bytes : null});
  }
  return {files, bytesRead};
}

/** Throws if a file was modified or replaced after it was read. */
export function assertUntouched(
  root: string,
  files: readonly (readonly [path: string, stamp: string])[],
): void {
  const stateOf = createBatchStat(root);
  for (const [path, stamp] of files) {
    const state = stateOf(path);
    if (!("stat" in state) || stampOf(state.stat) !== stamp) throw changed();
  }
}

const OTHER_KINDS = {
  link: "Symbolic links",
  directory: "Submodules or directory entries",
  special: "Special files",
} as const;

/** Returns the file to read, or the reason it cannot be copied. */
function copyable(state: WorktreeState, fileBytes: number): FoundEntry | string {
  if (!("stat" in state)) return "Deleted or absent working-tree files";
  if (state.type !== "file") return OTHER_KINDS[state.type];
  return state.stat.size > fileBytes ? "Files larger than 32 MiB" : state;
}

/** Returns a stat function for one batch of paths, which stats each ancestor folder only once. */
function createBatchStat(root: string): (path: string) => WorktreeState {
  const ancestryCache = new Map<string, Ancestry>();
  return path => {
    try {
      return worktreeState(root, path, ancestryCache);
    } catch (error) {
      // An unreadable path is not reported as a change, because retrying would not help.
      throw error instanceof UnreadablePathError ? unavailable() : error;
    }
  };
}

function stampOf({dev, ino, mode, size, mtime, ctime}: FileStamp): string {
  return [dev, ino, mode, size, mtime, ctime].join(":");
}
