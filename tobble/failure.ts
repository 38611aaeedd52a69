/** The desktop app maps these codes, and some of the messages, to its own errors. */
export const EXIT = {
  internal: 1,
  usage: 2,
  githubRefused: 6,
  githubUnavailable: 7,
  refused: 8,
  notConnected: 9,
  terminated: 143,
} as const;

/** Every expected failure, keyed by the `reason` that `refresh` reports. */
const EXIT_CODES = {
  usage: EXIT.usage,
  auth: EXIT.githubUnavailable,
  denied: EXIT.githubUnavailable,
  offline: EXIT.githubUnavailable,
  slow: EXIT.githubUnavailable,
  "rate-limited": EXIT.githubRefused,
  rejected: EXIT.githubRefused,
  "not-private": EXIT.refused,
  refused: EXIT.refused,
  busy: EXIT.refused,
  "no-origin": EXIT.refused,
  "not-github": EXIT.refused,
  "not-repository": EXIT.notConnected,
  "not-connected": EXIT.notConnected,
  stopped: EXIT.terminated,
  error: EXIT.internal,
} as const;

export type FailureReason = keyof typeof EXIT_CODES;

/** Messages never contain Git's output, which can include paths and credentials. */
export class Failure extends Error {
  readonly reason: FailureReason;
  readonly exitCode: number;

  constructor(reason: FailureReason, message: string, options?: ErrorOptions) {
    super(message, options);
    this.reason = reason;
    this.exitCode = EXIT_CODES[reason];
  }
}

export const asFailure = (error: unknown): Failure =>
  error instanceof Failure ? error : new Failure("error", "Something went wrong.", {cause: error});
