import {createConnection} from "node:net";
import {createInterface} from "node:readline";
import type {Rectangle} from "electron";
import type {createApp} from "./app.ts";
import type {createClipboard} from "./clipboard.ts";
import type {createDialogs} from "./dialogs.ts";
import type {Invoke} from "./ipc.ts";
import type {createMenus} from "./menu.ts";
import type {createNetwork, createPower, createScreen, createSystemShell} from "./system.ts";
import type {GoneReason} from "./web-contents.ts";
import type {DesktopWindow, Windows} from "./windows.ts";

export interface ControlsOptions {
  readonly life: ReturnType<typeof createApp>;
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

/** What the user and the system do to a running program, for a test to do in their place. */
export function createControls({
  life,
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
  function at(id: number): DesktopWindow {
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
      progress: progress(),
    };
  }

  return {
    quit: () => life.app.quit(),
    /** The user brings the program forward although it may have no window. */
    activate: () => life.activate(windows.all().some(({isSeen}) => isSeen())),
    /** The system hands over a link of the program's own scheme, as macOS does. */
    openUrl: life.openUrl,
    registrations: life.registrations,

    /** The windows in the order in which they opened. */
    windows: () => Promise.all(windows.all().map(describe)),
    focusWindow: (id: number) => at(id).window.focus(),
    minimizeWindow: (id: number) => at(id).window.minimize(),
    restoreWindow: (id: number) => at(id).window.restore(),
    moveWindow: (id: number, bounds: Partial<Rectangle>) => at(id).move(bounds),
    closeWindow: (id: number) => at(id).window.close(),
    endPageProcess: (id: number, reason: GoneReason) => at(id).page.endProcess(reason),
    /** What the system's hang monitor says. The window and its page both announce it. */
    reportHang: (id: number, isHung: boolean) => {
      const {emitter, page} = at(id);
      for (const target of [emitter, page.contents]) target.emit(isHung ? "unresponsive" : "responsive");
    },
    /** Sends a request as if a certain frame of the window sent it, such as one that is embedded in its page. */
    invokeFrom: (id: number, frameAddress: string, channel: string, ...args: unknown[]) =>
      invoke(at(id).page.requestFrom(frameAddress), channel, args),

    menu: menus.entries,
    /** Chooses an item of the application menu by its id or label, in the focused window. */
    pressMenu: (idOrLabel: string) =>
      menus.press(idOrLabel, windows.BrowserWindow.getFocusedWindow() ?? undefined),

    errorBoxes: dialogs.errorBoxes,
    messageBoxes: dialogs.messageBoxes,
    answerMessageBox: dialogs.answerMessageBox,
    openDialogs: dialogs.openDialogs,
    answerOpenDialog: dialogs.answerOpenDialog,

    openedAddresses: system.opened,
    refuseAddresses: system.refuse,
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

/** The first line from a process that a test steers. */
export interface ControlGreeting {
  readonly pid: number;
  readonly browser: string;
}

/** Answers a test over its socket. When the test is gone, `onEnd` ends this process with it. */
export function serveControls(
  path: string,
  controls: Controls,
  greeting: ControlGreeting,
  onEnd: () => void,
): void {
  const socket = createConnection(path);
  const send = (line: ControlGreeting | ControlReply) => socket.write(`${JSON.stringify(line)}\n`);
  socket.on("error", onEnd).on("close", onEnd);
  send(greeting);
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
