/*
 * Creates the windows behind `BrowserWindow` and plays the window manager for them. `create` joins
 * a window state, a page and an emitter into one entry; state changes flow from `onChange` to the
 * page's size and presence, then to events, then to `moveFocus`. Closing runs through the page,
 * whose destruction removes the entry, emits `closed` and, after the last window, calls
 * `onAllClosed`. The shared window list and popup ids also serve lookups and navigation checks.
 */
import type {
  BrowserWindowConstructorOptions,
  Rectangle,
  WebContents,
  BrowserWindow as WindowType,
} from "electron";
import type {Browser} from "../chromium/devtools.ts";
import {createEvent, fakeApi, strictEmitter} from "../fake-api.ts";
import type {Invoke} from "./ipc.ts";
import {createPage, type Page} from "./web-contents.ts";
import {createWindowState} from "./window-state.ts";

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
  readonly isWayland: boolean;
  readonly onCreate: (page: Page) => void;
  /** A close was prevented, which also cancels a quit in progress. */
  readonly onClosePrevented: () => void;
  readonly onAllClosed: () => void;
}

/** A `BrowserWindow`, plus the internals that the stand-in and tests need. */
export interface DesktopWindow {
  readonly id: number;
  readonly window: WindowType;
  readonly page: Page;
  readonly emitter: NodeJS.EventEmitter;
  isOnScreen(): boolean;
  move(bounds: Partial<Rectangle>): void;
  progress(): number;
}

