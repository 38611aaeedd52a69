import {join} from "node:path";
import type {Session} from "electron";
import {createApp} from "./app.ts";
import {createClipboard} from "./clipboard.ts";
import {createControls, serveControls} from "./controls.ts";
import {type Browser, startBrowser} from "./devtools.ts";
import {createDialogs} from "./dialogs.ts";
import {desktopExecutable} from "./executable.ts";
import {createSchemes} from "./interception.ts";
import {createIpc} from "./ipc.ts";
import {createMenus} from "./menu.ts";
import {playing} from "./playing.ts";
import {createSafeStorage} from "./safe-storage.ts";
import {readSettings} from "./settings.ts";
import {createNetwork, createPower, createScreen, createSystemShell} from "./system.ts";
import {createWindows} from "./windows.ts";

/** The module that a program gets for its desktop runtime: real pages in Chromium, and a desktop around them. */

const settings = readSettings();
process.execPath = desktopExecutable(process.execPath);
process.argv[0] = process.execPath;

let running: Browser | undefined;

const ipc = createIpc();
const life = createApp({
  settings,
  onReady: sessionData => {
    const digest = settings.certificateDigest;
    const browser = startBrowser(
      join(sessionData, "Chromium"),
      digest ? [`--ignore-certificate-errors-spki-list=${digest}`] : [],
    );
    running = browser;
    schemes.intercept(browser, windows.admit);
    browser.on("Target.targetCreated", ({targetInfo}) => {
      if (targetInfo.openerId) windows.refusePopup(targetInfo.targetId);
    });
    browser.tell("Target.setDiscoverTargets", {discover: true, filter: [{type: "page"}]});
  },
  closeWindows: () => windows.closeAll(),
});
const schemes = createSchemes(life.app.isReady);
const desk = createScreen(life.app.isReady);
const windows = createWindows({
  browser: () => {
    if (!running) throw new Error("Cannot create BrowserWindow before app is ready");
    return running;
  },
  invoke: ipc.invoke,
  workArea: desk.workArea,
  onStay: life.onStay,
  onAllClosed: life.onAllClosed,
});
const menus = createMenus({playRole: () => {}});
const dialogs = createDialogs();
const copied = createClipboard();
const system = createSystemShell();
const power = createPower();
const network = createNetwork();

if (settings.controlSocket) {
  const {controlSocket} = settings;
  const controls = createControls({
    quit: () => life.app.quit(),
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
    const address = await running?.address;
    if (address)
      serveControls(controlSocket, controls, {pid: process.pid, browser: address}, () => life.app.exit(1));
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
export const session = {
  defaultSession: playing<Session>("session", {
    setPermissionRequestHandler: () => {},
    setPermissionCheckHandler: () => {},
  }),
};
export const {shell} = system;
