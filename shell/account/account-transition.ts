/** Returns the account token, or null while signed out or during an account change. */
export type GetOwner = () => string | null;

export interface AccountTransitionOptions {
  readonly getOwner: () => string | null;
  /** Stops all desktop work of the account. A failure keeps the account as it is. */
  readonly cleanup: () => Promise<void>;
}

export type DesktopAccountTransition = ReturnType<typeof createDesktopAccountTransition>;

/**
 * Changes of the account, strictly one after another, each after the work of the old account has stopped. While
 * one is pending nobody owns the desktop, so that no work begins or goes on for an account that is leaving.
 */
export function createDesktopAccountTransition({getOwner, cleanup}: AccountTransitionOptions) {
  let pending = 0;
  let last: Promise<unknown> = Promise.resolve();

  return {
    getOwner: () => (pending > 0 ? null : getOwner()),
    hasPending: () => pending > 0,

    change<Result>(commit: () => Result | Promise<Result>): Promise<Result> {
      pending += 1;
      const change = last
        .then(cleanup)
        .then(commit)
        .finally(() => {
          pending -= 1;
        });
      // The next change follows this one whether or not it succeeded; its caller learns of a failure.
      last = change.catch(() => {});
      return change;
    },
  };
}
