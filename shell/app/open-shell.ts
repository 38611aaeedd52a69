import {join} from "node:path";
import type {AccountWindowProfile} from "../account/account-window-profile.ts";
import type {AccountWindows} from "../account/account-windows.ts";
import type {TrustedSender} from "../bridge/channels.ts";
import type {BrowserWindow, DesktopRuntime} from "../electron-types.ts";
import type {LinkDelivery} from "../links/link-delivery.ts";
import type {UpdateActions} from "../updates/update-actions.ts";
import {createUpdateDialog} from "../updates/update-dialog.ts";
import {createUpdateStatus} from "../updates/update-status.ts";
import type {AppWindows} from "../windows/app-windows.ts";
import {serveInterface} from "../windows/interface/interface-scheme.ts";
import type {WindowWiring} from "../windows/window-wiring.ts";
import {createApplicationMenu} from "./application-menu.ts";
import {isLoopbackHost, PRODUCT_NAME, type ShellConfiguration} from "./configuration.ts";
import {demoPlayersMenu} from "./demo-players-menu.ts";
import type {DesktopAreas} from "./desktop-areas.ts";
import type {DesktopServices} from "./desktop-services.ts";
import type {Updaters} from "./desktop-work.ts";

/** Without these a page cannot reach a service on this very computer, as in development. It gets no others. */
const LOOPBACK_PERMISSIONS = ["local-network-access", "loopback-network"];

/** What `startShell` put together. */
export interface ShellParts {
  readonly runtime: DesktopRuntime;
  readonly directory: string;
  readonly services: Pick<DesktopServices, "nativeUpdates" | "interfaceUpdates">;
  readonly configuration: ShellConfiguration;
  readonly profile: AccountWindowProfile;
  readonly trusted: TrustedSender;
  readonly windows: AppWindows;
  readonly wiring: WindowWiring;
  readonly leadWindow: () => BrowserWindow | null;
  readonly links: LinkDelivery;
  readonly accountWindows: AccountWindows;
  readonly areas: DesktopAreas;
  readonly updaters: Updaters;
  readonly updates: UpdateActions;
}

/** Opens the application once the runtime is ready: its interface, its menu, its windows, its background work. */
export async function openShell(shell: ShellParts): Promise<void> {
  const {runtime, configuration, profile, windows, wiring, links, accountWindows, areas, updaters} = shell;
  const {app, session, powerMonitor} = runtime;
  app.setAboutPanelOptions({applicationName: PRODUCT_NAME});
  links.settleInvite();
  const allowed = (permission: string) =>
    LOOPBACK_PERMISSIONS.includes(permission) && isLoopbackHost(new URL(configuration.serverUrl).hostname);
  session.defaultSession.setPermissionRequestHandler((_page, permission, answer) =>
    answer(allowed(permission)),
  );
  session.defaultSession.setPermissionCheckHandler((_page, permission) => allowed(permission));
  serveInterface(runtime.protocol, {
    ...configuration,
    bundledRoot: join(shell.directory, "..", "interface"),
    pinnedRoot: shell.updates.pinnedRoot,
    net: runtime.net,
  });
  if (app.isPackaged && !profile.isChild) {
    app.setAsDefaultProtocolClient("orbelle");
    await areas.tobble?.placeLauncher("repair");
  }

  await startUpdating(shell);

  const catchUp = () => void areas.tobble?.catchUpTobble();
  app.on("activate", () => {
    if (windows.all().length > 0 || windows.isQuitting()) return;
    wiring.createWindow().catch(() => {
      // The next activation tries again.
    });
  });
  await wiring.createWindow();

  void updaters.native?.start();
  void updaters.interface?.start();
  if (!profile.isChild) {
    areas.tobbleSync?.start();
    catchUp();
    powerMonitor.on("resume", catchUp);
    app.on("activate", catchUp);
  }
  accountWindows.markReady();
  await links.deliverQueued();
}

/** Makes the updaters that are there, takes the interface that the windows will load, and sets the menu. */
async function startUpdating({
  runtime,
  services: {nativeUpdates, interfaceUpdates},
  configuration,
  profile,
  trusted,
  windows,
  wiring,
  leadWindow,
  accountWindows,
  updaters,
  updates,
}: ShellParts): Promise<void> {
  const {app, dialog, ipcMain, net, BrowserWindow, Menu} = runtime;
  const updateDialog = createUpdateDialog({
    updaters,
    actions: updates,
    async ask(message) {
      const parent = leadWindow();
      const {response} = await (parent
        ? dialog.showMessageBox(parent, message)
        : dialog.showMessageBox(message));
      return response;
    },
  });
  const menu = createApplicationMenu({
    showTemplate: template => Menu.setApplicationMenu(Menu.buildFromTemplate(template)),
    isDevelopment: configuration.developmentUrl !== null,
    accountWindowItems: accountWindows.menuItems,
    demoPlayers: demoPlayersMenu(used =>
      used ? BrowserWindow.fromId(used.id) : BrowserWindow.getFocusedWindow(),
    ),
    actions: {
      async checkForUpdates() {
        if (!updaters.native) return;
        await Promise.allSettled([updaters.native.check(), updaters.interface?.check()]);
        status.refreshUpdateMenu();
      },
      showUpdateStatus: updateDialog.showUpdateStatus,
      installNativeUpdate: updates.installNativeUpdate,
      applyRendererUpdate: updates.applyRendererUpdate,
    },
  });
  const status = createUpdateStatus({windows, broadcast: windows.broadcast, showMenu: menu.show});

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
    // No window has loaded yet, so that the very first page comes from the newest interface.
    await updater.initialize();
    updates.pinActiveRoot();
    interfaceUpdates.registerRendererUpdateIPC(ipcMain, trusted, updater, {
      confirmApply: updates.applyRendererUpdate,
      confirmUseBuiltIn: updates.useBuiltInRenderer,
      getActiveVersion: () => updates.pinnedRoot()?.version ?? null,
    });
  }
  status.refreshUpdateMenu();
}
