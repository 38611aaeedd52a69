import {isUtf8} from "node:buffer";
import {join} from "node:path";
import type {GitSnapshotFile} from "#shared/bridge/local-projects.ts";
import {PRIVATE_KEY_TEXT} from "#shared/secrets/private-keys.ts";
import {
  changed,
  type FileStamp,
  type FoundEntry,
  fileState,
  Unreadable,
  unavailable,
  type Way,
  type WorktreeState,
  worktreeState,
} from "../review/guarded-files.ts";

export interface SnapshotEntry extends GitSnapshotFile {
  readonly sha256: string;
}

export interface Candidate {
  readonly path: string;
  /** Why it is left out whatever stands there. */
  readonly exclusion: string | null;
}

/** A file that can be copied, or why a candidate is left out. */
export type FileInspection =
  | {
      readonly entry: SnapshotEntry;
      /** Changes with the file, its rights and its place. */
      readonly stamp: string;
      /** The contents, when they were asked for. */
      readonly bytes: Uint8Array | null;
    }
  | {readonly excluded: string};

export interface InspectionOptions {
  readonly fileBytes: number;
  /** For all that one call reads. */
  readonly totalBytes: number;
  readonly withBytes?: boolean;
}

export interface Inspections {
  readonly files: readonly FileInspection[];
  readonly bytesRead: number;
}

/** Reads files of a folder in order. Answers null when together they hold more than the limit. */
export function inspectFiles(
  root: string,
  candidates: readonly Candidate[],
  {fileBytes, totalBytes, withBytes = false}: InspectionOptions,
): Inspections | null {
  const stateOf = lookInto(root);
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
    // `assertUntouched` finds out when a folder on the way was swapped meanwhile.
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

/** Refuses when a file that was read is no longer the same, untouched one. */
export function assertUntouched(
  root: string,
  files: readonly (readonly [path: string, stamp: string])[],
): void {
  const stateOf = lookInto(root);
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

/** The file to read, or why there is none to copy. */
function copyable(state: WorktreeState, fileBytes: number): FoundEntry | string {
  if (!("stat" in state)) return "Deleted or absent working-tree files";
  if (state.type !== "file") return OTHER_KINDS[state.type];
  return state.stat.size > fileBytes ? "Files larger than 32 MiB" : state;
}

/** Looks at paths of a folder in one go, which looks at each folder on the way once. */
function lookInto(root: string): (path: string) => WorktreeState {
  const ways = new Map<string, Way>();
  return path => {
    try {
      return worktreeState(root, path, ways);
    } catch (error) {
      // What the system does not let us see has not changed: another look would not help.
      throw error instanceof Unreadable ? unavailable() : error;
    }
  };
}

function stampOf({dev, ino, mode, size, mtime, ctime}: FileStamp): string {
  return [dev, ino, mode, size, mtime, ctime].join(":");
}
