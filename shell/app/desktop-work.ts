import type {AccountWindows} from "../account/account-windows.ts";
import type {WindowPage} from "../windows/platform-window.ts";
import type {DesktopAreas} from "./desktop-areas.ts";
import type {InterfaceUpdater, NativeUpdater} from "./desktop-services.ts";
import type {LocalFileScopes} from "./local-file-scopes.ts";

/** The updaters, once the runtime is ready. */
export interface Updaters {
  native: NativeUpdater | null;
  interface: InterfaceUpdater | null;
}

export interface DesktopWorkOptions {
  readonly areas: DesktopAreas;
  readonly accountWindows: Pick<AccountWindows, "closeChildren" | "dispose">;
  readonly updaters: Updaters;
  readonly releaseLocalFiles: LocalFileScopes["releaseLocalFiles"];
}

export type DesktopWork = ReturnType<typeof createDesktopWork>;

/** Runs every stop, in this order and side by side, and tells of the first failure once all have ended. */
async function settleAll(stops: readonly (() => unknown)[]): Promise<void> {
  const outcomes = await Promise.allSettled(stops.map(async stop => stop()));
  const failure = outcomes.find(outcome => outcome.status === "rejected");
  if (failure) throw failure.reason;
}

/** Ends the work that a window, an account or the whole program started and that must not outlive it. */
export function createDesktopWork({areas, accountWindows, updaters, releaseLocalFiles}: DesktopWorkOptions) {
  const {discovery, archive, localFiles, dictation, connect, github, memory, tobbleSync} = areas;

  return {
    /** The account is about to change, or the windows to load another interface. */
    async stopDesktopWork(): Promise<void> {
      await settleAll([
        () => localFiles?.invalidate(),
        () => archive?.invalidate(),
        () => dictation?.cancelAll(),
        () => connect?.invalidate(),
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
        () => connect?.invalidate(),
        () => github?.handlers.invalidate(),
        () => github?.desktop.invalidate(),
        () => memory?.close(),
      ]);
      if (install) return;
      updaters.native?.stop();
      updaters.interface?.stop();
    },

    /** The program ends now. Each of these does its last work at once, and nobody waits for the rest. */
    endForGood(): void {
      void settleAll([
        () => discovery?.fullImport?.shutdown(),
        () => connect?.shutdown(),
        () => github?.handlers.shutdown(),
        () => github?.desktop.shutdown(),
        () => tobbleSync?.stop(),
        () => accountWindows.dispose(),
      ]).catch(() => {
        // There is no one left to tell.
      });
    },

    /** One window closed, crashed or loads a new document; it never waits for what it leaves behind. */
    stopWindowWork(page: WindowPage): void {
      void settleAll([
        () => releaseLocalFiles(page),
        () => archive?.invalidate(page),
        () => dictation?.cancelSender(page),
        () => connect?.invalidateSender(page),
        () => github?.handlers.invalidateSender(page),
      ]).catch(() => {
        // The account-wide stop looks again.
      });
    },
  };
}
