import {join} from "node:path";
import type {AccountWindows} from "../account/account-windows.ts";
import type {LinkDelivery} from "../account/link-delivery.ts";
import {isLoopbackHost, PRODUCT_NAME} from "../configuration.ts";
import type {BrowserWindow} from "../electron-types.ts";
import {createUpdateDialog} from "../updates/update-dialog.ts";
import {createUpdateStatus, type UpdateStatus} from "../updates/update-status.ts";
import type {AppWindows} from "../windows/app-windows.ts";
import {serveInterface} from "../windows/interface/interface-scheme.ts";
import {createApplicationMenu} from "./application-menu.ts";
import {demoPlayersMenu} from "./demo-players-menu.ts";
import type {DesktopFeatures} from "./features/start-features.ts";
import {createUpdaters, type UpdatersOptions} from "./features/updates.ts";
import type {Quit} from "./quit.ts";

/** The renderer needs these to reach a loopback service in development. All other permissions are denied. */
const LOOPBACK_PERMISSIONS = ["local-network-access", "loopback-network"];

/** The objects created by `startShell`. */
export interface ShellParts extends UpdatersOptions {
  readonly directory: string;
  readonly windows: AppWindows;
  readonly leadWindow: () => BrowserWindow | null;
  readonly links: LinkDelivery;
  readonly accountWindows: AccountWindows;
  readonly features: DesktopFeatures;
  readonly quit: Pick<Quit, "restart" | "sessionEnds">;
}

/**
 * Runs once Electron is ready: serves the interface, sets the menu, opens the windows and starts background
 * work.
 */
export async function openShell(shell: ShellParts): Promise<void> {
  const {runtime, configuration, profile, windows, wiring, links, accountWindows, features, updaters, quit} =
    shell;
  const {app, session, powerMonitor} = runtime;
  app.setAboutPanelOptions({applicationName: PRODUCT_NAME});
  links.syncInviteVault();
  const allowed = (permission: string) =>
    LOOPBACK_PERMISSIONS.includes(permission) && isLoopbackHost(new URL(configuration.serverUrl).hostname);
  session.defaultSession.setPermissionRequestHandler((_page, permission, callback) =>
    callback(allowed(permission)),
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
    await features.tobble.placeLauncher("repair");
  }

  const status = createMenu(shell);
  await createUpdaters(shell, status);
  status.refreshUpdateMenu();

  const catchUp = () => void features.tobble.catchUpTobble();
  app.on("activate", () => {
    if (quit.restart() || windows.lead() || windows.isQuitting()) return;
    wiring.createWindow().catch(() => {
      // The next activation retries.
    });
  });
  powerMonitor.on("shutdown", quit.sessionEnds);
  await wiring.createWindow();

  void updaters.native?.start();
  void updaters.interface?.start();
  if (!profile.isChild) {
    features.tobble.sync.start();
    catchUp();
    powerMonitor.on("resume", catchUp);
    app.on("activate", catchUp);
  }
  accountWindows.markReady();
  await links.deliverQueued();
}

/** Builds the application menu. Returns the status object that keeps its update items current. */
function createMenu({
  runtime,
  configuration,
  windows,
  leadWindow,
  accountWindows,
  updaters,
  updates,
}: ShellParts): UpdateStatus {
  const {dialog, BrowserWindow, Menu} = runtime;
  const updateDialog = createUpdateDialog({
    updaters,
    actions: updates,
    async showMessageBox(message) {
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
      reload(used) {
        const id = (used ?? BrowserWindow.getFocusedWindow())?.id;
        const record = windows.all().find(({window}) => window.id === id);
        if (record) windows.requestReload(record);
      },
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
  return status;
}
