/*
 * Keeps a window's place and its four flags in memory and derives from them what the program can
 * ask. Each changing method updates this state first and then calls `onChange`, so whoever hears
 * of a change already reads the new values. The members are made to be spread into a
 * `BrowserWindow`, while `isSeen` and `move` are for the system's side.
 */
import type {BrowserWindow, BrowserWindowConstructorOptions, Rectangle} from "electron";

const FLAGS = {visible: false, minimized: false, maximized: false, fullScreen: false};

export interface WindowStateOptions {
  readonly options: BrowserWindowConstructorOptions;
  readonly workArea: () => Rectangle;
  /** Something changed, and the window sends these events about it. */
  readonly onChange: (...events: string[]) => void;
}

/** Where a window lies on the desk, and whether it is seen. No pixel of this exists but the page's own size. */
export function createWindowState({options, workArea, onChange}: WindowStateOptions) {
  const flags = {...FLAGS};
  const {x: left, y: top, width: room, height: tall} = workArea();
  const {width = 800, height = 600} = options;
  // A missing coordinate is centred in the work area: 800 by 600 on a desk of 1920 by 1080 at 0, 0
  // lies at x 560, y 240. A given 0 is kept.
  let normal: Rectangle = {
    width,
    height,
    x: options.x ?? left + Math.round((room - width) / 2),
    y: options.y ?? top + Math.round((tall - height) / 2),
  };

  // Makes a method that sets one flag. Setting the value it already has sends nothing, so a second
  // `hide()` is silent.
  const turn =
    (flag: keyof typeof FLAGS, value: boolean, ...events: string[]) =>
    () => {
      if (flags[flag] === value) return;
      flags[flag] = value;
      onChange(...events);
    };
  // `normal` is left alone while the window fills the work area, which is how `unmaximize` finds
  // the old place again.
  const bounds = () => (flags.maximized || flags.fullScreen ? workArea() : normal);

  return {
    // A minimized window still answers `isVisible` with true, but is not seen and cannot hold the
    // focus.
    isSeen: () => flags.visible && !flags.minimized,
    /** The user drags the window, or one of its edges. */
    move: (next: Partial<Rectangle>) => {
      const {x, y, width, height} = normal;
      normal = {...normal, ...next};
      // Dragging x from 560 to 10 sends `move` alone; pulling the left edge changes x and width
      // and sends both.
      const events = [];
      if (normal.x !== x || normal.y !== y) events.push("move");
      if (normal.width !== width || normal.height !== height) events.push("resize");
      onChange(...events);
    },
    members: {
      isVisible: () => flags.visible,
      isMinimized: () => flags.minimized,
      isMaximized: () => flags.maximized,
      isFullScreen: () => flags.fullScreen,
      getBounds: bounds,
      getNormalBounds: () => normal,
      showInactive: turn("visible", true, "show"),
      hide: turn("visible", false, "hide"),
      minimize: turn("minimized", true, "minimize"),
      restore: turn("minimized", false, "restore"),
      maximize: turn("maximized", true, "maximize", "resize"),
      unmaximize: turn("maximized", false, "unmaximize", "resize"),
      setFullScreen: (next: boolean) =>
        turn("fullScreen", next, next ? "enter-full-screen" : "leave-full-screen", "resize")(),
    } satisfies Partial<BrowserWindow>,
  };
}
