/*
 * Chooses the ticks of a time axis and words its times. timelineTicks takes the finest step whose
 * labels have room, lists the multiples of that step inside the window, then places labels from
 * left to right and leaves out those that do not fit. The step also sets the precision of the
 * text, so tickLabel needs the same step that produced the tick. positionText has no ticks and
 * derives a step from the span instead.
 */
import {formatElapsed, twoDigits} from "#src/lib/text/time.ts";
import type {TimelineWindow} from "./timeline-window.ts";

const SECOND = 1000;
const MINUTE = 60 * SECOND;
const HOUR = 60 * MINUTE;

/**
 * In milliseconds, and in ascending order: find relies on it to get the finest step that fits,
 * findLast to get the coarsest one allowed.
 */
const TICK_STEPS = [
  ...[10, 20, 50, 100, 200, 250, 500],
  ...[1, 2, 2.5, 5, 10, 15, 30].map(count => count * SECOND),
  ...[1, 2, 5, 10, 15, 30].map(count => count * MINUTE),
  ...[1, 2, 3, 6, 12].map(count => count * HOUR),
];
const MIN_TICK_SPACING_PX = 48;
const MIN_LABEL_GAP_PX = 12;

export interface TickLabel {
  readonly t: number;
  /** A fraction of the window. */
  readonly x: number;
  readonly text: string;
  readonly align: "start" | "center" | "end";
}

export interface TimelineTicks {
  readonly step: number;
  readonly ticks: readonly number[];
  readonly labels: readonly TickLabel[];
}

/** As precise as `step` requires. From an hour on, `clock` gives "1:02:05" instead of "1h 02m 05s". */
export function tickLabel(ms: number, step: number, clock = true): string {
  const time = Math.round(ms / step) * step;
  if (time === 0) return "0";
  const hours = Math.floor(time / HOUR);
  const minutes = Math.floor(time / MINUTE) % 60;
  const seconds = Math.floor(time / SECOND) % 60;
  if (step >= HOUR) return `${hours}h`;
  if (step >= MINUTE) return hours ? `${hours}h ${twoDigits(minutes)}m` : `${minutes}m`;
  if (time < SECOND) return `${time}ms`;
  // Just enough decimals to tell neighbouring ticks apart: none at 5000, one at 2500, two at 250.
  const digits = step % SECOND === 0 ? 0 : step % 100 === 0 ? 1 : 2;
  const fraction = ((time % SECOND) / SECOND).toFixed(digits).slice(1);
  if (time < MINUTE) return `${seconds}${fraction}s`;
  const rest = twoDigits(seconds) + fraction;
  if (time < HOUR) return `${minutes}m ${rest}s`;
  return clock ? `${hours}:${twoDigits(minutes)}:${rest}` : `${hours}h ${twoDigits(minutes)}m ${rest}s`;
}

/** "999ms", "1.5s", "1m 05s" */
export function durationText(ms: number): string {
  if (ms < SECOND) return `${Math.max(0, Math.round(ms))}ms`;
  if (ms < 10 * SECOND) return `${(ms / SECOND).toFixed(1)}s`;
  // Rounds to whole seconds first, so that 59_600 carries over to "1m 00s".
  return formatElapsed(Math.round(ms / SECOND) * SECOND);
}

export function positionText({start, span}: TimelineWindow, latest: number): string {
  // A span of 60_000 allows up to 6000 and gets the step 5000. Spans under 100 ms fall back to 10.
  const step = TICK_STEPS.findLast(candidate => candidate <= span / 10) ?? 10;
  const label = (ms: number) => tickLabel(ms, step, false);
  return `Showing ${label(start)} to ${label(start + span)} of ${durationText(latest)}`;
}

/** `measure` returns the width of a label in pixels. */
export function timelineTicks(
  {start, span}: TimelineWindow,
  width: number,
  measure: (text: string) => number,
): TimelineTicks {
  const pixels = (ms: number) => (ms * width) / span;
  const ticksAt = (step: number) => {
    // Ticks are multiples of the step, not offsets from the start, so they keep their times while
    // the window pans. A start of 1900 with a step of 2000 begins at 2000.
    const first = Math.ceil(start / step);
    const length = Math.floor((start + span) / step) - first + 1;
    return Array.from({length}, (_, index) => (first + index) * step);
  };
  const fits = (step: number) => {
    // Checked before the labels are built, as a tiny step in a long window would mean measuring a
    // huge number of them.
    if (pixels(step) < MIN_TICK_SPACING_PX) return false;
    const widths = ticksAt(step).map(t => measure(tickLabel(t, step)));
    return widths
      .slice(1)
      .every((next, i) => pixels(step) >= ((widths[i] ?? 0) + next) / 2 + MIN_LABEL_GAP_PX);
  };
  // Beyond the list, the step is a multiple of 12 hours no shorter than the span, which leaves two
  // ticks at most.
  const step = TICK_STEPS.find(fits) ?? Math.ceil(span / (12 * HOUR)) * 12 * HOUR;
  const ticks = ticksAt(step);

  const labels: TickLabel[] = [];
  let previousRight = -Infinity;
  for (const t of ticks) {
    const text = tickLabel(t, step);
    const x = pixels(t - start);
    const labelWidth = measure(text);
    const align = x < 0.5 ? "start" : width - x < 0.5 ? "end" : "center";
    const left = x - labelWidth * {start: 0, center: 0.5, end: 1}[align];
    // Labels aligned to an edge grow inwards, so only centred ones are tested.
    const overflows = align === "center" && (left < 0 || left + labelWidth > width);
    // The tick itself stays in `ticks`. previousRight is not moved, so the next label is compared
    // with the last one placed.
    if (overflows || left < previousRight + MIN_LABEL_GAP_PX) continue;
    labels.push({t, x: (t - start) / span, text, align});
    previousRight = left + labelWidth;
  }
  return {step, ticks, labels};
}
