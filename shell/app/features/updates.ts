import {join} from "node:path";
import type {AccountWindowProfile} from "#shell/account/account-window-profile.ts";
import type {TrustedSender} from "#shell/bridge/channels.ts";
import type {ShellConfiguration} from "#shell/configuration.ts";
import type {DesktopRuntime} from "#shell/electron-types.ts";
import type {UpdateActions} from "#shell/updates/update-actions.ts";
import type {UpdateStatus} from "#shell/updates/update-status.ts";
import type {Updaters} from "#shell/updates/updaters.ts";
import type {WindowWiring} from "#shell/windows/window-wiring.ts";
import type {DesktopServices} from "../desktop-services.ts";

export interface UpdatersOptions {
  readonly runtime: DesktopRuntime;
  readonly services: DesktopServices;
  readonly configuration: ShellConfiguration;
  readonly profile: AccountWindowProfile;
  readonly trusted: TrustedSender;
  readonly wiring: WindowWiring;
  readonly updaters: Updaters;
  readonly updates: UpdateActions;
}

/** Fills in `updaters` and picks the interface version to load. Runs once Electron is ready, before any window. */
export async function createUpdaters(
  {
    runtime: {app, ipcMain, net},
    services: {nativeUpdates, interfaceUpdates},
    configuration,
    profile,
    trusted,
    wiring,
    updaters,
    updates,
  }: UpdatersOptions,
  status: UpdateStatus,
): Promise<void> {
  if (nativeUpdates) {
    updaters.native = nativeUpdates.createDesktopUpdater({
      app,
      feedUrl: configuration.updateUrl,
      loadUpdater: nativeUpdates.createMacUpdater,
      onState: status.publishUpdateState,
      onReady: status.refreshUpdateMenu,
      onInstallFailed: () => updates.resumeAfterFailedInstall(),
    });
    nativeUpdates.registerUpdateIPC(ipcMain, trusted, updaters.native, updates.installNativeUpdate);
  }
  if (interfaceUpdates) {
    const updater = interfaceUpdates.createRendererUpdater({
      app,
      feedUrl: configuration.updateUrl,
      keys: configuration.rendererUpdateKeys,
      directory: join(profile.userDataDirectory, "renderer"),
      fetch: net.fetch,
      onState: status.publishRendererState,
      onReady: status.refreshUpdateMenu,
      onQuarantine: () => void updates.revertRendererAfterQuarantine(),
      evaluateInPage: wiring.evaluateInPage,
    });
    updaters.interface = updater;
    // Must finish before the first window loads, so that it gets the newest interface.
    await updater.initialize();
    updates.pinActiveRoot();
    interfaceUpdates.registerRendererUpdateIPC(ipcMain, trusted, updater, {
      confirmApply: updates.applyRendererUpdate,
      confirmUseBuiltIn: updates.useBuiltInRenderer,
      getActiveVersion: () => updates.pinnedRoot()?.version ?? null,
    });
  }
}
