/*
 * Keeps a window's simulated bounds and its visible, minimized, maximized and full-screen flags.
 * `setFlag` builds the methods that the window exposes; each changes one flag and passes the
 * matching event names to `onChange`, as `move` does for bounds. The owner applies the change and
 * emits the events.
 */
import type {BrowserWindow, BrowserWindowConstructorOptions, Rectangle} from "electron";

const FLAGS = {visible: false, minimized: false, maximized: false, fullScreen: false};

export interface WindowStateOptions {
  readonly options: BrowserWindowConstructorOptions;
  readonly workArea: () => Rectangle;
  /** Called after a change, with the events that the window should emit. */
  readonly onChange: (...events: string[]) => void;
}

/** A window's bounds and visibility. These are simulated; only the page's viewport size is real. */
export function createWindowState({options, workArea, onChange}: WindowStateOptions) {
  const flags = {...FLAGS};
  const {x: left, y: top, width: areaWidth, height: areaHeight} = workArea();
  const {width = 800, height = 600} = options;
  // Centred in the work area unless `x` or `y` is given: 800 by 600 in an area of 1920 by 1080 at
  // 0, 0 starts at 560, 240.
  let normal: Rectangle = {
    width,
    height,
    x: options.x ?? left + Math.round((areaWidth - width) / 2),
    y: options.y ?? top + Math.round((areaHeight - height) / 2),
  };

  const setFlag =
    (flag: keyof typeof FLAGS, value: boolean, ...events: string[]) =>
    () => {
      // Repeating a call changes nothing and emits nothing.
      if (flags[flag] === value) return;
      flags[flag] = value;
      onChange(...events);
    };
  // Maximizing leaves `normal` alone, so unmaximizing brings back the old bounds.
  const bounds = () => (flags.maximized || flags.fullScreen ? workArea() : normal);

  return {
    isOnScreen: () => flags.visible && !flags.minimized,
    /** Simulates the user moving or resizing the window. */
    move: (next: Partial<Rectangle>) => {
      const {x, y, width, height} = normal;
      normal = {...normal, ...next};
      // Only real differences are named: with `x` at 560, `move({x: 600})` gives `move` alone.
      // `onChange` runs even without events.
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
      showInactive: setFlag("visible", true, "show"),
      hide: setFlag("visible", false, "hide"),
      minimize: setFlag("minimized", true, "minimize"),
      restore: setFlag("minimized", false, "restore"),
      maximize: setFlag("maximized", true, "maximize", "resize"),
      unmaximize: setFlag("maximized", false, "unmaximize", "resize"),
      setFullScreen: (next: boolean) =>
        setFlag("fullScreen", next, next ? "enter-full-screen" : "leave-full-screen", "resize")(),
    } satisfies Partial<BrowserWindow>,
  };
}
