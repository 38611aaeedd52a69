import {randomUUID} from "node:crypto";
import type {GitSnapshotPreview} from "#shared/bridge/local-projects.ts";
import type {GitProjectEntry} from "#shared/git-project/bundle-writer.ts";
import {createGitProjectBundle} from "#shared/git-project/git-project.ts";
import type {GitProjectExport, GitProjectExportOptions} from "../project-discovery.ts";
import {reviewThread} from "../review/review-thread.ts";
import type {SnapshotEntry} from "./file-inspection.ts";
import {CHANGED, LIMITS, UNREADABLE} from "./snapshot-rules.ts";
import {type SnapshotScan, scanCheckout, translateErrors} from "./snapshot-scan.ts";

export {decodeCandidates} from "./snapshot-candidates.ts";
export {LIMITS} from "./snapshot-rules.ts";

const REVIEW_LIFETIME_MS = 15 * 60_000;
const MAX_CACHED_REVIEWS = 4;
const MAX_CACHED_ENTRIES = 2 * LIMITS.files;
const FORMAT = "git-bundle-v1";
/** Limits on the files that an export holds in memory at once. */
const BATCH_FILES = 200;
const BATCH_BYTES = 8 * 1024 * 1024;

const EXPIRED = "This Git snapshot review expired. Review the project again.";
const BAD_SELECTION = "Select one or more different reviewed files for the Git snapshot.";
const UNREVIEWED = "A selected file was not in the Git snapshot review.";
/** Matches our own user-facing messages. Other errors may contain absolute paths. */
const USER_FACING_MESSAGE = /^(?:This |Git returned |Split Git )/;

interface SnapshotReview extends SnapshotScan {
  readonly checkoutId: unknown;
  readonly createdAt: number;
}

/**
 * Reviews which files of a checkout a snapshot can include, and exports a selection of them as long as the
 * checkout still matches the review. Never writes to the checkout.
 */
export function createGitProjectExport({
  now = Date.now,
  ...rules
}: GitProjectExportOptions & {readonly now?: () => number}): GitProjectExport {
  const reviews = new Map<string, SnapshotReview>();
  const running = new Set<AbortController>();

  /** Runs work that `clear` can abort. */
  async function operation<Result>(
    work: (check: () => void, signal: AbortSignal) => Promise<Result>,
  ): Promise<Result> {
    const stop = new AbortController();
    const check = () => {
      if (stop.signal.aborted) throw new Error(EXPIRED);
    };
    running.add(stop);
    try {
      return await work(check, stop.signal);
    } catch (error) {
      // File system errors would leak absolute paths.
      throw error instanceof Error && "syscall" in error ? new Error(UNREADABLE) : error;
    } finally {
      running.delete(stop);
    }
  }
  const scan = (checkoutId: unknown, check: () => void) => scanCheckout(checkoutId, check, {...rules, now});
  const isFresh = ({createdAt}: SnapshotReview) => now() - createdAt <= REVIEW_LIFETIME_MS;

  const evictReviews = (newEntries: number) => {
    for (const [id, review] of reviews) if (!isFresh(review)) reviews.delete(id);
    let entries = newEntries;
    for (const {manifest} of reviews.values()) entries += manifest.length;
    for (const [id, {manifest}] of reviews) {
      if (reviews.size < MAX_CACHED_REVIEWS && entries <= MAX_CACHED_ENTRIES) break;
      reviews.delete(id);
      entries -= manifest.length;
    }
  };

  return {
    previewGit: checkoutId =>
      operation(async check => {
        const {checkout, name} = await rules.getCheckout(checkoutId);
        check();
        let found: SnapshotScan | null = null;
        let notice: string | null = null;
        try {
          found = await scan(checkoutId, check);
        } catch (error) {
          check();
          notice =
            error instanceof Error && USER_FACING_MESSAGE.test(error.message) ? error.message : UNREADABLE;
        }
        const preview: GitSnapshotPreview = {
          id: randomUUID(),
          checkoutId: checkout.id,
          name,
          path: checkout.path,
          branch: found?.repository.branch ?? null,
          repository: found?.repository ?? null,
          files: found?.manifest.map(({sha256: _, ...file}) => file) ?? [],
          excluded: found?.excluded ?? [],
          complete: found !== null,
          notice,
          limits: {...LIMITS},
          format: FORMAT,
        };
        evictReviews(preview.files.length);
        if (found) reviews.set(preview.id, {...found, checkoutId, createdAt: now()});
        return preview;
      }),

    async exportGit(previewId, paths) {
      const review = typeof previewId === "string" ? reviews.get(previewId) : undefined;
      if (!review || !isFresh(review)) throw new Error(EXPIRED);
      const selection = selected(review, paths);
      return await operation(async (check, signal) => {
        const before = await scan(review.checkoutId, check);
        if (before.token !== review.token) throw new Error(CHANGED);
        const written = await createGitProjectBundle(readEntries(before, selection, check), {signal});
        check();
        if ((await scan(review.checkoutId, check)).token !== review.token) throw new Error(CHANGED);
        const {bundle, commit, tree, digest, files, totalBytes} = written;
        return {format: FORMAT, name: before.name, bundle, commit, tree, digest, files, totalBytes};
      });
    },

    clear() {
      reviews.clear();
      for (const stop of running) stop.abort();
    },
  };
}

