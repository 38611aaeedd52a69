/** How long and how much, for everything the windows do. */
export const LIMITS = Object.freeze({
  /** The longest wait for one page to wind down. */
  prepareMs: 35_000,
  /** Quiet time before the layout is written. */
  persistMs: 500,
  /** The longest wait for a closing window to let go of its project. */
  releaseMs: 5_000,
  /** The longest time that windows are held for an account change. */
  accountHoldMs: 60_000,
  /** How long a page may hang before its unsaved-edits question counts as answered. */
  unresponsiveMs: 10_000,
  /** A window that crashes again this soon after its own reload stays as it is. */
  recoverMs: 10_000,
  /** The largest layout file that is read, and the most windows restored from it. */
  layoutBytes: 65_536,
  windows: 32,
});

export type WindowLimits = {readonly [Limit in keyof typeof LIMITS]: number};

/** Runs an action later, unless the answered function is called before. */
export type After = (ms: number, action: () => void) => () => void;

/** No waiting action keeps the shell alive. */
export const after: After = (ms, action) => {
  const timer = setTimeout(action, ms).unref();
  return () => clearTimeout(timer);
};
