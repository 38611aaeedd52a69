export const LIMITS = Object.freeze({
  /** Timeout for one renderer to finish preparing. */
  prepareMs: 35_000,
  /** Debounce before the layout is written. */
  persistMs: 500,
  /** Timeout for a closing window to release its project. */
  releaseMs: 5_000,
  /** Maximum time that windows are held for an account change. */
  accountHoldMs: 60_000,
  /** How long a renderer may hang before its unsaved-edits prompt is skipped. */
  unresponsiveMs: 10_000,
  /** A window that crashes again within this time of an automatic reload is not reloaded. */
  recoverMs: 10_000,
  /** Maximum size of the layout file, and maximum number of windows restored from it. */
  layoutBytes: 65_536,
  windows: 32,
});

export type WindowLimits = {readonly [Limit in keyof typeof LIMITS]: number};
