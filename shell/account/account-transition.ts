import {createSerialQueue} from "#shared/serial-queue.ts";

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
  const enqueue = createSerialQueue();

  return {
    getOwner: () => (pending > 0 ? null : getOwner()),
    hasPending: () => pending > 0,

    change<Result>(commit: () => Result | Promise<Result>): Promise<Result> {
      pending += 1;
      return enqueue(async () => {
        try {
          await cleanup();
          return await commit();
        } finally {
          pending -= 1;
        }
      });
    },
  };
}
