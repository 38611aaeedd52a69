import type {AccountWindows} from "../account/account-windows.ts";
import type {Updaters} from "../updates/updaters.ts";
import type {WindowPage} from "../windows/platform-window.ts";
import type {StoppableWork} from "../windows/stoppable-work.ts";

/** How each feature is stopped. Those that only run in the primary process are undefined elsewhere. */
export interface StoppableFeatures {
  readonly discovery: {readonly fullImport: {shutdown(): void} | null};
  readonly archive: {invalidate(page?: WindowPage): void};
  readonly tobble?: {readonly sync: {stop(): void}; readonly connect?: StoppableWork};
  readonly github?: {
    readonly desktop: Omit<StoppableWork, "invalidateSender">;
    readonly handlers: StoppableWork;
  };
  readonly memory?: {invalidate(): unknown; close(): unknown};
  readonly dictation?: {cancelAll(): unknown; cancelSender(page: WindowPage): unknown};
  readonly localFiles?: {invalidate(): void; releaseLocalFiles(page: WindowPage): void};
}

export interface DesktopWorkOptions {
  readonly features: StoppableFeatures;
  readonly accountWindows: Pick<AccountWindows, "closeChildren" | "dispose">;
  readonly updaters: Updaters;
}

export type DesktopWork = ReturnType<typeof createDesktopWork>;

/** Runs every stop, in this order and side by side, and tells of the first failure once all have ended. */
async function settleAll(stops: readonly (() => unknown)[]): Promise<void> {
  const outcomes = await Promise.allSettled(stops.map(async stop => stop()));
  const failure = outcomes.find(outcome => outcome.status === "rejected");
  if (failure) throw failure.reason;
}

/** Ends the work that a window, an account or the whole program started and that must not outlive it. */
export function createDesktopWork({features, accountWindows, updaters}: DesktopWorkOptions) {
  const {discovery, archive, localFiles, dictation, tobble, github, memory} = features;

  return {
    /** The account is about to change, or the windows to load another interface. */
    async stopDesktopWork(): Promise<void> {
      await settleAll([
        () => localFiles?.invalidate(),
        () => archive.invalidate(),
        () => dictation?.cancelAll(),
        () => tobble?.connect?.invalidate(),
        () => github?.handlers.invalidate(),
        () => github?.desktop.invalidate(),
        () => memory?.invalidate(),
      ]).catch(() => {
        throw new Error("Desktop operation cleanup could not be confirmed.");
      });
    },

    /** The program is about to end. The updaters go last: a quit that fails here must not end their checks. */
    async stopAccountWork({install = false} = {}): Promise<void> {
      await settleAll([
        () => accountWindows.closeChildren(),
        () => dictation?.cancelAll(),
        () => tobble?.connect?.invalidate(),
        () => github?.handlers.invalidate(),
        () => github?.desktop.invalidate(),
        () => memory?.close(),
      ]);
      if (install) return;
      updaters.native?.stop();
      updaters.interface?.stop();
    },

    /** The program ends now. Each of these does its last work at once, and nobody waits for the rest. */
    shutdown(): void {
      void settleAll([
        () => discovery.fullImport?.shutdown(),
        () => tobble?.connect?.shutdown(),
        () => github?.handlers.shutdown(),
        () => github?.desktop.shutdown(),
        () => tobble?.sync.stop(),
        () => accountWindows.dispose(),
      ]).catch(() => {
        // There is no one left to tell.
      });
    },

    /** One window closed, crashed or loads a new document; it never waits for what it leaves behind. */
    stopWindowWork(page: WindowPage): void {
      void settleAll([
        () => localFiles?.releaseLocalFiles(page),
        () => archive.invalidate(page),
        () => dictation?.cancelSender(page),
        () => tobble?.connect?.invalidateSender(page),
        () => github?.handlers.invalidateSender(page),
      ]).catch(() => {
        // The account-wide stop looks again.
      });
    },
  };
}
