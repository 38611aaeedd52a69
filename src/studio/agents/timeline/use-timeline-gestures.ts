/*
 * Turns wheel, pinch and drag input over the timeline into changes of its view. The handlers write
 * into one pending record, the first write requests an animation frame, and flush then has
 * updateView run applyInput on the current view. The gesture and drag records live in refs, so
 * they survive renders without causing any. onPointerDown is returned for the caller to attach,
 * while moves and the end of a drag are heard on the window.
 */
import {type PointerEvent as ReactPointerEvent, useEffect, useRef, useState} from "react";
import {useEventListener} from "#src/lib/state/use-event-listener.ts";
import {
  panTo,
  setWindow,
  shownWindow,
  type TimelineView,
  zoomWindow,
} from "#src/lib/studio/agents/timeline-window.ts";
import type {TimelineScale} from "./use-timeline-scale.ts";

const WHEEL_GESTURE_GAP_MS = 150;
const WHEEL_LINE_PX = 16;
const FALLBACK_TRACK_HEIGHT_PX = 30;
const ZOOM_PER_PIXEL = 0.01;
const DRAG_THRESHOLD_PX = 4;
/** Zooming this close to the "now" line keeps following it. */
const NOW_LINE_REACH_PX = 12;

/** Input accumulated since the last frame. Positions are in pixels from the scale's left edge. */
interface PendingInput {
  /**
   * Logarithms add where factors multiply: 0.1 and 0.2 in one frame give Math.exp(0.3). x is the
   * pointer position of the last event.
   */
  zoom?: {readonly logFactor: number; readonly x: number};
  panPixels?: number;
  /**
   * A time, not a pixel position. It is counted from the start of the drag, so each move simply
   * replaces it.
   */
  dragStart?: number;
}

interface Drag {
  readonly pointerId: number;
  readonly originX: number;
  readonly windowStart: number;
  readonly msPerPixel: number;
  readonly threshold: number;
  isMoving: boolean;
}

function applyInput(
  from: TimelineView,
  {zoom, panPixels, dragStart}: PendingInput,
  width: number,
): TimelineView {
  // A drag sets an absolute start, so zoom and pan input from the same frame is discarded.
  if (dragStart !== undefined) return panTo(from, dragStart);
  let {window} = from;
  let keepsFollowing = false;
  if (zoom) {
    const {start, span} = shownWindow(from);
    // With start 0, span 1000, latest 900 and a width of 500, the line is at 450, so zooming at
    // 440 keeps following unless follow is "off".
    const nowX = ((from.latest - start) / span) * width;
    keepsFollowing = from.follow !== "off" && Math.abs(zoom.x - nowX) <= NOW_LINE_REACH_PX;
    window = zoomWindow(window, from.fit, Math.exp(zoom.logFactor), start + (zoom.x / width) * span);
  }
  // Uses the span after the zoom: 50 of 500 pixels at a span of 1000 shift the start by 100.
  // Without a window there is nothing to pan.
  if (window && panPixels) window = {...window, start: window.start + (panPixels / width) * window.span};
  return setWindow(from, window, keepsFollowing ? "keep" : undefined);
}

interface GestureOptions {
  /** Contains the axis and the rows. */
  readonly body: HTMLElement | null;
  readonly scale: TimelineScale;
  readonly view: TimelineView;
  readonly updateView: (change: (view: TimelineView) => TimelineView) => void;
}

