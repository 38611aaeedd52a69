import {roundedHexagonPath} from "#src/lib/people/emblems/emblem-glass.ts";
import {INK, lit, shaded} from "../colors.ts";
import {clipped, createPen} from "../pen.ts";
import {curve, each, ellipse, type Point} from "../shapes.ts";

/** The grounds and the frame cover the whole stage. Grounds are plain: specks would compete with the sprites. */
const pen = createPen(2.4);

/** The inside of the glass, inset to leave room for the outline, which gets relatively thicker in small emblems. */
const INSIDE = roundedHexagonPath(0.945, 13);

const LEFT: Point = [11, 268];
const RIGHT: Point = [339, 268];
const BACK: Point = [175, 172];
const FRONT: Point = [175, 364];

const between = (from: Point, to: Point, share: number, lift = 0): Point => [
  from[0] + (to[0] - from[0]) * share,
  from[1] + (to[1] - from[1]) * share - lift,
];

/** A wavy edge between two corners, like heaped sand. */
const edge = (from: Point, to: Point, ...lifts: number[]): Point[] =>
  lifts.map((lift, index) => between(from, to, (index + 1) / (lifts.length + 1), lift));

type Soil = {top: string; side: string};

function ground({top, side}: Soil, details: string): string {
  const back = [LEFT, ...edge(LEFT, BACK, 5, -2, 4), BACK, ...edge(BACK, RIGHT, 4, -3, 5), RIGHT];
  const front = [RIGHT, ...edge(RIGHT, FRONT, -3, 5, -2, 4), FRONT, ...edge(FRONT, LEFT, 4, -3, 5, -2), LEFT];
  const rim = curve(front);
  // The front edge continues from the end of the back edge.
  const surface = `${curve(back)}${rim.slice(rim.indexOf("C"))}Z`;
  const walls =
    pen.patch("M175 0L350 100L350 270L175 172Z", "#643188", 0.07) +
    pen.line("M175 4L175 172", lit(INK, 0.97), 1);
  const soilBehindGlass =
    pen.patch("M0 262L175 358L175 400L0 400Z", side) +
    pen.patch("M350 262L175 358L175 400L350 400Z", shaded(side, 0.24)) +
    pen.line("M4 282L175 381L346 282", shaded(side, 0.32), 0.9);
  return clipped(
    INSIDE,
    walls + soilBehindGlass + pen.patch(surface, top) + details + pen.line(rim, lit(top, 0.7), 1.3),
  );
}

const ripples = (color: string) =>
  each("110,244 240,232 186,284 98,284 262,296 170,222", (x, y) =>
    pen.line(`M${x - 15} ${y}q7.5 -5 15 0t15 0`, color, 1),
  );

const tuft = (x: number, y: number, color: string) =>
  pen.line(`M${x} ${y}l-5 -9M${x} ${y}l0 -12M${x} ${y}l5 -9`, color, 1.3);

export const GROUND_DRAWINGS: Readonly<Record<string, string>> = {
  "ground-beige-sand": ground({top: "#efd2a4", side: "#d9ae78"}, ripples("#dcb684")),
  "ground-white-sand": ground({top: "#fff6ea", side: "#eddccc"}, ripples("#ecd9c8")),
  "ground-yellow-sand": ground({top: "#ffe07a", side: "#f2b740"}, ripples("#f5c552")),
  "ground-grass": ground(
    {top: "#9ddb63", side: "#a9744a"},
    each("92,252 136,286 216,236 250,300 182,326 284,262 166,214", (x, y) => tuft(x, y, "#5ba845")) +
      each("116,266 232,262 196,296", (x, y) => pen.patch(ellipse(x, y, 4, 3), "#fffbe0")),
  ),
};

/** The cube's front edges and reflections, used only at larger sizes. */
export const FRAME_DRAWING =
  pen.patch("M34 138L66 157L66 250L34 231Z", "#ffffff", 0.3) +
  pen.patch("M76 163L86 169L86 262L76 256Z", "#ffffff", 0.3) +
  `<g opacity="0.3">${pen.line("M13 109L175 203L337 109M175 203L175 386", INK, 0.8)}</g>` +
  `<g opacity="0.85">${pen.line("M17 107L175 199L333 107M178 207L178 383", "#ffffff", 0.9)}</g>`;
