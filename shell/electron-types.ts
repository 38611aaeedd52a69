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
