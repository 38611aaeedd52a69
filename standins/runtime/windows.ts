/*
 * Creates the program's windows, each joined from a state, a page and an emitter, and decides
 * which one has the focus. A change of state goes to the page first, then out as events, and then
 * the focus is worked out anew. Closing runs from the window's `close` event to the page, and the
 * page's end removes the window from the shared lists. The returned functions let the rest of the
 * runtime close all windows, judge navigations and shut popups.
 */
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
  /**
   * Asked for at each new window, so the browser need not exist until the first one is created.
   */
  readonly browser: () => Browser;
  readonly invoke: Invoke;
  readonly workArea: () => Rectangle;
  readonly isWayland: boolean;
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
  isSeen(): boolean;
  move(bounds: Partial<Rectangle>): void;
  /**
   * The last value given to `setProgressBar`, or -1 if there was none.
   */
  progress(): number;
}

/** The windows of this process. Like a desktop's window manager, it lets at most one of them have the focus. */
export function createWindows({
  browser,
  invoke,
  workArea,
  isWayland,
  onCreate,
  onStay,
  onAllClosed,
}: WindowsOptions) {
  const windows: DesktopWindow[] = [];
  /** The order in which windows had the focus, the latest last. */
  let focusOrder: DesktopWindow[] = [];
  let focused: DesktopWindow | undefined;
  // Target ids of refused popups. A page's target id is also the id of its main frame, which lets
  // `admit` look frames up here.
  const popups = new Set<string>();
  let lastId = 0;

  const showLook = (entry: DesktopWindow) =>
    entry.page.setLook({focused: entry === focused, visible: entry.isSeen()});

  /** The focus moves after the current turn, as the system's answer to what the program asked for. */
  function moveFocus(wanted?: DesktopWindow): void {
    // Without a wanted window the order stays as it is and the focus is merely checked again. A
    // window that was shown but never focused is not in the list and so gets no focus.
    if (wanted) focusOrder = [...focusOrder.filter(entry => entry !== wanted), wanted];
    setImmediate(() => {
      // The latest window that can be seen wins. With A and then B focused, hiding B gives the
      // focus to A. Several calls in one turn settle in the first callback; the others find
      // nothing to change.
      const next = focusOrder.findLast(entry => entry.isSeen());
      if (next === focused) return;
      const previous = focused;
      // Set before `showLook`, which compares against it. A window that closed meanwhile gets no
      // `blur`, as it is no longer in `windows`.
      focused = next;
      if (previous && windows.includes(previous)) {
        showLook(previous);
        previous.emitter.emit("blur");
      }
      if (next) {
        showLook(next);
        next.emitter.emit("focus");
      }
    });
  }

  function create(options: BrowserWindowConstructorOptions = {}): WindowType {
    lastId += 1;
    const id = lastId;
    const emitter = emitterOf("BrowserWindow", EVENTS);
    let title = options.title ?? "";
    let progress = -1;
    let closing = false;
    let destroyed = false;

    const state = createWindowState({
      options,
      workArea,
      // Uses `page`, `members` and `entry`, which are declared further down, so no change may be
      // reported before they exist. Page size and look are updated ahead of the events, so
      // listeners find the page already adjusted.
      onChange: (...events) => {
        page.setSize(members.getBounds());
        showLook(entry);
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
      onGone: () => {
        // The window is marked and taken off the lists before `closed` is sent, so listeners no
        // longer find it in `getAllWindows()`. The count comes last: if a listener creates a new
        // window, `onAllClosed` is not called.
        destroyed = true;
        windows.splice(windows.indexOf(entry), 1);
        focusOrder = focusOrder.filter(other => other !== entry);
        emitter.emit("closed");
        moveFocus();
        if (windows.length === 0) onAllClosed();
      },
    });

    const window = playing<WindowType>(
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
        // This and `restore` must follow the spread members to replace them: beyond the change of
        // state they also ask for the focus, even when the window was already visible.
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
          // The program is asked first, through the event, and then the page. Either can keep the
          // window, and both ways report `onStay`. While the page has yet to answer, another call
          // sends the event again but does not ask the page twice, since `page.close()` keeps a
          // single pending answer.
          const stay = preventable();
          emitter.emit("close", stay);
          if (stay.defaultPrevented) onStay();
          if (stay.defaultPrevented || closing) return;
          closing = true;
          page.close().then(gone => {
            closing = false;
            if (!gone) onStay();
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
      isSeen: state.isSeen,
      move: state.move,
      progress: () => progress,
    };
    windows.push(entry);
    // Runs before the window is shown and before `new` returns, so the receiver knows the page
    // ahead of any load the program starts.
    onCreate(page);

    page.contents.on("page-title-updated", (_event, next) => {
      // The page's title becomes the window's unless a listener prevents it; `getTitle()` still
      // gives the old one during the event.
      const keep = preventable();
      emitter.emit("page-title-updated", keep, next, true);
      if (!keep.defaultPrevented) title = next;
    });
    const ready = () => {
      // Whichever comes first, success or failure, removes both listeners, so later loads do not
      // send `ready-to-show` again.
      page.contents.off("did-finish-load", ready);
      page.contents.off("did-fail-load", ready);
      if (!isWayland) emitter.emit("ready-to-show");
    };
    page.contents.on("did-finish-load", ready);
    page.contents.on("did-fail-load", ready);
    // Leaving out `show` shows the window. This stands after `entry` is made and listed, because
    // showing runs `onChange` and asks for the focus.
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
      getFocusedWindow: () => focused?.window ?? null,
      fromWebContents: (contents: WebContents) =>
        windows.find(({page}) => page.contents === contents)?.window ?? null,
      fromId: (id: number) => windows.find(entry => entry.id === id)?.window ?? null,
    }),
  );

  return {
    BrowserWindow,
    // This is the live list, which shrinks as windows close; copy it before closing windows in a
    // loop.
    all: (): readonly DesktopWindow[] => windows,
    /** Asks every window to close, and answers how many there were. */
    closeAll: () => {
      // A copy, because a window that goes during the loop is cut out of `windows` and the next
      // would be skipped. The number counts those asked, not those that closed.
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
        // Targets without an opener are the runtime's own pages and stay. A popup's id is noted
        // before the close is sent, so `admit` refuses its documents in the meantime.
        if (!openerId) return;
        popups.add(targetId);
        opening.tell("Target.closeTarget", {targetId});
      });
      // Sent after the handler is attached, since turning discovery on also reports the targets
      // that already exist.
      opening.tell("Target.setDiscoverTargets", {discover: true, filter: [{type: "page"}]});
    },
  };
}

export type Windows = ReturnType<typeof createWindows>;
