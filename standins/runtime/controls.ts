import {createConnection} from "node:net";
import {createInterface} from "node:readline";
import type {Rectangle} from "electron";
import type {createApp} from "./api/app.ts";
import type {createClipboard} from "./api/clipboard.ts";
import type {createDialogs} from "./api/dialogs.ts";
import type {Invoke} from "./api/ipc.ts";
import type {createMenus} from "./api/menu.ts";
import type {createNetwork, createPower, createScreen, createSystemShell} from "./api/system.ts";
import type {GoneReason} from "./api/web-contents.ts";
import type {DesktopWindow, Windows} from "./api/windows.ts";

export interface ControlsOptions {
  readonly lifecycle: ReturnType<typeof createApp>;
  readonly invoke: Invoke;
  readonly windows: Windows;
  readonly menus: ReturnType<typeof createMenus>;
  readonly dialogs: ReturnType<typeof createDialogs>;
  readonly clipboard: ReturnType<typeof createClipboard>;
  readonly system: ReturnType<typeof createSystemShell>;
  readonly power: ReturnType<typeof createPower>;
  readonly network: ReturnType<typeof createNetwork>;
  readonly screen: ReturnType<typeof createScreen>;
}

/** The user and OS actions that a test can perform on the running app. */
export function createControls({
  lifecycle,
  invoke,
  windows,
  menus,
  dialogs,
  clipboard,
  system,
  power,
  network,
  screen,
}: ControlsOptions) {
  function windowById(id: number): DesktopWindow {
    const found = windows.all().find(entry => entry.id === id);
    if (!found) throw new Error(`There is no window ${id}.`);
    return found;
  }

  async function describe({id, window, page, progress}: DesktopWindow) {
    return {
      id,
      page: await page.id(),
      address: page.contents.getURL(),
      title: window.getTitle(),
      bounds: window.getNormalBounds(),
      isVisible: window.isVisible(),
      isFocused: window.isFocused(),
      isMinimized: window.isMinimized(),
      isMaximized: window.isMaximized(),
      isFullScreen: window.isFullScreen(),
      /** On macOS, the Space of a full-screen window stays on screen when the window is hidden. */
      isBlackSpace: window.isFullScreen() && !window.isVisible(),
      progress: progress(),
    };
  }

  return {
    quit: () => lifecycle.app.quit(),
    /** Logs the user out of the computer, which quits every app. */
    logOut: () => {
      power.shutDown();
      lifecycle.app.quit();
    },
    /** Simulates a click on the Dock icon. */
    activate: () => lifecycle.activate(windows.all().some(({isOnScreen}) => isOnScreen())),
    /** Delivers a deep link the way macOS does. */
    openUrl: lifecycle.openUrl,
    registrations: lifecycle.registrations,

    /** In creation order. */
    windows: () => Promise.all(windows.all().map(describe)),
    focusWindow: (id: number) => windowById(id).window.focus(),
    minimizeWindow: (id: number) => windowById(id).window.minimize(),
    restoreWindow: (id: number) => windowById(id).window.restore(),
    moveWindow: (id: number, bounds: Partial<Rectangle>) => windowById(id).move(bounds),
    closeWindow: (id: number) => windowById(id).window.close(),
    endPageProcess: (id: number, reason: GoneReason) => windowById(id).page.endProcess(reason),
    /**
     * Simulates the hang monitor. Electron emits the event on both the window and its webContents, for a hang of
     * any frame, without naming it.
     */
    reportHang: (id: number, isHung: boolean) => {
      const {emitter, page} = windowById(id);
      for (const target of [emitter, page.contents]) target.emit(isHung ? "unresponsive" : "responsive");
    },
    /** Invokes an IPC handler as if from the frame with this URL, for example an iframe. */
    invokeFrom: (id: number, frameUrl: string, channel: string, ...args: unknown[]) =>
      invoke(windowById(id).page.invokeEventFrom(frameUrl), channel, args),

    menu: menus.entries,
    /** Clicks an application menu item, by id or label, in the focused window. */
    pressMenu: (idOrLabel: string) =>
      menus.press(idOrLabel, windows.BrowserWindow.getFocusedWindow() ?? undefined),

    errorBoxes: dialogs.errorBoxes,
    messageBoxes: dialogs.messageBoxes,
    respondToMessageBox: dialogs.respondToMessageBox,
    openDialogs: dialogs.openDialogs,
    respondToOpenDialog: dialogs.respondToOpenDialog,

    openedAddresses: system.opened,
    failOpenExternal: system.failOpenExternal,
    shownItems: system.shown,
    setClipboard: clipboard.setFormats,
    clipboardText: () => clipboard.clipboard.readText(),

    setOnline: (isOnline: boolean) => {
      network.setOnline(isOnline);
      for (const {page} of windows.all()) page.setOnline(isOnline);
    },
    sleepAndResume: power.sleepAndResume,
    isKeptAwake: power.isKeptAwake,
    setWorkAreas: screen.setWorkAreas,
  };
}

export type Controls = ReturnType<typeof createControls>;

export interface ControlRequest {
  readonly id: number;
  readonly name: keyof Controls;
  readonly args: unknown[];
}

export type ControlReply =
  {readonly id: number; readonly value: unknown} | {readonly id: number; readonly error: string};

/** The first message on the control socket. */
export interface ControlHandshake {
  readonly pid: number;
  readonly browser: string;
}

/** Serves a test's requests over the control socket. Calls `onEnd` when the test disconnects. */
export function serveControls(
  path: string,
  controls: Controls,
  handshake: ControlHandshake,
  onEnd: () => void,
): void {
  const socket = createConnection(path);
  const send = (line: ControlHandshake | ControlReply) => socket.write(`${JSON.stringify(line)}\n`);
  socket.on("error", onEnd).on("close", onEnd);
  send(handshake);
  const lines = createInterface(socket).on("error", onEnd);
  lines.on("line", async line => {
    const {id, name, args}: ControlRequest = JSON.parse(line);
    try {
      send({id, value: await Reflect.apply(controls[name], undefined, args)});
    } catch (error) {
      send({id, error: error instanceof Error ? error.message : String(error)});
    }
  });
}
