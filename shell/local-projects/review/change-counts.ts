import {readlink} from "node:fs/promises";
import {join} from "node:path";
import type {ChangeCounts} from "../../../shared/bridge/local-projects.ts";
import {gitObjectId, sha256Hex} from "../../../shared/bytes/digests.ts";
import {PRIVATE_KEY_TEXT} from "../../../shared/secrets/private-keys.ts";
import {type ListedEntry, listing, pathListing} from "./git-listings.ts";
import {type CapturedCore, demandSame, fileState, type GitCore, unavailable} from "./review-core.ts";
import {LIMITS, type ReviewRunOptions, runReviewCommand, withCapturedIndex} from "./review-git.ts";
import {isUnread} from "./reviewed-paths.ts";
import {type FoundEntry, type WorktreeState, worktreeState} from "./worktree-state.ts";

export interface InspectionOptions extends ReviewRunOptions {
  readonly entries?: number;
  readonly fileBytes?: number;
  readonly totalBytes?: number;
}

export interface Inspection {
  readonly changes: ChangeCounts;
  readonly status: "complete" | "limited";
  /** Changes with every file that was looked at. */
  readonly token: string;
}

const SUBMODULE = "160000";
const SPARSE_FOLDER = "040000";
const LINK = "120000";

/**
 * Counts what differs between HEAD, the index and the working tree. Git only lists; files are compared as they lie on
 * disk, so that no filter that the repository configures ever runs.
 */
export async function inspectChanges(
  captured: CapturedCore<GitCore>,
  {
    entries = LIMITS.entries,
    fileBytes = LIMITS.fileBytes,
    totalBytes = LIMITS.totalBytes,
    ...run
  }: InspectionOptions,
): Promise<Inspection> {
  const {checkout, baseCommit, objectFormat} = captured.core;
  const top = checkout.path;
  const [stages, others] = await withCapturedIndex(captured, async index => {
    const list = (...args: string[]) => runReviewCommand(top, "ls-files", args, {...run, index});
    const staged = await list("--stage", "--full-name", "-z");
    return [staged.stdout, (await list("--others", "--exclude-standard", "--full-name", "-z")).stdout];
  });
  const untracked = pathListing(others, entries);
  const conflicted = new Set<string>();
  const indexed = new Map<string, ListedEntry>();
  for (const entry of listing(stages, "index", entries))
    if (entry.stage > 0) conflicted.add(entry.path);
    else indexed.set(entry.path, entry);
  const committed = new Map<string, ListedEntry>();
  if (baseCommit !== null) {
    const tree = await runReviewCommand(top, "ls-tree", ["-r", "-z", "--full-tree", baseCommit], run);
    for (const entry of listing(tree.stdout, "tree", entries)) committed.set(entry.path, entry);
  }
  const paths = [...new Set([...indexed.keys(), ...untracked])].sort();
  if (paths.length > entries) throw unavailable();

  let unstaged = 0;
  let unchecked = 0;
  let comparedBytes = 0;
  const states: (readonly [path: string, state: WorktreeState])[] = [];
  for (const path of paths) {
    const state = await worktreeState(top, path);
    states.push([path, state]);
    const entry = indexed.get(path);
    if (entry === undefined) continue;
    const expected = expectedEntry(entry, state);
    if (expected === "unchecked") unchecked++;
    else if (expected === "changed") unstaged++;
    else if (isUnread(path) || expected.stat.size > Math.min(fileBytes, totalBytes - comparedBytes))
      unchecked++;
    else {
      const bytes = await contents(path, expected);
      comparedBytes += bytes.length;
      demandSame(await worktreeState(top, path), state);
      if (bytes.includes(0) || PRIVATE_KEY_TEXT.test(bytes.toString("utf8"))) unchecked++;
      else if (gitObjectId("blob", bytes, objectFormat) !== entry.oid || modeOf(expected) !== entry.mode)
        unstaged++;
    }
  }
  for (const [path, state] of states) demandSame(await worktreeState(top, path), state);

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
      JSON.stringify({index: stages.toString("base64"), untracked: others.toString("base64"), states}),
    ),
  };

  /** A link's target, or the bytes of the file that was seen. */
  async function contents(path: string, {stat, type, parents}: FoundEntry): Promise<Buffer> {
    const file = join(top, path);
    if (type === "link") return await readlink(file, {encoding: "buffer"});
    const guard = {maxBytes: fileBytes, expected: stat, parents: [checkout, ...parents]};
    return (await fileState(file, guard)).bytes;
  }
}

/** The entry whose contents tell whether a tracked path changed, or what is known without them. */
function expectedEntry({mode}: ListedEntry, state: WorktreeState): FoundEntry | "changed" | "unchecked" {
  if ("unsupported" in state || "blocked" in state || mode === SUBMODULE || mode === SPARSE_FOLDER)
    return "unchecked";
  if ("missing" in state) return "changed";
  return state.type === (mode === LINK ? "link" : "file") ? state : "changed";
}

function modeOf({type, stat}: FoundEntry): string {
  if (type === "link") return LINK;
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
    if (!conflicted.has(path) && (ours?.oid !== base?.oid || ours?.mode !== base?.mode)) count++;
  }
  return count;
}
