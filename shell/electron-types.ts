import type * as Electron from "electron";

/**
 * What the shell asks of the desktop runtime. `shell/main.ts` hands it over whole; every other module takes
 * the members that it uses, so that tests can give them a few lines of their own.
 */
export type DesktopRuntime = typeof Electron;

export type {
  App,
  BrowserWindow,
  BrowserWindowConstructorOptions,
  Clipboard,
  Dialog,
  Display,
  IpcMain,
  IpcMainInvokeEvent,
  Menu,
  MenuItem,
  MenuItemConstructorOptions,
  MessageBoxOptions,
  Net,
  PowerMonitor,
  PowerSaveBlocker,
  Protocol,
  Rectangle,
  SafeStorage,
  Screen,
  Session,
  Shell,
  WebContents,
  WebFrameMain,
} from "electron";
