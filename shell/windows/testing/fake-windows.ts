import {EventEmitter} from "node:events";
import {mkdtempSync, rmSync} from "node:fs";
import {tmpdir} from "node:os";
import {join} from "node:path";
import type {PrepareReplyPhase, PrepareRequest} from "#shared/bridge/windows.ts";
import type {Schedule} from "#shared/schedule.ts";
import type {BrowserWindowConstructorOptions, Rectangle} from "#shell/electron-types.ts";
import {type AppWindows, type AppWindowsOptions, createAppWindows} from "../app-windows.ts";
import type {PlatformWindow, WindowPage} from "../platform-window.ts";

/** Fake Electron windows whose pages reply to prepare requests like the real renderer. */

const isPrepareRequest = (payload: unknown): payload is PrepareRequest =>
  typeof payload === "object" && payload !== null && "phase" in payload;

export class FakePage extends EventEmitter implements WindowPage {
  private hang: PromiseWithResolvers<void> | undefined;
  readonly mainFrame = {
    url: "",
    executeJavaScript: (): Promise<unknown> => this.hang?.promise ?? Promise.resolve(),
  };
  readonly requests: PrepareRequest[] = [];
  /** The last `WindowsState` received. */
  others: unknown;
  /** Determines the reply to a guard; "asking" sends none. */
  edits: "none" | "kept" | "asking" = "none";
  /** While true, the page does not reply to the finish phase automatically. */
  busy = false;
  replyTo: (phase: PrepareReplyPhase, id: string) => void = () => {};

  /** While true, the main frame does not respond. */
  set hung(isHung: boolean) {
    if (isHung) this.hang ??= Promise.withResolvers();
    else {
      this.hang?.resolve();
      this.hang = undefined;
    }
  }

  /** Replies to a request, by default the latest. */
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

  reload(): void {}

  forcefullyCrashRenderer(): void {}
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
    this.webContents.reload = () => void this.loadURL(`${this.urls.at(-1)} in place`);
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

  /** Simulates `beforeunload`: a page with edits blocks the unload unless the main process overrides it. */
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

/** Timers and a clock that advance only on request. */
export function createFakeClock() {
  let time = 0;
  let timers: {readonly at: number; readonly action: () => void}[] = [];
  const schedule: Schedule = (action, ms) => {
    const timer = {at: time + ms, action};
    timers.push(timer);
    return () => {
      timers = timers.filter(other => other !== timer);
    };
  };
  return {
    schedule,
    now: () => time,
    /** Fires the due timers in order, letting promises settle after each. */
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

/** Waits for the pending messages between pages and windows. */
export async function settled(): Promise<void> {
  for (let turn = 0; turn < 4; turn += 1) await new Promise(resolve => setImmediate(resolve));
}

export const DISPLAY = {workArea: {x: 0, y: 0, width: 1920, height: 1080}};

/** The real window registry over fake windows, with a layout file in a temporary folder. */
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
    schedule: clock.schedule,
    now: clock.now,
    requestQuit: () => void windows.quit(),
    ...options,
  });
  return {
    windows,
    opened,
    clock,
    folder,
    /** Opens a focused window for a project and waits for it to load. */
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
