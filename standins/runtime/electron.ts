import {join} from "node:path";
import type {DesktopRuntime} from "#shell/electron-types.ts";
import {createApp} from "./app.ts";
import {createClipboard} from "./clipboard.ts";
import {createControls, serveControls} from "./controls.ts";
import {type Browser, startBrowser} from "./devtools.ts";
import {createDialogs} from "./dialogs.ts";
import {desktopExecutable} from "./executable.ts";
import {createSchemes} from "./interception.ts";
import {createIpc} from "./ipc.ts";
import {createMenus} from "./menu.ts";
import {createRolePlayer} from "./menu-roles.ts";
import {createPermissions} from "./permissions.ts";
import {playing} from "./playing.ts";
import {createSafeStorage} from "./safe-storage.ts";
import {readSettings} from "./settings.ts";
import {createNetwork, createPower, createScreen, createSystemShell} from "./system.ts";
import {createWindows} from "./windows.ts";

/** The module that a program gets for its desktop runtime: real pages in Chromium, and a desktop around them. */

const settings = readSettings();
process.execPath = desktopExecutable(process.execPath);
const [, program = "."] = process.argv;
process.argv.splice(0, settings.isPackaged ? 2 : 1, process.execPath);

const certificateSwitches = process.argv.filter(argument =>
  argument.startsWith("--ignore-certificate-errors-spki-list="),
);

let browser: Browser | undefined;
function runningBrowser(): Browser {
  if (!browser) throw new Error("Cannot create BrowserWindow before app is ready");
  return browser;
}

const ipc = createIpc();
const life = createApp({
  settings,
  program,
  prepare: async sessionData => {
    browser = await startBrowser(join(sessionData, "Chromium"), certificateSwitches);
    schemes.intercept(browser, windows.admit);
    windows.refusePopups(browser);
  },
  closeWindows: () => windows.closeAll(),
});
// What an installed program brings along lies beside its code, as in the source tree.
Object.assign(process, {resourcesPath: life.app.getAppPath()});
const schemes = createSchemes(life.app.isReady);
const desk = createScreen(life.app.isReady);
const permissions = createPermissions();
const windows = createWindows({
  browser: runningBrowser,
  invoke: ipc.invoke,
  workArea: desk.workArea,
  isWayland: settings.isWayland ?? false,
  onCreate: ({contents}) => permissions.apply(runningBrowser(), contents),
  onStay: life.onStay,
  onAllClosed: life.onAllClosed,
});
const menus = createMenus(createRolePlayer(windows, () => life.app.quit()));
const dialogs = createDialogs();
const copied = createClipboard();
const system = createSystemShell();
const power = createPower();
const network = createNetwork();

if (settings.controlSocket) {
  const {controlSocket} = settings;
  const controls = createControls({
    life,
    invoke: ipc.invoke,
    windows,
    menus,
    dialogs,
    clipboard: copied,
    system,
    power,
    network,
    screen: desk,
  });
  life.app.whenReady().then(async () => {
    if (!browser) return;
    const greeting = {pid: process.pid, browser: await browser.address};
    serveControls(controlSocket, controls, greeting, () => life.app.exit(1));
  });
}

export const {app} = life;
export const {BrowserWindow} = windows;
export const {Menu} = menus;
export const {clipboard} = copied;
export const {dialog} = dialogs;
export const {ipcMain} = ipc;
export const {net} = network;
export const {powerMonitor, powerSaveBlocker} = power;
export const {protocol} = schemes;
export const safeStorage = createSafeStorage(settings.storePhrase, life.app.isReady);
export const {screen} = desk;
export const session = playing<DesktopRuntime["session"]>("session", {
  defaultSession: permissions.defaultSession,
});
export const {shell} = system;

/** Parts that nothing has asked for yet. They are there so that their first use says so. */
const unplayed = (part: string) => playing<object>(part, {});
export const autoUpdater = unplayed("autoUpdater");
export const crashReporter = unplayed("crashReporter");
export const globalShortcut = unplayed("globalShortcut");
export const nativeImage = unplayed("nativeImage");
export const nativeTheme = unplayed("nativeTheme");
export const systemPreferences = unplayed("systemPreferences");
export const utilityProcess = unplayed("utilityProcess");
export const webContents = unplayed("webContents");
