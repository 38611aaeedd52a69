/*
 * Builds a preview of a checkout's files and later reads back the ones a user selects, provided
 * nothing has changed in between. A preview captures a repository snapshot, walks the folder,
 * checks the snapshot again, then stores the result with a hash per file under a random id.
 * Reading a selection starts from that id: it needs a fresh, complete preview and compares each
 * file with its stored hash. The two steps share only an in-memory map, so previews are lost when
 * it is cleared or the process ends.
 */
import {randomUUID} from "node:crypto";
import {join} from "node:path";
import type {ProjectPreview, ProjectSelection, RepositorySnapshot} from "#shared/bridge/local-projects.ts";
import {sha256Hex} from "#shared/bytes/digests.ts";
import {errnoCode} from "#shared/files/errno.ts";
import {boundedRead} from "../files/bounded-read.ts";
import {ReviewError} from "../git/review-errors.ts";
import {validRelative} from "./folder-rules.ts";
import {type PreviewWalk, walkPreview} from "./preview-walk.ts";
import type {CheckoutRecord} from "./project-catalogue.ts";
import * as repositoryReview from "./review/repository-review.ts";

/** Limits on a manual selection: file count, bytes per file and total bytes. */
export const LIMITS = Object.freeze({files: 200, fileBytes: 512 * 1024, totalBytes: 4 * 1024 * 1024});

const SCAN_ENTRIES = 4000;
const SCAN_BYTES = 64 * 1024 * 1024;
const WALK_TIMEOUT_MS = 15_000;
const LISTING = {timeoutMs: 2_500, maxBuffer: 1024 * 1024};
const MAX_CACHED_PREVIEWS = 10;
const PREVIEW_LIFETIME_MS = 15 * 60_000;

const SPLIT_INDEX =
  "This checkout uses a split Git index. Read-only import is not supported for it yet, because Git file listing would update its metadata. Choose a checkout with a standard index; Lumora has not changed this one.";
const NO_LISTING = "Git could not list this checkout safely. Refresh the preview or choose a smaller folder.";
const WALK_FAILURES = {
  "too-large":
    "This folder is too large to preview completely. Choose a smaller folder before creating a hosted copy.",
  unreadable: "Some files changed or could not be read. Refresh the preview, or choose a smaller folder.",
} as const;

/** Detects changes to a folder and its Git state. */
export type RepositoryReview = Pick<
  typeof repositoryReview,
  "captureRepositorySnapshot" | "assertRepositorySnapshot" | "listRepositoryFiles"
>;

/**
 * The hashes stay beside the result instead of inside it, so the caller of `preview` never
 * receives them.
 */
interface SavedPreview {
  readonly result: ProjectPreview;
  /** The SHA-256 of each listed file, by path. */
  readonly fingerprints: ReadonlyMap<string, string>;
  readonly createdAt: number;
}

export interface ProjectPreviewsOptions {
  readonly getCheckout: (checkoutId: unknown) => Promise<CheckoutRecord>;
  readonly review?: RepositoryReview;
  /**
   * Zero or an absent value selects the default scan limit, because the code falls back with `||`.
   */
  readonly scanEntries?: number;
  readonly scanBytes?: number;
  readonly now: () => number;
}

export interface ProjectPreviews {
  /** Lists a checkout's copyable text files. Problems inside the folder are reported as the preview's notice. */
  preview(checkoutId: unknown): Promise<ProjectPreview>;
  /** Reads the selected files. Rejects if anything changed since the preview. */
  readSelection(previewId: unknown, paths: unknown): Promise<ProjectSelection>;
  clear(): void;
}

/** Carries the notice for an incomplete preview. */
class IncompletePreviewError extends Error {}

