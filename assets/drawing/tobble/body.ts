import {ORANGE, YELLOW} from "../colors.ts";
import {createPen, glint} from "../pen.ts";
import {blob, curve, each, ellipse, type Point} from "../shapes.ts";

/** Tobbles are drawn on 128 × 128 units and stand on the line y = 112; a round frame may cut the corners. */
export const pen = createPen(4.6);

export type Build = {
  /** The top of the head. */
  top: number;
  /** Half the width at the eyes, and at the belly. */
  head: number;
  belly: number;
};

export const BUILDS = {
  round: {top: 35, head: 39, belly: 39},
  egg: {top: 33, head: 35, belly: 40},
  pear: {top: 34, head: 34, belly: 43},
  dumpling: {top: 42, head: 42, belly: 45},
  bean: {top: 32, head: 35, belly: 35},
  plum: {top: 38, head: 42, belly: 38},
} as const satisfies Record<string, Build>;

const FLOOR = 111;

export function bodyPath({top, head, belly}: Build): string {
  const height = FLOOR - top;
  const side = (sign: number): Point[] => [
    [64 + sign * head * 0.6, top + height * 0.09],
    [64 + sign * head * 0.96, top + height * 0.34],
    [64 + sign * belly, top + height * 0.64],
    [64 + sign * belly * 0.66, top + height * 0.93],
  ];
  return blob([[64, top], ...side(1), [64, FLOOR], ...side(-1).reverse()]);
}

export type Coat = {color: string; shade: string; belly: string};

export const YELLOW_COAT: Coat = {color: YELLOW, shade: "#f5b521", belly: "#fff6a8"};

export const COATS: readonly Coat[] = [
  YELLOW_COAT,
  {color: "#ffd028", shade: "#ee9a1c", belly: "#fff0a0"},
  {color: "#ffec6e", shade: "#f3c23c", belly: "#fffbd0"},
  {color: "#ffc21f", shade: "#e58a17", belly: "#ffe894"},
];

type Pattern = (coat: Coat, build: Build) => string;

export const lightBelly: Pattern = ({belly}, build) =>
  pen.patch(ellipse(60, 106, build.belly * 0.66, 24), belly);

/** Markings of the coat, cut off at the body's outline. */
export const PATTERNS: readonly Pattern[] = [
  () => "",
  () => "",
  lightBelly,
  ({shade}) =>
    each("36,92 46,102 90,96 82,105 30,76 97,78", (x, y, index) =>
      pen.patch(ellipse(x, y, 3.4 + (index % 2)), shade),
    ),
  ({belly}, {top}) =>
    pen.patch(
      blob([
        [10, 0],
        [118, 0],
        [112, top + 17],
        [88, top + 22],
        [72, top + 14],
        [56, top + 23],
        [38, top + 15],
        [20, top + 24],
      ]),
      belly,
    ),
  () => pen.patch(ellipse(83, 61, 15, 16), "#fffdf0"),
  ({shade}, {top}) =>
    [0, 1, 2]
      .map(stripe => pen.line(`M${52 + stripe * 12} ${top - 4}l0 ${stripe === 1 ? 17 : 13}`, shade, 1.3))
      .join(""),
  ({shade}) => pen.line(curve("10,92 40,101 64,103 88,101 118,92"), shade, 1.5),
];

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
  const x = 64 + side * (belly - 2);
  const outline: Point[] = lifted
    ? [
        [x - side * 8, 91],
        [x + side * 3, 85],
        [x + side * 13, 84],
        [x + side * 14, 91],
        [x + side * 6, 98],
        [x - side * 5, 101],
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

export const blush = (y: number, spread = 25) =>
  [-1, 1].map(side => pen.patch(ellipse(64 + side * spread, y, 5.6, 4.2), "#ff7b5e", 0.55)).join("");
