import type {Schedule} from "#shared/schedule.ts";
import {scheduleUnref} from "#shared/schedule-unref.ts";
import {isNonArrayObject} from "#shared/service/fields.ts";
import type {Rectangle} from "#shell/electron-types.ts";
import {replacePrivateFileSync} from "#shell/files/private-files.ts";
import {readSaved} from "#shell/files/saved-settings.ts";
import type {DisplayQuery, PlatformWindow} from "../platform-window.ts";
import {onceReadyToShow} from "../ready-to-show.ts";

const DEFAULT_SIZE = {width: 1265, height: 800};
const MINIMUM_SIZE = {width: 850, height: 600};
const SAVE_DEBOUNCE_MS = 150;

export interface Placement {
  readonly width: number;
  readonly height: number;
  readonly minWidth: number;
  readonly minHeight: number;
  /** Omitted to let the OS position the window. */
  readonly x?: number;
  readonly y?: number;
}

/**
 * Validates untrusted bounds and rounds them to whole pixels. Returns undefined if a field is missing or out
 * of range.
 */
export function acceptedBounds(value: unknown): Rectangle | undefined {
  if (!isNonArrayObject(value)) return undefined;
  const {x, y, width, height} = value;
  if (!isCoordinate(x) || !isCoordinate(y) || !isCoordinate(width) || !isCoordinate(height)) return undefined;
  return {x: Math.round(x), y: Math.round(y), width: Math.round(width), height: Math.round(height)};
}

const isCoordinate = (value: unknown): value is number =>
  typeof value === "number" && Math.abs(value) < 100_000;

/**
 * Fits a window into the work area of the current display that overlaps its saved bounds most. Without valid
 * bounds, it gets the default size on the primary display.
 */
export function fitBounds(saved: unknown, screen: DisplayQuery): Placement {
  const accepted = acceptedBounds(saved);
  const bounds = accepted && accepted.width >= 100 && accepted.height >= 100 ? accepted : undefined;

  let area = screen.getPrimaryDisplay().workArea;
  if (bounds)
    for (const {workArea} of screen.getAllDisplays())
      if (overlap(workArea, bounds) > overlap(area, bounds)) area = workArea;

  const minWidth = Math.min(MINIMUM_SIZE.width, area.width);
  const minHeight = Math.min(MINIMUM_SIZE.height, area.height);
  const {width: wantedWidth, height: wantedHeight} = bounds ?? DEFAULT_SIZE;
  const width = Math.min(area.width, Math.max(minWidth, wantedWidth));
  const height = Math.min(area.height, Math.max(minHeight, wantedHeight));
  const size = {width, height, minWidth, minHeight};
  if (!bounds) return size;
  return {
    ...size,
    x: Math.max(area.x, Math.min(bounds.x, area.x + area.width - width)),
    y: Math.max(area.y, Math.min(bounds.y, area.y + area.height - height)),
  };
}

function overlap(a: Rectangle, b: Rectangle): number {
  const width = Math.min(a.x + a.width, b.x + b.width) - Math.max(a.x, b.x);
  const height = Math.min(a.y + a.height, b.y + b.height) - Math.max(a.y, b.y);
  return Math.max(0, width) * Math.max(0, height);
}

export interface WindowStateOptions {
  readonly file: string;
  readonly screen: DisplayQuery;
  readonly schedule?: Schedule;
}

/** Persists the geometry of a single window. */
export function createWindowState({file, screen, schedule = scheduleUnref}: WindowStateOptions) {
  const saved = readSaved(file);

  function save(window: PlatformWindow): void {
    if (window.isDestroyed()) return;
    const bounds = acceptedBounds(window.getNormalBounds());
    if (!bounds) return;
    const state = {...bounds, maximized: window.isMaximized(), fullScreen: window.isFullScreen()};
    try {
      replacePrivateFileSync(file, JSON.stringify(state));
    } catch {
      // Not fatal: the next start uses the previous geometry.
    }
  }

  return {
    options: fitBounds(saved, screen),
    attach(window: PlatformWindow): void {
      let cancel = () => {};
      const saveSoon = () => {
        cancel();
        cancel = schedule(() => save(window), SAVE_DEBOUNCE_MS);
      };
      window.on("move", saveSoon);
      window.on("resize", saveSoon);
      window.on("maximize", saveSoon);
      window.on("unmaximize", saveSoon);
      window.on("enter-full-screen", saveSoon);
      window.on("leave-full-screen", saveSoon);
      window.on("close", () => {
        cancel();
        save(window);
      });
      window.on("closed", () => cancel());
      onceReadyToShow(window, () => {
        if (saved.maximized === true) window.maximize();
        if (saved.fullScreen === true) window.setFullScreen(true);
      });
    },
  };
}
