import type {RepositorySnapshot} from "#shared/bridge/local-projects.ts";
import {sha256Hex} from "#shared/bytes/digests.ts";
import {validAbsolute} from "#shared/files/plain-files.ts";
import {ReviewError} from "#shell/git/review-errors.ts";
import type {CountedChanges} from "./change-counts.ts";
import {type InspectionOptions, inspectChanges} from "./change-inspection.ts";
import type {CapturedCore, GitCore} from "./core-types.ts";
import {assertSame, changed, unavailable} from "./guarded-files.ts";
import {core} from "./review-core.ts";
import {
  assertAllowed,
  type ReviewRun,
  type ReviewRunOptions,
  runReviewCommand,
  withCapturedIndex,
} from "./review-git.ts";

export {sharedIndexHash} from "#shell/git/shared-index-hash.ts";
export {LIMITS} from "./limits.ts";

/** Captures a folder's identity and Git state without writing to it. Rejects only with a `ReviewError`. */
export async function captureRepositorySnapshot(
  folder: string,
  options: InspectionOptions = {},
): Promise<RepositorySnapshot> {
  if (!validAbsolute(folder)) throw unavailable();
  try {
    const captured = await core(folder);
    const inspection = isGit(captured) ? await countChanges(captured, options) : null;
    assertSame((await core(folder)).core, captured.core);
    return snapshotOf(captured, inspection);
  } catch (error) {
    throw error instanceof ReviewError ? error : unavailable();
  }
}

/** Captures the folder again and throws unless it still matches `expected`. */
export async function assertRepositorySnapshot(
  folder: string,
  expected: Pick<RepositorySnapshot, "version" | "fingerprint">,
  options?: InspectionOptions,
): Promise<RepositorySnapshot> {
  if (expected?.version !== 1 || typeof expected.fingerprint !== "string") throw changed();
  const snapshot = await captureRepositorySnapshot(folder, options);
  if (snapshot.fingerprint !== expected.fingerprint) throw changed();
  return snapshot;
}

/** Runs `git ls-files` on a private copy of the index. Throws if the checkout changes meanwhile. */
export async function listRepositoryFiles(
  root: string,
  args: readonly string[],
  {timeoutMs, maxBuffer}: ReviewRunOptions = {},
): Promise<ReviewRun> {
  assertAllowed("ls-files", args);
  const captured = await core(root);
  const listed = await withCapturedIndex(captured, index =>
    runReviewCommand(root, "ls-files", args, {timeoutMs, maxBuffer, index}),
  );
  assertSame((await core(root)).core, captured.core);
  return listed;
}

/** Runs an allowlisted Git command. Git never sees the checkout's own index file. */
export async function runRepositoryGit(
  root: string,
  command: string,
  args: readonly string[] = [],
  options: ReviewRunOptions = {},
): Promise<ReviewRun> {
  return command === "ls-files"
    ? await listRepositoryFiles(root, args, options)
    : await runReviewCommand(root, command, args, options);
}

function isGit(captured: CapturedCore): captured is CapturedCore<GitCore> {
  return captured.core.kind === "git";
}

/** Returns null for a checkout that is too large or unusual to count; its review still succeeds. */
async function countChanges(
  captured: CapturedCore<GitCore>,
  options: InspectionOptions,
): Promise<CountedChanges | null> {
  if (captured.core.indexMode === "split") return null;
  try {
    return await inspectChanges(captured, options);
  } catch (error) {
    if (error instanceof ReviewError && error.code === "REVIEW_CHANGED") throw error;
    return null;
  }
}

function snapshotOf(captured: CapturedCore, inspection: CountedChanges | null): RepositorySnapshot {
  const {core} = captured;
  const git = core.kind === "git" ? core : null;
  return {
    version: 1,
    kind: core.kind,
    checkoutId: sha256Hex(JSON.stringify({selected: core.selected, git: git?.git ?? null})),
    repositoryId: git && sha256Hex(JSON.stringify(git.common)),
    head: git ? headOf(git) : "none",
    branch: git?.branch ?? null,
    baseCommit: git?.baseCommit ?? null,
    changes: inspection?.changes ?? null,
    comparison: git && "raw-bytes",
    status: git && (inspection?.status ?? "unavailable"),
    indexMode: git?.indexMode ?? null,
    fingerprint: sha256Hex(JSON.stringify({core, status: inspection?.token ?? null})),
  };
}

function headOf({branch, baseCommit}: GitCore): RepositorySnapshot["head"] {
  if (branch === null) return "detached";
  return baseCommit === null ? "unborn" : "branch";
}