/** Looks up the selected paths in the review's manifest. */
function selected({manifest}: SnapshotReview, paths: unknown): readonly SnapshotEntry[] {
  if (
    !Array.isArray(paths) ||
    paths.length < 1 ||
    paths.length > LIMITS.files ||
    !paths.every(path => typeof path === "string")
  )
    throw new Error(BAD_SELECTION);
  // The manifest is sorted too, so one merge pass suffices.
  const wanted = paths.toSorted();
  if (wanted.some((path, index) => path === wanted[index - 1])) throw new Error(BAD_SELECTION);
  const selection: SnapshotEntry[] = [];
  for (const entry of manifest) if (entry.path === wanted[selection.length]) selection.push(entry);
  if (selection.length < wanted.length) throw new Error(UNREVIEWED);
  return selection;
}

/** Re-reads the selected files as Git consumes them, checking each against the review. */
async function* readEntries(
  {root}: SnapshotScan,
  selection: readonly SnapshotEntry[],
  check: () => void,
): AsyncGenerator<GitProjectEntry> {
  const options = {fileBytes: LIMITS.fileBytes, totalBytes: LIMITS.totalBytes, withBytes: true};
  for (const batch of boundedBatches(selection)) {
    check();
    const candidates = batch.map(({path}) => ({path, exclusion: null}));
    const read = await translateErrors(reviewThread.call("inspectFiles", root, candidates, options));
    for (const [index, {path, mode, bytes, sha256}] of batch.entries()) {
      const file = read?.files[index];
      if (
        file === undefined ||
        "excluded" in file ||
        file.bytes === null ||
        file.entry.mode !== mode ||
        file.entry.bytes !== bytes ||
        file.entry.sha256 !== sha256
      )
        throw new Error(CHANGED);
      yield {path, mode, bytes: file.bytes};
    }
  }
}

/** Batches files so that only a few small ones, or one large one, are in memory at once. */
function* boundedBatches(entries: readonly SnapshotEntry[]): Generator<readonly SnapshotEntry[]> {
  let batch: SnapshotEntry[] = [];
  let bytes = 0;
  for (const entry of entries) {
    if (batch.length > 0 && (batch.length === BATCH_FILES || bytes + entry.bytes > BATCH_BYTES)) {
      yield batch;
      batch = [];
      bytes = 0;
    }
    batch.push(entry);
    bytes += entry.bytes;
  }
  yield batch;
}