/** `BrowserWindow` and a minimal window manager: at most one window has focus. */
export function createWindows({
  browser,
  invoke,
  workArea,
  isWayland,
  onCreate,
  onClosePrevented,
  onAllClosed,
}: WindowsOptions) {
  const windows: DesktopWindow[] = [];
  /** Most recently focused last. */
  let focusOrder: DesktopWindow[] = [];
  let focused: DesktopWindow | undefined;
  const popups = new Set<string>();
  let lastId = 0;

  const applyPresence = (entry: DesktopWindow) =>
    entry.page.setPresence({focused: entry === focused, visible: entry.isOnScreen()});

  /** Focus changes asynchronously, as it does with a real window manager. */
  function moveFocus(wanted?: DesktopWindow): void {
    // Calling this for A turns the order A, B, C into B, C, A. A window shown only with
    // `showInactive` is not in the list and gets no focus.
    if (wanted) focusOrder = [...focusOrder.filter(entry => entry !== wanted), wanted];
    setImmediate(() => {
      // Chosen when the callback runs, so several calls in one turn settle on one result and the
      // later callbacks return early. Hiding or minimizing the focused window passes focus to the
      // one used before it.
      const next = focusOrder.findLast(entry => entry.isOnScreen());
      if (next === focused) return;
      const previous = focused;
      // Set before presence and events, so `isFocused()` is right inside `blur` and `focus`
      // listeners.
      focused = next;
      if (previous && windows.includes(previous)) {
        applyPresence(previous);
        previous.emitter.emit("blur");
      }
      if (next) {
        applyPresence(next);
        next.emitter.emit("focus");
      }
    });
  }

  function create(options: BrowserWindowConstructorOptions = {}): WindowType {
    lastId += 1;
    const id = lastId;
    const emitter = strictEmitter("BrowserWindow", EVENTS);
    let title = options.title ?? "";
    let progress = -1;
    let closing = false;
    let destroyed = false;

    const state = createWindowState({
      options,
      workArea,
      onChange: (...events) => {
        // `page` and `entry` are declared further down, which works because the state calls this
        // only on a later change. The page is resized before the events are emitted.
        page.setSize(members.getBounds());
        applyPresence(entry);
        for (const event of events) emitter.emit(event);
        moveFocus();
      },
    });
    const {members} = state;
    const page = createPage({
      id,
      browser: browser(),
      preferences: options.webPreferences ?? {},
      size: members.getBounds(),
      invoke,
      onDestroyed: () => {
        // The entry leaves the list before `closed`, so listeners no longer find it in
        // `getAllWindows()`. The count is checked after them: a listener that opens another window
        // keeps `onAllClosed` from running.
        destroyed = true;
        windows.splice(windows.indexOf(entry), 1);
        focusOrder = focusOrder.filter(other => other !== entry);
        emitter.emit("closed");
        moveFocus();
        if (windows.length === 0) onAllClosed();
      },
    });

    const window = fakeApi<WindowType>(
      "BrowserWindow",
      {
        ...members,
        id,
        webContents: page.contents,
        loadURL: address => page.contents.loadURL(address),
        isDestroyed: () => destroyed,
        isFocused: () => entry === focused,
        getTitle: () => title,
        setTitle: next => {
          title = next;
        },
        setProgressBar: next => {
          progress = next;
        },
        show: () => {
          members.showInactive();
          moveFocus(entry);
        },
        focus: () => moveFocus(entry),
        restore: () => {
          members.restore();
          moveFocus(entry);
        },
        close: () => {
          const event = createEvent();
          emitter.emit("close", event);
          if (event.defaultPrevented) onClosePrevented();
          // A second call while the page is deciding emits `close` again but doesn't ask the page
          // twice, since `page.close()` tracks one request only.
          if (event.defaultPrevented || closing) return;
          closing = true;
          page.close().then(gone => {
            closing = false;
            if (!gone) onClosePrevented();
          });
        },
        destroy: page.discard,
      },
      {emitter, isDestroyed: () => destroyed},
    );

    const entry: DesktopWindow = {
      id,
      window,
      page,
      emitter,
      isOnScreen: state.isOnScreen,
      move: state.move,
      progress: () => progress,
    };
    windows.push(entry);
    onCreate(page);

    page.contents.on("page-title-updated", (_event, next) => {
      // A separate event, so preventing it keeps the window's title but not the page's.
      const event = createEvent();
      emitter.emit("page-title-updated", event, next, true);
      if (!event.defaultPrevented) title = next;
    });
    // Runs on the first load that ends, finished or failed. On Wayland the event is left out, so
    // an app that shows its window only on `ready-to-show` never shows it there.
    const ready = () => {
      page.contents.off("did-finish-load", ready);
      page.contents.off("did-fail-load", ready);
      if (!isWayland) emitter.emit("ready-to-show");
    };
    page.contents.on("did-finish-load", ready);
    page.contents.on("did-fail-load", ready);
    // Comes last because showing calls `onChange`, which needs `entry`. `show` is emitted before
    // the caller gets the window, `focus` only afterwards.
    if (options.show !== false) window.show();
    return window;
  }

  /** Called with `new`; the returned object replaces `this`. */
  function construct(options?: BrowserWindowConstructorOptions): WindowType {
    return create(options);
  }

  const BrowserWindow = fakeApi<typeof WindowType>(
    "BrowserWindow",
    Object.assign(construct, {
      getAllWindows: () => windows.map(({window}) => window),
      getFocusedWindow: () => focused?.window ?? null,
      fromWebContents: (contents: WebContents) =>
        windows.find(({page}) => page.contents === contents)?.window ?? null,
      fromId: (id: number) => windows.find(entry => entry.id === id)?.window ?? null,
    }),
  );

  return {
    BrowserWindow,
    all: (): readonly DesktopWindow[] => windows,
    /** Calls `close()` on every window and returns how many there were. */
    closeAll: () => {
      // Copied because `onDestroyed` removes entries from `windows`. The count includes windows
      // that then refuse to close.
      const open = [...windows];
      for (const {window} of open) window.close();
      return open.length;
    },
    /** Iframes may always navigate, popups never, and main frames unless `will-navigate` is prevented. */
    allowNavigation: (frameId: string, address: string) =>
      !popups.has(frameId) &&
      (windows.find(({page}) => page.isMainFrame(frameId))?.page.allowsNavigation(address) ?? true),
    /** Closes popups before they load; the window-open handler has already seen their URL. */
    blockPopups: (opening: Browser) => {
      opening.on("Target.targetCreated", ({targetInfo: {openerId, targetId}}) => {
        if (!openerId) return;
        // Recorded first, so `allowNavigation` refuses the popup until Chromium has closed it.
        popups.add(targetId);
        opening.notify("Target.closeTarget", {targetId});
      });
      // Discovery also reports targets that already exist, so the listener is attached before it
      // starts.
      opening.notify("Target.setDiscoverTargets", {discover: true, filter: [{type: "page"}]});
    },
  };
}

export type Windows = ReturnType<typeof createWindows>;