export function createProjectPreviews({
  getCheckout,
  review = repositoryReview,
  scanEntries,
  scanBytes,
  now,
}: ProjectPreviewsOptions): ProjectPreviews {
  const previews = new Map<string, SavedPreview>();
  // The comparison is strict, so a preview aged exactly 15 minutes has already expired.
  const isFresh = ({createdAt}: SavedPreview) => now() - createdAt < PREVIEW_LIFETIME_MS;

  const trackedFiles = async (root: string): Promise<ReadonlySet<string>> => {
    try {
      // Despite the function's name, the set also holds untracked files that Git does not ignore.
      // With `-z`, names end in NUL and are not quoted, so a name containing a newline stays
      // whole.
      const args = ["-z", "--cached", "--others", "--exclude-standard", "--", "."];
      const {stdout} = await review.listRepositoryFiles(root, args, LISTING);
      return new Set(stdout.toString("utf8").split("\0").filter(Boolean));
    } catch {
      throw new IncompletePreviewError(NO_LISTING);
    }
  };

  const keep = (preview: SavedPreview) => {
    // Expired previews go first, so they don't push out ones that can still be used.
    for (const [id, saved] of previews) if (!isFresh(saved)) previews.delete(id);
    // A Map iterates in insertion order, so the oldest previews are dropped until there is room
    // for one more. With 10 saved, one is deleted, the size becomes 9, and the new preview brings
    // it back to 10.
    for (const id of previews.keys()) if (previews.size >= MAX_CACHED_PREVIEWS) previews.delete(id);
    previews.set(preview.result.id, preview);
  };

  return {
    async preview(checkoutId) {
      const {checkout, name, git} = await getCheckout(checkoutId);
      const root = checkout.path;
      const deadline = now() + WALK_TIMEOUT_MS;
      let repository: RepositorySnapshot | null = null;
      // These starting values are what the result shows if a step fails before the walk returns:
      // no files, and a null repository if the capture itself failed.
      let walk: PreviewWalk = {files: [], excluded: [], failure: null};
      let notice: string | null = null;
      try {
        repository = await review.captureRepositorySnapshot(root);
        // This must come before `trackedFiles`, which runs the Git listing that a split index
        // rules out.
        if (repository.indexMode === "split") throw new IncompletePreviewError(SPLIT_INDEX);
        walk = await walkPreview(root, {
          tracked: repository.kind === "git" || git ? await trackedFiles(root) : undefined,
          maxFileBytes: LIMITS.fileBytes,
          maxEntries: scanEntries || SCAN_ENTRIES,
          maxBytes: scanBytes || SCAN_BYTES,
          isPastDeadline: () => now() > deadline,
        });
        // `walk` is already assigned here, so a walk that stopped early still contributes the
        // files it found, though the preview is marked incomplete.
        if (walk.failure !== null) throw new IncompletePreviewError(WALK_FAILURES[walk.failure]);
        // Checking the snapshot again after the walk ties the listed files to the repository state
        // captured before it.
        await review.assertRepositorySnapshot(root, repository);
      } catch (error) {
        // Only messages from these two classes reach the notice. Anything else is replaced by a
        // general message, since its text may hold internal details.
        const isKnown = error instanceof IncompletePreviewError || error instanceof ReviewError;
        notice = (isKnown ? error : new ReviewError("REVIEW_UNAVAILABLE")).message;
      }
      const files = walk.files.toSorted((a, b) => a.path.localeCompare(b.path));
      const result: ProjectPreview = {
        id: randomUUID(),
        checkoutId: checkout.id,
        name,
        path: root,
        branch: repository?.branch ?? null,
        repository,
        files: files.map(({path, bytes}) => ({path, bytes})),
        excluded: walk.excluded,
        complete: notice === null,
        notice,
        limits: {...LIMITS},
      };
      const fingerprints = new Map(files.map(({path, sha256}) => [path, sha256]));
      // Incomplete previews are saved too, so `readSelection` can tell them apart from expired
      // ones. The lifetime starts once the walk is over, not when it began.
      keep({result, fingerprints, createdAt: now()});
      return result;
    },

    async readSelection(previewId, paths) {
      const preview = typeof previewId === "string" ? previews.get(previewId) : undefined;
      if (!preview || !isFresh(preview)) throw new Error("This preview expired. Preview the project again.");
      const {checkoutId, name, repository, complete} = preview.result;
      if (!complete) throw new Error("Preview the complete folder before creating a hosted copy.");
      // The Set exposes duplicates by its smaller size: `["a", "a"]` gives 1 against a length of
      // 2. The elements are still unknown values here; `readTexts` validates each one.
      if (
        !Array.isArray(paths) ||
        paths.length < 1 ||
        paths.length > LIMITS.files ||
        new Set(paths).size < paths.length
      )
        throw new Error(`Select between 1 and ${LIMITS.files} different text files.`);
      const {checkout} = await getCheckout(checkoutId);
      // A failed capture also sets a notice, so a complete preview has a repository. This check
      // mainly narrows the type for the calls below.
      if (!repository) throw new Error("Refresh the repository review before creating a hosted copy.");
      // The same check runs before and after the reads. The first avoids reading from a checkout
      // that has already changed, the second catches changes made while the files were being read.
      await review.assertRepositorySnapshot(checkout.path, repository);
      const texts = await readTexts(checkout.path, paths, preview.fingerprints);
      await review.assertRepositorySnapshot(checkout.path, repository);
      return {name, files: Object.fromEntries(texts)};
    },

    clear: () => previews.clear(),
  };
}

async function readTexts(
  root: string,
  paths: readonly unknown[],
  fingerprints: ReadonlyMap<string, string>,
): Promise<ReadonlyMap<string, string>> {
  const texts = new Map<string, string>();
  let totalBytes = 0;
  for (const path of paths) {
    // A path must be well formed and also a key from the preview, so files that the preview
    // excluded cannot be requested by name.
    const fingerprint = validRelative(path) ? fingerprints.get(path) : undefined;
    if (!validRelative(path) || fingerprint === undefined)
      throw new Error("A selected file was not in the preview.");
    const changed = `File changed since the preview: ${path}. Refresh before creating a hosted copy.`;
    const bytes = await boundedRead(join(root, path), LIMITS.fileBytes, root).catch((error: unknown) => {
      // File system errors would leak the absolute path.
      throw errnoCode(error) === undefined ? error : new Error(changed);
    });
    // The hash catches edits that leave the file's size unchanged.
    if (sha256Hex(bytes) !== fingerprint) throw new Error(changed);
    // The total is checked after each file, so reading stops at the first one over the limit.
    // Eight files of 512 KiB make exactly 4 MiB and pass; one more byte fails.
    totalBytes += bytes.length;
    if (totalBytes > LIMITS.totalBytes)
      throw new Error("Selected files exceed the 4 MiB text limit. Select fewer files.");
    texts.set(path, bytes.toString("utf8"));
  }
  return texts;
}
