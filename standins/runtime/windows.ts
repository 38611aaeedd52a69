import type {
  BrowserWindowConstructorOptions,
  Rectangle,
  WebContents,
  BrowserWindow as WindowType,
} from "electron";
import type {Browser} from "./devtools.ts";
import type {Invoke} from "./ipc.ts";
import {emitterOf, playing, preventable} from "./playing.ts";
import {createPage, type Page} from "./web-contents.ts";

const EVENTS = [
  "blur",
  "close",
  "closed",
  "enter-full-screen",
  "focus",
  "hide",
  "leave-full-screen",
  "maximize",
  "minimize",
  "move",
  "page-title-updated",
  "ready-to-show",
  "resize",
  "responsive",
  "restore",
  "show",
  "unmaximize",
  "unresponsive",
];

export interface WindowsOptions {
  readonly browser: () => Browser;
  readonly invoke: Invoke;
  readonly workArea: () => Rectangle;
  readonly onCreate: (page: Page) => void;
  /** A close was given up, and with it a quit that asked for it. */
  readonly onStay: () => void;
  readonly onAllClosed: () => void;
}

/** A window with the sides that only the system and a test see. */
export interface DesktopWindow {
  readonly id: number;
  readonly window: WindowType;
  readonly page: Page;
  readonly emitter: NodeJS.EventEmitter;
  setBounds(bounds: Partial<Rectangle>): void;
  progress(): number;
}

