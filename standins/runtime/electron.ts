/*
 * Assembles the simulated desktop once, on import, and exports its parts under the names of
 * Electron's API. Process-wide values are rewritten first, because the parts created afterwards
 * depend on them. The parts share one Chromium, which exists only after the prepare step given to
 * the app has started it, so they reach it through a function instead of holding it. If the
 * settings name a control socket, the same parts are also offered to an outside controller once
 * the app is ready.
 */
import {join} from "node:path";
import type {DesktopRuntime} from "#shell/electron-types.ts";
import {createApp} from "./api/app.ts";
import {createClipboard} from "./api/clipboard.ts";
import {createDialogs} from "./api/dialogs.ts";
import {createIpc} from "./api/ipc.ts";
import {createMenus} from "./api/menu.ts";
import {createRoleHandler} from "./api/menu-roles.ts";
import {createPermissions} from "./api/permissions.ts";
import {createSchemes} from "./api/protocol.ts";
import {createSafeStorage} from "./api/safe-storage.ts";
import {createNetwork, createPower, createScreen, createSystemShell} from "./api/system.ts";
import {createWindows} from "./api/windows.ts";
import {type Browser, startBrowser} from "./chromium/devtools.ts";
import {createControls, serveControls} from "./controls.ts";
import {desktopExecutable} from "./executable.ts";
import {fakeApi} from "./fake-api.ts";
import {createAutoUpdater} from "./macos/auto-updater.ts";
import {resourcesIn, simulateBundle} from "./macos/bundle.ts";
import {readSettings} from "./settings.ts";

/** What `import "electron"` resolves to: real pages in Chromium inside a simulated desktop. */

const settings = readSettings();
// The argument must still be the path of Node itself, because the launcher script runs it.
// Replacing the path earlier would make the launcher start something else.
process.execPath = desktopExecutable(process.execPath);
// This sets the executable path again, to the one inside the bundle, so it has to come after the
// launcher's path and before the arguments are rewritten.
if (settings.macBundle) simulateBundle(settings.macBundle);
/**
 * Read before the splice below, which removes this entry for a packaged program.
 */
const [, program = "."] = process.argv;
// From node, app, --x a packaged program gets the executable and --x, while an unpackaged one gets
// the executable, app and --x.
process.argv.splice(0, settings.isPackaged ? 2 : 1, process.execPath);

/**
 * Only these of the program's own arguments are passed on to Chromium.
 */
const certificateSwitches = process.argv.filter(argument =>
  argument.startsWith("--ignore-certificate-errors-spki-list="),
);

let browser: Browser | undefined;
function runningBrowser(): Browser {
  if (!browser) throw new Error("Cannot create BrowserWindow before app is ready");
  return browser;
}

const ipc = createIpc();
const lifecycle = createApp({
  settings,
  program,
  // Uses schemes and windows, which are declared further down, so it must not run before this
  // module has created them.
  prepare: async sessionData => {
    // Waits while an earlier browser still holds this profile, and fails after about five seconds
    // of that.
    browser = await startBrowser(join(sessionData, "Chromium"), certificateSwitches);
    // The schemes registered so far are the ones that get intercepted; the browser is not told
    // about later ones.
    schemes.intercept(browser, windows.allowNavigation);
    windows.blockPopups(browser);
  },
  closeWindows: () => windows.closeAll(),
});
// Outside a bundle, resources are next to the code, as in the source tree.
Object.assign(process, {
  resourcesPath: settings.macBundle ? resourcesIn(settings.macBundle) : lifecycle.app.getAppPath(),
});
/**
 * The parts receive the function, not its result, so readiness is judged at the time of each call.
 */
const schemes = createSchemes(lifecycle.app.isReady);
const displays = createScreen(lifecycle.app.isReady);
const permissions = createPermissions();
const windows = createWindows({
  browser: runningBrowser,
  invoke: ipc.invoke,
  workArea: displays.workArea,
  isWayland: settings.isWayland ?? false,
  onCreate: ({contents}) => permissions.apply(runningBrowser(), contents),
  onClosePrevented: lifecycle.onClosePrevented,
  onAllClosed: lifecycle.onAllClosed,
});
const menus = createMenus(createRoleHandler(windows, () => lifecycle.app.quit()));
const dialogs = createDialogs();
const systemClipboard = createClipboard();
const system = createSystemShell();
const power = createPower();
const network = createNetwork();

if (settings.controlSocket) {
  const {controlSocket} = settings;
  const controls = createControls({
    lifecycle,
    invoke: ipc.invoke,
    windows,
    menus,
    dialogs,
    clipboard: systemClipboard,
    system,
    power,
    network,
    screen: displays,
  });
  lifecycle.app.whenReady().then(async () => {
    if (!browser) return;
    // The address settles once Chromium has printed it, so the controls are not served before a
    // second client can connect to the pages.
    const handshake = {pid: process.pid, browser: await browser.address};
    serveControls(controlSocket, controls, handshake, () => lifecycle.app.exit(1));
  });
}

export const {app} = lifecycle;
/**
 * An update closes the windows first and quits after the last one is gone, hence the second
 * argument.
 */
export const autoUpdater = createAutoUpdater(app, windows.closeAll);
export const {BrowserWindow} = windows;
export const {Menu} = menus;
export const {clipboard} = systemClipboard;
export const {dialog} = dialogs;
export const {ipcMain} = ipc;
export const {net} = network;
export const {powerMonitor, powerSaveBlocker} = power;
export const {protocol} = schemes;
export const safeStorage = createSafeStorage(settings.storePhrase, lifecycle.app.isReady);
export const {screen} = displays;
export const session = fakeApi<DesktopRuntime["session"]>("session", {
  defaultSession: permissions.defaultSession,
  // A named session has no members, so using one throws an error that contains the partition's
  // name.
  fromPartition: name => fakeApi(`session "${name}"`, {}),
});
export const {shell} = system;

/** Not implemented yet. Exported so that the first use throws an error naming the missing member. */
const unimplemented = (name: string) => fakeApi<object>(name, {});
export const crashReporter = unimplemented("crashReporter");
export const globalShortcut = unimplemented("globalShortcut");
export const nativeImage = unimplemented("nativeImage");
export const nativeTheme = unimplemented("nativeTheme");
export const systemPreferences = unimplemented("systemPreferences");
export const utilityProcess = unimplemented("utilityProcess");
export const webContents = unimplemented("webContents");
