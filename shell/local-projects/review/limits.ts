const MIB = 1024 * 1024;

/** Limits on what a review reads. `entries` applies to each Git listing and to the paths compared. */
export const LIMITS = Object.freeze({
  entries: 5000,
  outputBytes: 2 * MIB,
  indexBytes: 32 * MIB,
  fileBytes: 512 * 1024,
  totalBytes: 64 * MIB,
  timeoutMs: 1500,
});
