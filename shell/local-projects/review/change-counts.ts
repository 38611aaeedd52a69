/*
 * Compares parsed Git listings with the files on disk to produce change counts and a token for the
 * state that was seen. The index is set against HEAD's tree for staged changes, and each indexed
 * path is stat-ed and, where limits allow, hashed for unstaged ones. Content that is not compared
 * counts as unchecked and makes the status "limited", whereas a path that changes during the count
 * makes the whole call throw.
 */
import {readlinkSync} from "node:fs";
import {join} from "node:path";
import type {ChangeCounts} from "#shared/bridge/local-projects.ts";
import {gitObjectId, sha256Hex} from "#shared/bytes/digests.ts";
import {PRIVATE_KEY_TEXT} from "#shared/secrets/formats/private-keys.ts";
import type {GitCore} from "./core-types.ts";
import {type ListedEntry, listing, pathListing} from "./git-listings.ts";
import {
  assertSame,
  type FoundEntry,
  fileState,
  unavailable,
  type WorktreeState,
  worktreeState,
} from "./guarded-files.ts";
import {skipsContents} from "./reviewed-paths.ts";

/** Raw output of Git's listing commands. */
export interface ChangeListings {
  readonly index: Uint8Array;
  readonly untracked: Uint8Array;
  /** HEAD's tree; empty on an unborn branch. */
  readonly tree: Uint8Array;
}

export interface ChangeLimits {
  readonly entries: number;
  readonly fileBytes: number;
  readonly totalBytes: number;
}

export interface CountedChanges {
  readonly changes: ChangeCounts;
  readonly status: "complete" | "limited";
  /** A digest of the listings and of every file examined. */
  readonly token: string;
}

const SUBMODULE = "160000";
const SPARSE_FOLDER = "040000";
const LINK = "120000";

/**
 * Counts the differences between HEAD, the index and the working tree. Files are compared as raw bytes, so the
 * repository's content filters never run.
 */
export function countChanges(
  {checkout, objectFormat}: Pick<GitCore, "checkout" | "objectFormat">,
  listings: ChangeListings,
  {entries, fileBytes, totalBytes}: ChangeLimits,
): CountedChanges {
  const top = checkout.path;
  const untracked = pathListing(listings.untracked, entries);
  const staged = listing(listings.index, "index", entries);
  // A conflicted path can appear at stages 1, 2 and 3; the Set counts it once.
  const conflicted = new Set(staged.filter(({stage}) => stage > 0).map(({path}) => path));
  const indexed = byPath(staged.filter(({stage}) => stage === 0));
  const committed = byPath(listing(listings.tree, "tree", entries));
  // The default sort ignores locale, so the same paths give the same order and therefore the same
  // token.
  const paths = [...new Set([...indexed.keys(), ...untracked])].sort();
  // Each listing is within the limit by itself, but the union may not be: with a limit of 5000,
  // 3000 indexed and 3000 untracked paths are too many.
  if (paths.length > entries) throw unavailable();

  let unstaged = 0;
  let unchecked = 0;
  let comparedBytes = 0;
  // States hold stamps such as size and mtime, not content hashes, so rewriting a file with
  // identical bytes still changes the token.
  const states: (readonly [path: string, state: WorktreeState])[] = [];
  for (const path of paths) {
    const state = worktreeState(top, path);
    states.push([path, state]);
    const entry = indexed.get(path);
    // Untracked paths have nothing to be compared with, but their state has already been recorded
    // for the token.
    if (entry === undefined) continue;
    const found = comparable(entry, state);
    if (found === "unchecked") unchecked++;
    else if (found === "changed") unstaged++;
    else if (skipsContents(path) || found.stat.size > Math.min(fileBytes, totalBytes - comparedBytes))
      unchecked++;
    else {
      const bytes = contents(path, found);
      comparedBytes += bytes.length;
      // This ties the bytes to the recorded stamp. It matters most for symlinks, whose target is
      // read without the checks that `fileState` makes.
      assertSame(worktreeState(top, path), state);
      if (bytes.includes(0) || PRIVATE_KEY_TEXT.test(bytes.toString("utf8"))) unchecked++;
      else if (gitObjectId("blob", bytes, objectFormat) !== entry.oid || modeOf(found) !== entry.mode)
        unstaged++;
    }
  }
  // A second pass over the paths catches a file that changed after its own turn in the loop.
  for (const [path, state] of states) assertSame(worktreeState(top, path), state);

  return {
    changes: {
      staged: countStaged(indexed, committed, conflicted),
      unstaged,
      untracked: untracked.length,
      conflicted: conflicted.size,
      unchecked,
    },
    status: unchecked > 0 ? "limited" : "complete",
    token: sha256Hex(
      JSON.stringify({index: base64(listings.index), untracked: base64(listings.untracked), states}),
    ),
  };

  /** Reads a symlink's target, or the bytes of the file that was stat-ed. */
  function contents(path: string, {stat, type, parents}: FoundEntry): Buffer {
    const file = join(top, path);
    // Git stores a symlink's target as its blob, so these bytes hash the same way as file
    // contents.
    if (type === "link") return readlinkSync(file, {encoding: "buffer"});
    return fileState(file, {maxBytes: fileBytes, expected: stat, parents: [checkout, ...parents]}).bytes;
  }
}

function byPath(entries: readonly ListedEntry[]): ReadonlyMap<string, ListedEntry> {
  return new Map(entries.map(entry => [entry.path, entry]));
}

/** Returns the entry to hash, or the verdict if it is clear without reading the contents. */
function comparable({mode}: ListedEntry, state: WorktreeState): FoundEntry | "changed" | "unchecked" {
  // These cases are tested before "missing", so a submodule whose folder is gone is unchecked, not
  // changed.
  if ("unsupported" in state || "blocked" in state || mode === SUBMODULE || mode === SPARSE_FOLDER)
    return "unchecked";
  if ("missing" in state) return "changed";
  return state.type === (mode === LINK ? "link" : "file") ? state : "changed";
}

function modeOf({type, stat}: FoundEntry): string {
  if (type === "link") return LINK;
  // Any execute bit selects the executable mode: 0o644 & 0o111 is 0, while 0o755 & 0o111 is not.
  return (stat.mode & 0o111) === 0 ? "100644" : "100755";
}

function countStaged(
  indexed: ReadonlyMap<string, ListedEntry>,
  committed: ReadonlyMap<string, ListedEntry>,
  conflicted: ReadonlySet<string>,
): number {
  let count = 0;
  for (const path of new Set([...indexed.keys(), ...committed.keys()])) {
    const ours = indexed.get(path);
    const base = committed.get(path);
    // A path on one side only compares with undefined and so counts, which makes a rename two
    // changes. Conflicted paths have no stage 0 entry and would otherwise look like deletions.
    if (!conflicted.has(path) && (ours?.oid !== base?.oid || ours?.mode !== base?.mode)) count++;
  }
  return count;
}

function base64(bytes: Uint8Array): string {
  return Buffer.from(bytes).toString("base64");
}
