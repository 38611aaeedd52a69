import type {BrowserWindowConstructorOptions, Display, Rectangle} from "../electron-types.ts";

/** What an event handler needs to hold back the runtime's own behaviour. */
export interface Preventable {
  preventDefault(): void;
}

export interface ProcessEnd {
  readonly reason: string;
}

/** The code with which a page reports a load that something else replaced. */
export const ABORTED_LOAD = -3;

/** The page of a window, as the shell uses it. The runtime's `WebContents` is one. */
export interface WindowPage {
  readonly mainFrame: {readonly url: string};
  send(channel: string, payload: unknown): void;
  executeJavaScript(code: string): Promise<unknown>;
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
  on(event: "render-process-gone", listener: (event: unknown, end: ProcessEnd) => void): unknown;
}

/**
 * A window, as the shell uses it, so that its rules run without a display. The runtime's `BrowserWindow` is
 * one; where a dialog wants that very object, `BrowserWindow.fromId(window.id)` gives it.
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

/** The displays. The runtime answers only once it is ready, so they are asked for when a window needs them. */
export interface DisplayQuery {
  getAllDisplays(): readonly Pick<Display, "workArea">[];
  getPrimaryDisplay(): Pick<Display, "workArea">;
}
