const KIB = 1024;
const MIB = 1024 * KIB;
const MINUTE_MS = 60_000;
const HOUR_MS = 60 * MINUTE_MS;

/** Limits of interface updates. Sizes are in bytes and times in milliseconds. */
export const LIMITS = Object.freeze({
  envelope: 256 * KIB,
  /** Applies to both the payload's base64 text and the decoded manifest. */
  payload: 192 * KIB,
  signatures: 4,
  archive: 64 * MIB,
  file: 16 * MIB,
  total: 64 * MIB,
  files: 512,
  pathLength: 512,
  segments: 6,
  /** How far `publishedAt` may be ahead of the clock. */
  publishAhead: 24 * HOUR_MS,
  /** Leftovers younger than this may belong to another running process. */
  stagingAge: HOUR_MS,
  state: 64 * KIB,
  headersTimeout: 30_000,
  idleTimeout: 30_000,
  downloadTimeout: 10 * MINUTE_MS,
  probeTimeout: 5_000,
});