/** The windows of this process. Like a desktop's window manager, it lets at most one of them have the focus. */
export function createWindows({browser, invoke, workArea, onCreate, onStay, onAllClosed}: WindowsOptions) {
  const windows: DesktopWindow[] = [];
  /** The order in which windows had the focus, the latest last. */
  let focusOrder: WindowType[] = [];
  let focused: WindowType | undefined;
  const popups = new Set<string>();
  let lastId = 0;

  const find = (window: WindowType) => windows.find(entry => entry.window === window);

  /** The focus moves after the current turn, as the system's answer to what the program asked for. */
  function moveFocus(window?: WindowType): void {
    if (window) focusOrder = [...focusOrder.filter(other => other !== window), window];
    setImmediate(() => {
      const next = focusOrder.findLast(candidate => candidate.isVisible() && !candidate.isMinimized());
      if (next === focused) return;
      const previous = focused;
      focused = next;
      for (const [changed, event] of [
        [previous, "blur"],
        [next, "focus"],
      ] as const) {
        const entry = changed && find(changed);
        if (!entry) continue;
        showLook(entry);
        entry.emitter.emit(event);
      }
    });
  }

  const showLook = ({window, page}: DesktopWindow) =>
    page.setLook({focused: window === focused, visible: window.isVisible() && !window.isMinimized()});

  function create(options: BrowserWindowConstructorOptions = {}): WindowType {
    lastId += 1;
    const id = lastId;
    const emitter = emitterOf("BrowserWindow", EVENTS);
    const area = workArea();
    const {width = 800, height = 600} = options;
    let normal: Rectangle = {
      width,
      height,
      x: options.x ?? area.x + Math.round((area.width - width) / 2),
      y: options.y ?? area.y + Math.round((area.height - height) / 2),
    };
    let title = options.title ?? "";
    let destroyed = false;
    let visible = false;
    let minimized = false;
    let maximized = false;
    let fullScreen = false;
    let progress = -1;
    let closing = false;

    const bounds = () => (maximized || fullScreen ? workArea() : normal);
    const page = createPage({
      id,
      browser: browser(),
      preferences: options.webPreferences ?? {},
      size: bounds(),
      invoke,
      onGone: closed,
    });

    function closed(): void {
      destroyed = true;
      windows.splice(windows.indexOf(entry), 1);
      focusOrder = focusOrder.filter(other => other !== window);
      emitter.emit("closed");
      moveFocus();
      if (windows.length === 0) onAllClosed();
    }

    function change(apply: () => void, ...events: string[]): void {
      apply();
      page.setSize(bounds());
      showLook(entry);
      for (const event of events) emitter.emit(event);
    }

    function show(): void {
      if (visible) return;
      change(() => {
        visible = true;
      }, "show");
    }

    function restore(): void {
      if (!minimized) return;
      change(() => {
        minimized = false;
      }, "restore");
    }

    const window: WindowType = playing<WindowType>(
      "BrowserWindow",
      {
        id,
        webContents: page.contents,
        loadURL: address => page.contents.loadURL(address),
        isDestroyed: () => destroyed,
        isVisible: () => visible,
        isFocused: () => window === focused,
        isMinimized: () => minimized,
        isMaximized: () => maximized,
        isFullScreen: () => fullScreen,
        getBounds: bounds,
        getNormalBounds: () => normal,
        getTitle: () => title,
        setTitle: next => {
          title = next;
        },
        setProgressBar: next => {
          progress = next;
        },
        show: () => {
          show();
          moveFocus(window);
        },
        showInactive: show,
        hide: () => {
          if (!visible) return;
          change(() => {
            visible = false;
          }, "hide");
          moveFocus();
        },
        focus: () => moveFocus(window),
        minimize: () => {
          if (minimized) return;
          change(() => {
            minimized = true;
          }, "minimize");
          moveFocus();
        },
        restore: () => {
          restore();
          moveFocus(window);
        },
        maximize: () => {
          if (maximized) return;
          change(
            () => {
              maximized = true;
            },
            "maximize",
            "resize",
          );
        },
        unmaximize: () => {
          if (!maximized) return;
          change(
            () => {
              maximized = false;
            },
            "unmaximize",
            "resize",
          );
        },
        setFullScreen: next => {
          if (fullScreen === next) return;
          change(
            () => {
              fullScreen = next;
            },
            next ? "enter-full-screen" : "leave-full-screen",
            "resize",
          );
        },
        close: () => {
          const stay = preventable();
          emitter.emit("close", stay);
          if (stay.defaultPrevented) return onStay();
          if (closing) return;
          closing = true;
          page.close().then(gone => {
            closing = false;
            if (!gone) onStay();
          });
        },
        destroy: () => page.discard(),
      },
      {emitter, isDestroyed: () => destroyed},
    );

    const entry: DesktopWindow = {
      id,
      window,
      page,
      emitter,
      progress: () => progress,
      setBounds: next => {
        const moved = {...normal, ...next};
        const events = [
          ...(moved.x !== normal.x || moved.y !== normal.y ? ["move"] : []),
          ...(moved.width !== normal.width || moved.height !== normal.height ? ["resize"] : []),
        ];
        change(
          () => {
            normal = moved;
          },
          ...events,
        );
      },
    };
    windows.push(entry);
    onCreate(page);

    page.contents.on("page-title-updated", (_event, next) => {
      const keep = preventable();
      emitter.emit("page-title-updated", keep, next, true);
      if (!keep.defaultPrevented) title = next;
    });
    const ready = () => {
      page.contents.off("did-finish-load", ready);
      page.contents.off("did-fail-load", ready);
      emitter.emit("ready-to-show");
    };
    page.contents.on("did-finish-load", ready);
    page.contents.on("did-fail-load", ready);
    if (options.show !== false) window.show();
    return window;
  }

  /** Called with `new`, and answers the window itself. */
  function construct(options?: BrowserWindowConstructorOptions): WindowType {
    return create(options);
  }

  const BrowserWindow = playing<typeof WindowType>(
    "BrowserWindow",
    Object.assign(construct, {
      getAllWindows: () => windows.map(({window}) => window),
      getFocusedWindow: () => focused ?? null,
      fromWebContents: (contents: WebContents) =>
        windows.find(({page}) => page.contents === contents)?.window ?? null,
      fromId: (id: number) => windows.find(entry => entry.id === id)?.window ?? null,
    }),
  );

  return {
    BrowserWindow,
    all: (): readonly DesktopWindow[] => windows,
    /** Asks every window to close, and answers how many there were. */
    closeAll: () => {
      const open = [...windows];
      for (const {window} of open) window.close();
      return open.length;
    },
    /** Whether a frame may show a document: embedded frames may, and a window's page as the shell decides. */
    admit: (frameId: string, address: string) =>
      !popups.has(frameId) &&
      (windows.find(({page}) => page.isMainFrame(frameId))?.page.admits(address) ?? true),
    /** A page that opens a window by itself was already heard; the window goes before it shows anything. */
    refusePopups: (opening: Browser) => {
      opening.on("Target.targetCreated", ({targetInfo: {openerId, targetId}}) => {
        if (!openerId) return;
        popups.add(targetId);
        opening.tell("Target.closeTarget", {targetId});
      });
      opening.tell("Target.setDiscoverTargets", {discover: true, filter: [{type: "page"}]});
    },
  };
}

export type Windows = ReturnType<typeof createWindows>;
