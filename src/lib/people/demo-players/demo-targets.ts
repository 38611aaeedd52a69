import {clamp} from "#src/lib/clamp.ts";
import {takeCodeUnits} from "#src/lib/text/text-limits.ts";

const LABEL_WIDTH_PX = 110;
const LABEL_HEIGHT_PX = 52;
const MIN_SURFACE_PX = 40;
/** Keeps pointers out of the title bar. */
const MIN_TOP_PX = 60;
const FILE_NAME_MAX_CHARS = 80;

const SURFACES = [
  {kind: "code", selector: ".cm-editor"},
  {kind: "preview", selector: ".browser-pane iframe"},
  {kind: "chat", selector: ".transcript-content"},
] as const;

/** In window pixels. */
export interface Point {
  readonly x: number;
  readonly y: number;
}

export interface DemoTarget {
  readonly kind: "code" | "preview" | "chat" | "workspace";
  /** The open file's name, for the code editor. */
  readonly label?: string;
  readonly target: Point;
}

/** A pointer movement. `start` is on the monotonic clock, and `bend` curves the path by that many pixels. */
export interface Glide {
  from: Point;
  to: Point;
  start: number;
  duration: number;
  bend: number;
}

/** Keeps a pointer's label inside the window. */
export const clampLabelPosition = ({x, y}: Point, width: number, height: number): Point => ({
  x: clamp(x, 0, Math.max(0, width - LABEL_WIDTH_PX)),
  y: clamp(y, 0, Math.max(0, height - LABEL_HEIGHT_PX)),
});

/** Smoothstep easing along a slight arc. */
export function pointOnDemoPath({from, to, start, duration, bend}: Glide, time: number): Point {
  const progress = clamp((time - start) / duration, 0, 1);
  const eased = progress ** 2 * (3 - 2 * progress);
  const arc = Math.sin(Math.PI * eased) * bend;
  return {x: from.x + (to.x - from.x) * eased + arc, y: from.y + (to.y - from.y) * eased - 0.6 * arc};
}

function openFileName(page: Document): string {
  const name = page.querySelector("#project-files [aria-current]");
  return takeCodeUnits(name?.textContent.trim() ?? "", FILE_NAME_MAX_CHARS);
}

/** A random point on the editor, the preview or the conversation, or else in the middle of the window. */
export function pickDemoTarget(page: Document, random: () => number): DemoTarget {
  const {clientWidth: width, clientHeight: height} = page.documentElement;
  const candidates = SURFACES.flatMap(({kind, selector}) =>
    [...page.querySelectorAll(selector)].flatMap(element => {
      const box = element.getBoundingClientRect();
      const isLarge = box.width > MIN_SURFACE_PX && box.height > MIN_SURFACE_PX;
      const isOnScreen = box.bottom > 0 && box.right > 0 && box.top < height && box.left < width;
      return isLarge && isOnScreen && getComputedStyle(element).visibility !== "hidden" ? [{kind, box}] : [];
    }),
  );
  const chosen = candidates[Math.floor(random() * candidates.length)];
  const box = chosen?.box ?? new DOMRect(0.2 * width, 0.2 * height, 0.6 * width, 0.6 * height);
  const within = (min: number, max: number) => min + (max - min) * (0.15 + random() * 0.6);
  const point = {
    x: within(Math.max(box.left, 0), Math.min(box.right, width)),
    y: within(Math.max(box.top, MIN_TOP_PX), Math.min(box.bottom, height)),
  };
  const kind = chosen?.kind ?? "workspace";
  return {
    kind,
    ...(kind === "code" && {label: openFileName(page)}),
    target: clampLabelPosition(point, width, height),
  };
}
