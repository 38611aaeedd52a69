import {clamp} from "#src/lib/clamp.ts";

/** Zooming, panning and following as pure transitions of a `TimelineView`. Times are in milliseconds. */

export interface TimelineWindow {
  readonly start: number;
  readonly span: number;
}

/** How the window keeps up with a live run: by jumping ahead, by widening, or not at all. */
export type FollowMode = "page" | "grow" | "off";

/** "keep" leaves the follow mode as it is. Without a hint, the new window's position decides. */
export type FollowHint = "page" | "grow" | "keep";

export interface TimelineAxis {
  readonly fit: number;
  readonly latest: number;
  readonly active: boolean;
}

export interface TimelineView extends TimelineAxis {
  /** Null shows the whole run. */
  readonly window: TimelineWindow | null;
  readonly follow: FollowMode;
}

const FOLLOW_TRIGGER = 0.95;
/** The fraction at the end of a window that counts as "at the latest activity". */
const LIVE_EDGE = 0.1;

export const minimumSpan = (fit: number): number => Math.min(1000, fit);

export const shownWindow = ({window, fit}: Pick<TimelineView, "window" | "fit">): TimelineWindow =>
  window ?? {start: 0, span: fit};

export const initialView = (axis: TimelineAxis): TimelineView => ({
  ...axis,
  window: null,
  follow: axis.active ? "page" : "off",
});

/** Returns its input when that is already valid, and null when it covers the whole run. */
export function clampWindow(window: TimelineWindow | null, fit: number): TimelineWindow | null {
  if (!window) return null;
  const span = Math.max(window.span, minimumSpan(fit));
  if (span >= fit) return null;
  const start = clamp(window.start, 0, fit - span);
  return start === window.start && span === window.span ? window : {start, span};
}

/** The time `anchor` keeps its place on screen. */
export function zoomWindow(
  window: TimelineWindow | null,
  fit: number,
  factor: number,
  anchor: number,
): TimelineWindow | null {
  const from = shownWindow({window, fit});
  const span = clamp(from.span / factor, minimumSpan(fit), fit);
  return clampWindow({start: anchor - ((anchor - from.start) * span) / from.span, span}, fit);
}

export function setWindow(
  view: TimelineView,
  requested: TimelineWindow | null,
  hint?: FollowHint,
): TimelineView {
  const {window: current, fit, latest, active} = view;
  const keepsFollowing = hint === "keep" ? view.follow !== "off" : hint !== undefined;
  let window = clampWindow(requested, fit);
  if (window && active && !keepsFollowing) {
    // A live axis extends into the future, where there is nothing to see.
    const limit = Math.max(latest + LIVE_EDGE * window.span, current ? current.start + current.span : 0);
    window = clampWindow({span: window.span, start: Math.min(window.start, limit - window.span)}, fit);
  }
  if (window?.start === current?.start && window?.span === current?.span) window = current;

  if (!active) return {...view, window, follow: "off"};
  if (hint === "keep" || (!hint && window === current)) return {...view, window};
  const {start, span} = shownWindow({window, fit});
  const isAtLiveEdge = latest >= start + (1 - LIVE_EDGE) * span && latest <= start + span;
  return {...view, window, follow: hint ?? (isAtLiveEdge ? "page" : "off")};
}

function followLatest({window, follow, fit, latest}: TimelineView): TimelineWindow | null {
  if (!window || follow === "off") return window;
  const {start} = window;
  let {span} = window;
  const isPast = () => latest > start + FOLLOW_TRIGGER * span;
  if (!isPast()) return window;
  if (follow === "page") return clampWindow({start: latest - span / 2, span}, fit);
  while (isPast() && span < fit) span *= 2;
  return clampWindow({start, span}, fit);
}

/** Brings the view up to date with the run. Returns its input when the axis has not changed. */
export function withAxis(view: TimelineView, axis: TimelineAxis): TimelineView {
  if (view.fit === axis.fit && view.latest === axis.latest && view.active === axis.active) return view;
  const window = clampWindow(view.window, axis.fit);
  const follow = !axis.active ? "off" : !view.active && !window ? "page" : view.follow;
  const next: TimelineView = {...axis, window, follow};
  return axis.latest === view.latest ? next : {...next, window: followLatest(next)};
}

/** The zoom of the keys and buttons: around the latest activity while following, otherwise around the middle. */
export function zoomBy(view: TimelineView, factor: number): TimelineView {
  const {start, span} = shownWindow(view);
  const anchor = view.follow === "off" ? start + span / 2 : view.latest;
  return setWindow(view, zoomWindow(view.window, view.fit, factor, anchor), "keep");
}

/** Moves the window, if there is one, keeping its span. */
export function panTo(view: TimelineView, start: number, hint?: FollowHint): TimelineView {
  return view.window ? setWindow(view, {start, span: view.window.span}, hint) : view;
}

export function zoomToRow(
  view: TimelineView,
  start: number,
  duration: number,
  isRunning: boolean,
): TimelineView {
  const span = Math.max(minimumSpan(view.fit), (isRunning ? 2 : 1.2) * duration);
  return isRunning
    ? setWindow(view, {start: start - 0.1 * duration, span}, "grow")
    : setWindow(view, {start: start + (duration - span) / 2, span});
}

/** In spans. */
const SLIDER_STEPS = new Map([
  ["ArrowLeft", -0.1],
  ["ArrowDown", -0.1],
  ["ArrowRight", 0.1],
  ["ArrowUp", 0.1],
  ["PageDown", -1],
  ["PageUp", 1],
]);

/** Returns undefined for a key that the position slider does not handle. */
export function applySliderKey(view: TimelineView, key: string): TimelineView | undefined {
  const {start, span} = shownWindow(view);
  if (key === "Home") return panTo(view, 0);
  if (key === "End") return view.active ? panTo(view, view.latest - span / 2, "page") : panTo(view, view.fit);
  const step = SLIDER_STEPS.get(key);
  return step === undefined ? undefined : panTo(view, start + step * span);
}
