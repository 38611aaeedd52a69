import {EventEmitter} from "node:events";
import {mkdtempSync, rmSync} from "node:fs";
import {tmpdir} from "node:os";
import {join} from "node:path";
import type {PrepareReplyPhase, PrepareRequest} from "#shared/bridge/windows.ts";
import type {BrowserWindowConstructorOptions, Rectangle} from "#shell/electron-types.ts";
import {type AppWindows, type AppWindowsOptions, createAppWindows} from "../app-windows.ts";
import type {After} from "../limits.ts";
import type {PlatformWindow, WindowPage} from "../platform-window.ts";

/** Windows without a display, for tests. Their pages answer prepare requests as the interface does. */

const isPrepareRequest = (payload: unknown): payload is PrepareRequest =>
  typeof payload === "object" && payload !== null && "phase" in payload;

export class FakePage extends EventEmitter implements WindowPage {
  readonly mainFrame = {url: ""};
  readonly requests: PrepareRequest[] = [];
  /** What the page last heard of the other windows. */
  others: unknown;
  /** The page's answer to a guard; while it asks its user there is none. */
  edits: "none" | "kept" | "asking" = "none";
  /** Still winding down: the page does not get ready by itself. */
  busy = false;
  replyTo: (phase: PrepareReplyPhase, id: string) => void = () => {};

  /** Answers a request, the last one unless told otherwise. */
  reply(phase: PrepareReplyPhase, id = this.requests.at(-1)?.id ?? ""): void {
    this.replyTo(phase, id);
  }

  send(channel: string, payload: unknown): void {
    if (channel === "kivo:windows:changed") this.others = payload;
    if (!isPrepareRequest(payload)) return;
    this.requests.push(payload);
    queueMicrotask(() => {
      if (payload.phase === "guard" && this.edits !== "asking")
        this.reply(this.edits === "kept" ? "cancelled" : "guarded", payload.id);
      if (payload.phase === "finish" && !this.busy) {
        this.reply("released", payload.id);
        this.reply("ready", payload.id);
      }
    });
  }

  phases(): string[] {
    return this.requests.map(({reason, phase}) => `${reason} ${phase}`);
  }

  setWindowOpenHandler(): void {}

  async executeJavaScript(): Promise<unknown> {
    return undefined;
  }
}

export class FakeWindow extends EventEmitter implements PlatformWindow {
  readonly id: number;
  readonly webContents = new FakePage();
  readonly urls: string[] = [];
  bounds: Rectangle;
  title = "";
  visible = false;
  minimized = false;
  maximized = false;
  fullScreen = false;
  destroyed = false;

  constructor(id: number, {x = 0, y = 0, width = 800, height = 600}: BrowserWindowConstructorOptions) {
    super();
    this.id = id;
    this.bounds = {x, y, width, height};
  }

  isDestroyed = () => this.destroyed;
  isVisible = () => this.visible;
  isMinimized = () => this.minimized;
  isMaximized = () => this.maximized;
  isFullScreen = () => this.fullScreen;
  getNormalBounds = () => this.bounds;

  setTitle(title: string): void {
    this.title = title;
  }
  setProgressBar(): void {}

  show(): void {
    this.showInactive();
    this.focus();
  }
  showInactive(): void {
    this.visible = true;
    this.emit("show");
  }
  hide(): void {
    this.visible = false;
    this.emit("hide");
  }
  focus(): void {
    this.emit("focus");
  }
  restore(): void {
    this.minimized = false;
    this.emit("restore");
  }
  maximize(): void {
    this.maximized = true;
  }
  setFullScreen(fullScreen: boolean): void {
    this.fullScreen = fullScreen;
    this.emit(fullScreen ? "enter-full-screen" : "leave-full-screen");
  }

  /** A page with edits does not want to be left, whoever asks, unless the shell overrides it. */
  private staysOnPage(): boolean {
    let stays = this.urls.length > 0 && this.webContents.edits !== "none";
    const event = {
      preventDefault() {
        stays = false;
      },
    };
    if (stays) this.webContents.emit("will-prevent-unload", event);
    return stays;
  }

  async loadURL(url: string): Promise<void> {
    if (this.staysOnPage()) throw new Error("ERR_ABORTED");
    this.urls.push(url);
    this.webContents.edits = "none";
    this.webContents.emit("did-navigate");
    this.webContents.emit("did-finish-load");
    this.webContents.replyTo("subscribed", "");
    if (this.urls.length === 1) this.emit("ready-to-show");
  }

  /** As the user, or the program itself, closes a window. */
  close(): void {
    let prevented = false;
    const event = {
      preventDefault() {
        prevented = true;
      },
    };
    this.emit("close", event);
    if (prevented || this.staysOnPage()) return;
    this.destroyed = true;
    this.emit("closed");
  }

  crash(reason = "crashed"): void {
    this.webContents.emit("render-process-gone", {}, {reason});
  }
}

/** Time that passes when a test says so. */
export function createFakeClock() {
  let time = 0;
  let timers: {readonly at: number; readonly action: () => void}[] = [];
  const after: After = (ms, action) => {
    const timer = {at: time + ms, action};
    timers.push(timer);
    return () => {
      timers = timers.filter(other => other !== timer);
    };
  };
  return {
    after,
    now: () => time,
    /** Runs what is due on the way, each at its time, and lets everything settle. */
    async advance(ms: number): Promise<void> {
      const end = time + ms;
      for (;;) {
        const next = timers.filter(({at}) => at <= end).toSorted((a, b) => a.at - b.at)[0];
        if (!next) break;
        time = next.at;
        timers = timers.filter(timer => timer !== next);
        next.action();
        await settled();
      }
      time = end;
    },
  };
}

/** Waits until pages and windows have answered each other. */
export async function settled(): Promise<void> {
  for (let turn = 0; turn < 4; turn += 1) await new Promise(resolve => setImmediate(resolve));
}

export const DISPLAY = {workArea: {x: 0, y: 0, width: 1920, height: 1080}};

/** The application's windows over fake ones, with a layout file in a folder of their own. */
export function openFakeWindows(options: Partial<AppWindowsOptions> = {}) {
  const folder = mkdtempSync(join(tmpdir(), "lumora-windows-"));
  const clock = createFakeClock();
  const opened: FakeWindow[] = [];
  const windows: AppWindows = createAppWindows({
    createWindow(construction) {
      const window = new FakeWindow(opened.length + 1, construction);
      window.webContents.replyTo = (phase, id) => windows.prepareReply(window.webContents, id, phase);
      opened.push(window);
      return window;
    },
    screen: {getAllDisplays: () => [DISPLAY], getPrimaryDisplay: () => DISPLAY},
    file: join(folder, "app-windows.json"),
    legacyFile: join(folder, "window-state.json"),
    urlFor: (projectId, {lobby} = {lobby: false}) => projectId ?? (lobby ? "lobby" : "last project"),
    after: clock.after,
    now: clock.now,
    ...options,
  });
  return {
    windows,
    opened,
    clock,
    folder,
    /** Opens a window for a project, in front, and waits for its page. */
    async open(projectId: string): Promise<FakeWindow> {
      await windows.open(projectId);
      await settled();
      const window = opened.at(-1);
      if (!window) throw new Error("No window opened.");
      return window;
    },
    [Symbol.dispose]: () => rmSync(folder, {recursive: true, force: true}),
  };
}
