const MIB = 1024 * 1024;

/** What a review reads at most. `entries` bounds each of Git's listings and the paths that are compared. */
export const LIMITS = Object.freeze({
  entries: 5000,
  outputBytes: 2 * MIB,
  indexBytes: 32 * MIB,
  fileBytes: 512 * 1024,
  totalBytes: 64 * MIB,
  timeoutMs: 1500,
});
