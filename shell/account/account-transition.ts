/** Returns the account token, or null while signed out or during an account change. */
export type GetOwner = () => string | null;

export interface AccountTransitionOptions {
  readonly getOwner: () => string | null;
  /** Stops the account's desktop work. If it rejects, the account is left unchanged. */
  readonly cleanup: () => Promise<void>;
}

/** @public */
export type DesktopAccountTransition = ReturnType<typeof createDesktopAccountTransition>;

/**
 * Serialises account changes, running each after the old account's work has stopped. `getOwner` returns null
 * while a change is pending, so no work starts or continues for the outgoing account.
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
      // A failure is reported to the caller and must not block the next change.
      last = change.catch(() => {});
      return change;
    },
  };
}
