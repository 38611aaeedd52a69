/*
 * Turns a few proportions and colours into the SVG strings of a figure's torso, feet, wings and
 * cheeks. A Build sets the outline through bodyPath and a Coat gives the colours, while a Pattern
 * combines the two into markings meant for the inside argument of body. Paired parts sit on either
 * side of the centre line x = 64. Each drawing is a plain string, so the order in which a caller
 * joins them decides what covers what.
 */
import {ORANGE, YELLOW} from "../colors.ts";
import {createPen, glint} from "../pen.ts";
import {blob, curve, each, ellipse, type Point} from "../shapes.ts";

/** Tobbles use a 128 × 128 viewBox with their feet at y = 112. A round frame may crop the corners. */
export const pen = createPen(4.2);

export type Build = {
  /** The top of the head. */
  top: number;
  /** Half the width at the eyes, and at the belly. */
  head: number;
  /**
   * Also sets how far out the wings sit and how wide the light belly is, so a change here moves
   * more than the outline.
   */
  belly: number;
};

/**
 * The combination of as const and satisfies checks each entry against Build yet keeps the literal
 * key names for callers.
 */
export const BUILDS = {
  round: {top: 35, head: 39, belly: 40},
  egg: {top: 31, head: 36, belly: 39},
  pear: {top: 34, head: 36, belly: 43},
  dumpling: {top: 40, head: 43, belly: 45},
  bean: {top: 30, head: 35, belly: 35},
  plum: {top: 37, head: 43, belly: 39},
} as const satisfies Record<string, Build>;

const FLOOR = 111;

/**
 * Only top is a position; head and belly are half widths. For round, height is 111 - 35 = 76, so
 * the widest belly point lies at x = 64 ± 40, y = 35 + 76 * 0.64 = 83.64.
 */
export function bodyPath({top, head, belly}: Build): string {
  const height = FLOOR - top;
  const side = (sign: number): Point[] => [
    [64 + sign * head * 0.6, top + height * 0.09],
    [64 + sign * head * 0.96, top + height * 0.34],
    [64 + sign * belly, top + height * 0.64],
    [64 + sign * belly * 0.66, top + height * 0.93],
  ];
  // The left side is reversed so that the points run down the right and back up the left. Without
  // that the closed curve would cross itself.
  return blob([[64, top], ...side(1), [64, FLOOR], ...side(-1).reverse()]);
}

export type Coat = {color: string; shade: string; belly: string};

export const YELLOW_COAT: Coat = {color: YELLOW, shade: "#f5b521", belly: "#fff6a8"};

export const COATS: readonly Coat[] = [
  YELLOW_COAT,
  {color: "#ffee7d", shade: "#f3c63f", belly: "#fff8c6"},
  {color: "#ffc21f", shade: "#e58a17", belly: "#ffe894"},
];

type Pattern = (coat: Coat, build: Build) => string;

export const lightBelly: Pattern = ({belly}, build) =>
  pen.patch(ellipse(62, 106, build.belly * 0.68, 25), belly);

/**
 * The third number of each place is the radius. Places are fixed and ignore the build, so on
 * narrow builds a spot may run over the edge.
 */
const spots =
  (places: string): Pattern =>
  ({shade}) =>
    each(places, (x, y, radius) => pen.patch(ellipse(x, y, radius), shade));

/** Body markings, clipped to the outline. */
export const PATTERNS: readonly Pattern[] = [
  () => "",
  lightBelly,
  spots("27,72,6 36,90,7 30,106,5 52,106,6 100,70,7 94,92,6 78,104,7"),
  // A pale face, as owls have.
  ({belly}, {top}) =>
    pen.patch(ellipse(48, top + 31, 18, 17), belly) +
    pen.patch(ellipse(80, top + 31, 18, 17), belly) +
    pen.patch(ellipse(64, top + 46, 24, 15), belly),
  // A patch over one eye.
  (_, {top}) => pen.patch(ellipse(84, top + 28, 18, 19), "#fffdf0"),
  // Stripes that reach in from the sides.
  ({shade}, {top}) =>
    [24, 36, 48, 60]
      .map(drop =>
        pen.line(
          `M14 ${top + drop}L${38 - drop * 0.12} ${top + drop + 3}M114 ${top + drop}L${90 + drop * 0.12} ${top + drop + 3}`,
          shade,
          1.5,
        ),
      )
      .join(""),
  // The lower half dipped in a deeper colour.
  ({shade}) =>
    pen.patch(`${curve("10,86 24,90 36,84 50,91 64,85 78,91 92,84 104,90 118,86")}V130H10Z`, shade, 0.75),
];

/**
 * The highlight follows the upper left of the head and is joined after the form, so it lies on top
 * of the markings.
 */
export function body(build: Build, coat: Coat, inside: string): string {
  const path = bodyPath(build);
  const {top, head} = build;
  return (
    pen.form(path, coat.color, {depth: 1.7, shade: coat.shade, inside}) +
    glint(
      pen,
      curve([
        [64 - head * 0.74, top + 26],
        [64 - head * 0.6, top + 17],
        [64 - head * 0.36, top + 10],
      ]),
      "#ffffff",
      0.8,
    )
  );
}

export const feet = (y = 112) =>
  [49, 77]
    .map(x =>
      pen.form(
        `M${x - 10} ${y + 3}C${x - 10} ${y - 6} ${x + 10} ${y - 6} ${x + 10} ${y + 3}Q${x} ${y + 6} ${x - 10} ${y + 3}Z`,
        ORANGE,
        {depth: 0.6},
      ),
    )
    .join("");

/** A wing hanging at the side, or lifted to hold something. */
export function wing({belly}: Build, coat: Coat, side: -1 | 1, lifted: boolean): string {
  // The side's sign mirrors every x offset. The inner points reach back over the body, which hides
  // the joint: with belly 40 on the right, x is 102 and a hanging wing starts at 96.
  const x = 64 + side * (belly - 2);
  const outline: Point[] = lifted
    ? [
        [x - side * 11, 90],
        [x, 84],
        [x + side * 9, 82],
        [x + side * 11, 89],
        [x + side * 4, 97],
        [x - side * 8, 101],
      ]
    : [
        [x - side * 6, 80],
        [x + side * 4, 85],
        [x + side * 9, 96],
        [x + side * 4, 102],
        [x - side * 6, 98],
      ];
  return pen.form(blob(outline), coat.color, {depth: 0.8, shade: coat.shade});
}

export const blush = (y: number) =>
  [-1, 1].map(side => pen.patch(ellipse(64 + side * 26, y, 6, 4.4), "#ff7b5e", 0.6)).join("");
