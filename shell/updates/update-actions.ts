import type {AccountWindows} from "../account/account-windows.ts";
import type {AppWindows} from "../windows/app-windows.ts";
import type {ActiveInterfaceRoot} from "../windows/interface/interface-files.ts";
import type {QuarantineNotice} from "./interface/renderer-updater.ts";
import type {Updaters} from "./updaters.ts";

export interface UpdateActionsOptions {
  readonly updaters: Updaters;
  readonly windows: Pick<AppWindows, "prepareReload" | "reloadAll" | "commitQuit">;
  readonly accountWindows: Pick<AccountWindows, "closeChildren">;
  readonly isAccountWindowChild: boolean;
  readonly work: {
    stopDesktopWork(): Promise<void>;
    stopAccountWork(options: {readonly install: boolean}): Promise<void>;
  };
  readonly quit: {commit(): void; abort(options: {readonly reload: boolean}): void};
}

export type UpdateActions = ReturnType<typeof createUpdateActions>;

/** Installs native updates and switches the interface version, preparing every window first. */
export function createUpdateActions({
  updaters,
  windows,
  accountWindows,
  isAccountWindowChild,
  work,
  quit,
}: UpdateActionsOptions) {
  // All windows load from one root, so it may change only immediately before they all reload.
  let pinnedRoot: ActiveInterfaceRoot | null = null;

  const resumeAfterFailedInstall = (reload = true) => quit.abort({reload});

  function pinActiveRoot(): void {
    pinnedRoot = updaters.interface?.activeRoot() ?? null;
  }

  function changeInterface(change: "apply" | "useBuiltIn"): Promise<boolean> {
    return windows.prepareReload(async () => {
      await work.stopDesktopWork();
      if (!updaters.interface) return false;
      try {
        return await updaters.interface[change]();
      } finally {
        // A change that could not be saved still takes effect, and the windows must load what gets health-checked.
        pinActiveRoot();
      }
    });
  }

  return {
    pinnedRoot: () => pinnedRoot,
    pinActiveRoot,
    resumeAfterFailedInstall,

    async installNativeUpdate(): Promise<boolean> {
      const updater = updaters.native;
      if (updater?.getState().status !== "ready") return false;
      if (isAccountWindowChild) throw new Error("Install the desktop update from your main Lumora window.");
      const install = async () => {
        await accountWindows.closeChildren();
        await work.stopDesktopWork();
        windows.commitQuit();
        quit.commit();
        await work.stopAccountWork({install: true});
        return updater.install();
      };
      return windows.prepareReload(
        async () => {
          const started = await install().catch(error => {
            resumeAfterFailedInstall(false);
            throw error;
          });
          if (started) updaters.interface?.stop();
          else resumeAfterFailedInstall(false);
          return started;
        },
        {reload: "on-failure"},
      );
    },

    async applyRendererUpdate(): Promise<boolean> {
      if (!updaters.interface || updaters.native?.getState().status === "ready") return false;
      return changeInterface("apply");
    },

    async useBuiltInRenderer(): Promise<boolean> {
      if (!pinnedRoot) return false;
      return changeInterface("useBuiltIn");
    },

    /** The running interface failed and was removed, so the windows reload without prompting. */
    async revertRendererAfterQuarantine({reason}: Pick<QuarantineNotice, "reason">): Promise<void> {
      pinActiveRoot();
      await work.stopDesktopWork().catch(() => {
        // The reload stops each window's work anyway.
      });
      // After a crash, the windows may already be loading the removed version again, and hang.
      const terminate = reason === "unresponsive" || reason.startsWith("render-process-gone");
      windows.reloadAll({allowUnload: true, force: true, terminate});
    },
  };
}
