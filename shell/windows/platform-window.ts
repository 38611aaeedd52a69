import type {BrowserWindowConstructorOptions, Display, Rectangle} from "../electron-types.ts";

/** An Electron event whose default action can be prevented. */
export interface Preventable {
  preventDefault(): void;
}

export interface RenderProcessGoneDetails {
  readonly reason: string;
}

/** Chromium's `ERR_ABORTED`: the load was superseded. */
export const ABORTED_LOAD = -3;

/** The subset of Electron's `WebContents` that is used here. */
export interface WindowPage {
  readonly mainFrame: {
    readonly url: string;
    /** Unlike `WebContents.executeJavaScript`, does not wait until the page has loaded. */
    executeJavaScript(code: string): Promise<unknown>;
  };
  send(channel: string, payload: unknown): void;
  reload(): void;
  forcefullyCrashRenderer(): void;
  setWindowOpenHandler(handler: (request: {url: string}) => {action: "deny"}): void;
  on(
    event: "did-navigate" | "did-finish-load" | "unresponsive" | "responsive",
    listener: () => void,
  ): unknown;
  on(
    event: "will-navigate" | "will-attach-webview" | "will-prevent-unload",
    listener: (event: Preventable) => void,
  ): unknown;
  on(
    event: "did-fail-load",
    listener: (event: unknown, code: number, description: string, url: string, isMainFrame: boolean) => void,
  ): unknown;
  on(
    event: "render-process-gone",
    listener: (event: unknown, end: RenderProcessGoneDetails) => void,
  ): unknown;
}

/**
 * The subset of Electron's `BrowserWindow` that is used here, so that the window logic can be tested without
 * a display. Use `BrowserWindow.fromId(window.id)` where a dialog needs the real object.
 */
export interface PlatformWindow {
  readonly id: number;
  readonly webContents: WindowPage;
  isDestroyed(): boolean;
  isVisible(): boolean;
  isMinimized(): boolean;
  isMaximized(): boolean;
  isFullScreen(): boolean;
  getNormalBounds(): Rectangle;
  setTitle(title: string): void;
  setProgressBar(fraction: number): void;
  show(): void;
  showInactive(): void;
  hide(): void;
  focus(): void;
  restore(): void;
  maximize(): void;
  setFullScreen(fullScreen: boolean): void;
  loadURL(url: string): Promise<void>;
  close(): void;
  on(event: PlainWindowEvent, listener: () => void): unknown;
  on(event: "close", listener: (event: Preventable) => void): unknown;
  on(event: "page-title-updated", listener: (event: Preventable, title: string) => void): unknown;
  once(event: "ready-to-show", listener: () => void): unknown;
}

export type PlainWindowEvent =
  | "focus"
  | "show"
  | "hide"
  | "minimize"
  | "restore"
  | "move"
  | "resize"
  | "maximize"
  | "unmaximize"
  | "enter-full-screen"
  | "leave-full-screen"
  | "closed"
  | "unresponsive"
  | "responsive";

export type CreatePlatformWindow = (options: BrowserWindowConstructorOptions) => PlatformWindow;

/** Electron's `screen` is unavailable until the application is ready, so displays are queried lazily. */
export interface DisplayQuery {
  getAllDisplays(): readonly Pick<Display, "workArea">[];
  getPrimaryDisplay(): Pick<Display, "workArea">;
}
