import type {AccountWindows} from "../account/account-windows.ts";
import type {Updaters} from "../updates/updaters.ts";
import type {WindowPage} from "../windows/platform-window.ts";
import type {StoppableWork} from "../windows/stoppable-work.ts";

/** How each feature is stopped. Those that only run in the primary process are undefined elsewhere. */
export interface StoppableFeatures {
  readonly projectUpload: {shutdown(): void} | null;
  readonly archive: {invalidate(page?: WindowPage): void};
  readonly tobble: {readonly sync: {stop(): void}; readonly connect?: StoppableWork};
  readonly github?: {
    readonly desktop: Omit<StoppableWork, "invalidateSender">;
    readonly handlers: StoppableWork;
  };
  readonly memory?: {invalidate(): unknown; close(): unknown};
  readonly dictation: {cancelAll(): unknown; cancelSender(page: WindowPage): unknown};
  readonly localFiles: {invalidate(): void; releaseLocalFiles(page: WindowPage): void};
}

export interface DesktopWorkOptions {
  readonly features: StoppableFeatures;
  readonly accountWindows: Pick<AccountWindows, "closeChildren" | "dispose">;
  readonly updaters: Updaters;
}

export type DesktopWork = ReturnType<typeof createDesktopWork>;

/** Starts the callbacks in order, waits for all of them, then throws the first failure. */
async function settleAll(stops: readonly (() => unknown)[]): Promise<void> {
  const outcomes = await Promise.allSettled(stops.map(async stop => stop()));
  const failure = outcomes.find(outcome => outcome.status === "rejected");
  if (failure) throw failure.reason;
}

/** Stops work that must not outlive its window, its account or the application. */
export function createDesktopWork({features, accountWindows, updaters}: DesktopWorkOptions) {
  const {projectUpload, archive, localFiles, dictation, tobble, github, memory} = features;
  const cancelRunningWork = [
    () => dictation.cancelAll(),
    () => tobble.connect?.invalidate(),
    () => github?.handlers.invalidate(),
    () => github?.desktop.invalidate(),
  ];

  return {
    /** Called before an account change or an interface update. */
    async stopDesktopWork(): Promise<void> {
      await settleAll([
        () => localFiles.invalidate(),
        () => archive.invalidate(),
        ...cancelRunningWork,
        () => memory?.invalidate(),
      ]).catch(() => {
        throw new Error("Desktop operation cleanup could not be confirmed.");
      });
    },

    /** Called before quitting. The updaters stop last, so that they keep running if the quit fails here. */
    async stopAccountWork({install = false} = {}): Promise<void> {
      await settleAll([() => accountWindows.closeChildren(), ...cancelRunningWork, () => memory?.close()]);
      if (install) return;
      updaters.native?.stop();
      updaters.interface?.stop();
    },

    /** Called on `will-quit`. Only the synchronous part of each step is sure to run. */
    shutdown(): void {
      void settleAll([
        () => projectUpload?.shutdown(),
        () => tobble.connect?.shutdown(),
        () => github?.handlers.shutdown(),
        () => github?.desktop.shutdown(),
        () => tobble.sync.stop(),
        () => accountWindows.dispose(),
      ]).catch(() => {
        // The process is exiting.
      });
    },

    /** Called when a window closes, crashes or navigates. Does not wait for the cleanup. */
    stopWindowWork(page: WindowPage): void {
      void settleAll([
        () => localFiles.releaseLocalFiles(page),
        () => archive.invalidate(page),
        () => dictation.cancelSender(page),
        () => tobble.connect?.invalidateSender(page),
        () => github?.handlers.invalidateSender(page),
      ]).catch(() => {
        // The next account-wide stop retries.
      });
    },
  };
}
