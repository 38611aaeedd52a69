/*
 * Gathers the index, untracked and HEAD tree listings from Git, then hands them to the review
 * thread for counting. Both `ls-files` commands get the index copy supplied by
 * `withCapturedIndex`, so they describe the same captured index.
 */
import type {ChangeLimits, CountedChanges} from "./change-counts.ts";
import type {CapturedCore, GitCore} from "./core-types.ts";
import {LIMITS} from "./limits.ts";
import {type ReviewRunOptions, runReviewCommand, withCapturedIndex} from "./review-git.ts";
import {reviewThread} from "./review-thread.ts";

export type InspectionOptions = ReviewRunOptions & Partial<ChangeLimits>;

/** Runs Git's listing commands and counts the checkout's changes. */
export async function inspectChanges(
  captured: CapturedCore<GitCore>,
  {
    entries = LIMITS.entries,
    fileBytes = LIMITS.fileBytes,
    totalBytes = LIMITS.totalBytes,
    ...run
  }: InspectionOptions,
): Promise<CountedChanges> {
  const {core} = captured;
  const {checkout, baseCommit} = core;
  // `index` is spread last, so it replaces any `index` in the run options, even when it is
  // undefined.
  const git = async (command: string, args: readonly string[], index?: string) =>
    (await runReviewCommand(checkout.path, command, args, {...run, index})).stdout;
  const listings = await withCapturedIndex(captured, async copy => ({
    index: await git("ls-files", ["--stage", "--full-name", "-z"], copy),
    untracked: await git("ls-files", ["--others", "--exclude-standard", "--full-name", "-z"], copy),
  }));
  // With no base commit there is no tree to list. The empty listing makes each stage 0 index entry
  // count as staged.
  const tree =
    baseCommit === null ? new Uint8Array() : await git("ls-tree", ["-r", "-z", "--full-tree", baseCommit]);
  return await reviewThread.call("countChanges", core, {...listings, tree}, {entries, fileBytes, totalBytes});
}