/** Wheel, pinch and drag input, applied at most once per frame. */
export function useTimelineGestures({body, scale, view, updateView}: GestureOptions) {
  const [isDragging, setDragging] = useState(false);
  const pending = useRef<{input: PendingInput; frame: number}>(undefined);
  const wheel = useRef<{mode: "zoom" | "pan" | "none"; at: number}>({mode: "none", at: -Infinity});
  const drag = useRef<Drag>(undefined);
  // A width of 0 would become a divisor in applyInput.
  const enabled = scale.width > 0;

  useEffect(() => () => cancelAnimationFrame(pending.current?.frame ?? 0), []);

  function flush(): void {
    if (!pending.current) return;
    const {input, frame} = pending.current;
    // Cleared first, so that later input opens a new record. Cancelling matters when onPointerEnd
    // gets here before the frame has run.
    pending.current = undefined;
    cancelAnimationFrame(frame);
    updateView(current => applyInput(current, input, scale.width));
  }

  function nextFrameInput(): PendingInput {
    pending.current ??= {input: {}, frame: requestAnimationFrame(flush)};
    return pending.current.input;
  }

  function wheelMode(event: WheelEvent, x: number): "zoom" | "pan" | "none" {
    const isOverDetails = event.target instanceof Element && event.target.closest(".details-panel");
    // preventDefault has no effect on an event that is not cancelable, so such a scroll is left to
    // the browser.
    if (!event.cancelable || event.metaKey || isOverDetails || x < 0 || x > scale.width) return "none";
    // Browsers report a touchpad pinch as the wheel with Ctrl.
    if (event.ctrlKey) return "zoom";
    const isSideways = event.shiftKey || Math.abs(event.deltaX) > Math.abs(event.deltaY);
    return view.window && isSideways ? "pan" : "none";
  }

  function wheelUnit({deltaMode}: WheelEvent): number {
    if (deltaMode === WheelEvent.DOM_DELTA_PIXEL) return 1;
    if (deltaMode === WheelEvent.DOM_DELTA_LINE) return WHEEL_LINE_PX;
    return body?.querySelector(".trace-track")?.clientHeight || FALLBACK_TRACK_HEIGHT_PX;
  }

  function onWheel(event: Event): void {
    if (!(event instanceof WheelEvent) || !scale.element) return;
    const x = event.clientX - scale.element.getBoundingClientRect().left;
    // The first event decides for the whole gesture, so that a vertical scroll cannot drift into a pan.
    const continues = event.timeStamp - wheel.current.at < WHEEL_GESTURE_GAP_MS;
    // Events at 1000 and 1149 belong together; a gap of exactly 150 starts afresh. "none" is
    // remembered as well, so an ignored scroll stays ignored until it pauses.
    const mode = continues ? wheel.current.mode : wheelMode(event, x);
    wheel.current = {mode, at: event.timeStamp};
    if (mode === "none" || event.metaKey) return;
    event.preventDefault();
    const {deltaX, deltaY, shiftKey} = event;
    const unit = wheelUnit(event);
    const input = nextFrameInput();
    if (mode === "zoom")
      input.zoom = {logFactor: (input.zoom?.logFactor ?? 0) - ZOOM_PER_PIXEL * deltaY * unit, x};
    else {
      // With Shift held, a vertical wheel may arrive in either delta, so the larger one counts.
      const delta = shiftKey && Math.abs(deltaY) > Math.abs(deltaX) ? deltaY : deltaX;
      input.panPixels = (input.panPixels ?? 0) + delta * unit;
    }
  }

  function onPointerDown({button, target, pointerId, clientX}: ReactPointerEvent): void {
    if (!enabled || !view.window || button !== 0 || !(target instanceof Element)) return;
    if (!target.closest(".trace-track, .timeline-scale")) return;
    const isThumb = target.matches(".timeline-thumb");
    // The thumb moves with the pointer, while dragging a track pulls the content, so the window
    // goes the other way: with a span of 200 over 500 pixels, 100 pixels to the right move the
    // start by −40.
    drag.current = {
      pointerId,
      originX: clientX,
      windowStart: view.window.start,
      msPerPixel: (isThumb ? view.fit : -view.window.span) / scale.width,
      threshold: isThumb ? 0 : DRAG_THRESHOLD_PX,
      isMoving: false,
    };
  }

  function onPointerMove({pointerId, clientX}: PointerEvent): void {
    const {current} = drag;
    if (current?.pointerId !== pointerId) return;
    const distance = clientX - current.originX;
    if (!current.isMoving) {
      if (Math.abs(distance) <= current.threshold) return;
      current.isMoving = true;
      // Capturing also redirects the click that ends the drag away from the row.
      body?.setPointerCapture(pointerId);
      setDragging(true);
    }
    nextFrameInput().dragStart = current.windowStart + distance * current.msPerPixel;
  }

  function onPointerEnd({pointerId}: PointerEvent): void {
    if (drag.current?.pointerId !== pointerId) return;
    drag.current = undefined;
    flush();
    setDragging(false);
  }

  // passive: false lets onWheel call preventDefault; the window listeners keep a drag going
  // outside the body.
  useEventListener(body, "wheel", onWheel, {enabled, passive: false});
  useEventListener(window, "pointermove", onPointerMove, {enabled});
  useEventListener(window, "pointerup", onPointerEnd, {enabled});
  useEventListener(window, "pointercancel", onPointerEnd, {enabled});
  return {isDragging, onPointerDown};
}
