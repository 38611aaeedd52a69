import {createHash} from "node:crypto";
import {batches} from "#shared/batches.ts";
import type {ExclusionCount, RepositorySnapshot} from "#shared/bridge/local-projects.ts";
import {nameKey} from "#shared/git-project/project-paths.ts";
import {ReviewError} from "#shell/git/review-errors.ts";
import type {GitProjectExportOptions} from "../project-discovery.ts";
import {assertRepositorySnapshot, captureRepositorySnapshot} from "../review/repository-review.ts";
import {reviewThread} from "../review/review-thread.ts";
import type {SnapshotEntry} from "./file-inspection.ts";
import {candidates, pathExclusion} from "./snapshot-candidates.ts";
import {CHANGED, LIMITS, UNREADABLE} from "./snapshot-rules.ts";

const SCAN_TIMEOUT_MS = 120_000;
/** Files per call to the worker thread. Cancellation is checked between batches. */
const BATCH = 200;

const SPLIT_INDEX =
  "Split Git indexes are not supported by read-only Git snapshot review. The source index has not been changed.";
const TIMEOUT_MESSAGE = "This Git snapshot review took too long. Refresh or choose a smaller source folder.";
const TOO_LARGE = "This checkout exceeds the 256 MiB Git snapshot limit. Choose a smaller source folder.";
const COLLISION =
  "This checkout has file names that collide on another filesystem. Rename them before exporting.";

export interface SnapshotScan {
  readonly root: string;
  readonly name: string;
  readonly repository: RepositorySnapshot;
  readonly manifest: readonly SnapshotEntry[];
  /** Equal tokens mean the same repository, candidates and contents. */
  readonly token: string;
  /** Ordered by each reason's first occurrence. */
  readonly excluded: readonly ExclusionCount[];
}

export interface ScanOptions extends GitProjectExportOptions {
  readonly now: () => number;
}

/** Reads every file that a snapshot might include. `check` throws to abort the scan. */
export async function scanCheckout(
  checkoutId: unknown,
  check: () => void,
  {getCheckout, now, ...rules}: ScanOptions,
): Promise<SnapshotScan> {
  const {checkout, name} = await getCheckout(checkoutId);
  check();
  const root = checkout.path;
  const repository = await captureRepositorySnapshot(root);
  check();
  if (repository.indexMode === "split") throw new Error(SPLIT_INDEX);

  const deadline = now() + SCAN_TIMEOUT_MS;
  const isPastDeadline = () => now() > deadline;
  const excluded = new Map<string, number>();
  const exclude = (reason: string) => excluded.set(reason, (excluded.get(reason) ?? 0) + 1);
  const exclusionOf = pathExclusion(rules);
  const listing = {root, repository, exclusionOf, check, isPastDeadline};
  const paths = await candidates({...listing, exclude});

  const manifest: SnapshotEntry[] = [];
  const stamps: (readonly [path: string, stamp: string])[] = [];
  const names = new Set<string>();
  const token = createHash("sha256").update(repository.fingerprint);
  let totalBytes: number = LIMITS.totalBytes;
  for (const batch of batches(paths, BATCH)) {
    check();
    if (isPastDeadline()) throw new Error(TIMEOUT_MESSAGE);
    const files = batch.map(path => ({path, exclusion: exclusionOf(path)}));
    const limits = {fileBytes: LIMITS.fileBytes, totalBytes};
    const inspected = await translateErrors(reviewThread.call("inspectFiles", root, files, limits));
    if (inspected === null) throw new Error(TOO_LARGE);
    totalBytes -= inspected.bytesRead;
    const entries: SnapshotEntry[] = [];
    for (const file of inspected.files)
      if ("excluded" in file) exclude(file.excluded);
      else {
        const name = nameKey(file.entry.path);
        if (names.has(name)) throw new Error(COLLISION);
        names.add(name);
        entries.push(file.entry);
        stamps.push([file.entry.path, file.stamp]);
      }
    manifest.push(...entries);
    token.update(JSON.stringify([batch, entries]));
  }

  const pathsNow = await candidates({...listing, exclude: () => {}});
  if (pathsNow.length !== paths.length || pathsNow.some((path, index) => path !== paths[index]))
    throw new Error(CHANGED);
  for (const batch of batches(stamps, BATCH)) {
    check();
    await translateErrors(reviewThread.call("assertUntouched", root, batch));
  }
  await assertRepositorySnapshot(root, repository);
  check();
  return {
    root,
    name,
    repository,
    manifest,
    token: token.digest("hex"),
    excluded: Array.from(excluded, ([reason, count]) => ({reason, count})),
  };
}

/** Awaits a call to the review thread and translates its errors into snapshot messages. */
export async function translateErrors<Result>(work: Promise<Result>): Promise<Result> {
  try {
    return await work;
  } catch (error) {
    const isChange = error instanceof ReviewError && error.code === "REVIEW_CHANGED";
    throw new Error(isChange ? CHANGED : UNREADABLE);
  }
}
