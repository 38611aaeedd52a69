import type * as Electron from "electron";

/**
 * The Electron module. `shell/main.ts` passes it in whole; other modules take only the members they use,
 * which keeps test fakes small.
 */
export type DesktopRuntime = typeof Electron;

export type {
  App,
  BrowserWindow,
  BrowserWindowConstructorOptions,
  Clipboard,
  Dialog,
  Display,
  IpcMainInvokeEvent,
  MenuItemConstructorOptions,
  MessageBoxOptions,
  Net,
  PowerSaveBlocker,
  Protocol,
  Rectangle,
  SafeStorage,
  Shell,
  WebContents,
} from "electron";
