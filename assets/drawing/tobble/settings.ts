/*
 * Builds backgrounds for 128 × 128 pictures out of plain shapes. Small helpers turn coordinates
 * into SVG strings, and `setting` stacks these on a wall of one colour, each layer covering those
 * before it. The layers' markup is made once, when the module loads; `draw` only adds the wall and
 * joins them. The colour also matters outside the drawing, where clothes are chosen to stand out
 * from it.
 */
import {createPen} from "../pen.ts";
import {blob, box, curve, each, ellipse, polygon, starPoints} from "../shapes.ts";

/** A background. It has no outlines, so that the figure stands out. */
export type Setting = {color: string; draw: () => string};

const brush = createPen(4);
/**
 * Reaches from −4 to 132, four units past the picture on each side, so that no gap shows at the
 * edges.
 */
const wall = (color: string) => brush.patch(box(-4, -4, 136, 136), color);
/**
 * The upper edge is a shallow arch. At the default height it lies at y = 100 at both ends and at y
 * = 96 in the middle, because the curve goes only halfway to its control point at 92. A tobble's
 * ground line is placed at y = 119, well inside the floor.
 */
const floor = (color: string, height = 100) =>
  brush.patch(`M-4 ${height}Q64 ${height - 8} 132 ${height}L132 132L-4 132Z`, color);
/**
 * `places` lists points as x,y pairs separated by spaces, with one dot for each.
 */
const dots = (color: string, radius: number, places: string) =>
  each(places, (x, y) => brush.patch(ellipse(x, y, radius), color));
/**
 * Each place has a third number, the outer radius. The inner radius follows from it: 6 gives 2.16.
 */
const stars = (color: string, places: string) =>
  each(places, (x, y, size) => brush.patch(polygon(starPoints(x, y, size, size * 0.36, 4)), color));
/**
 * The point (`x`, `y`) is the left end of the flat base, which is 3.6 × `size` wide: size 7 at x =
 * 10 ends at 35.2. The three arcs must lead back to that point: −0.5 − 2 − 1.1 = −3.6 across, and
 * −1.7 − 0.5 + 2.2 = 0 down. `size` must be positive, because literal minus signs stand before
 * some of its multiples.
 */
const cloud = (x: number, y: number, size: number, color = "#ffffff") =>
  brush.patch(
    `M${x} ${y}h${size * 3.6}a${size * 0.9} ${size * 0.9} 0 0 0 -${size * 0.5} -${size * 1.7}a${size * 1.1} ${size * 1.1} 0 0 0 -${size * 2} -${size * 0.5}a${size} ${size} 0 0 0 -${size * 1.1} ${size * 2.2}Z`,
    color,
  );

/**
 * Used in turn: with seven pieces and five colours, the sixth piece takes the first colour again.
 */
const CONFETTI = ["#ffe233", "#ffffff", "#5edbc4", "#ff7b99", "#81d8ff"];

const setting = (color: string, ...layers: string[]): Setting => ({
  color,
  // The wall must come first, or it would hide the layers.
  draw: () => wall(color) + layers.join(""),
});

/**
 * A tobble's combination selects an entry by position, so adding, removing or moving one gives
 * existing numbers other backgrounds. A new `color` also changes which clothes may be picked in
 * front of it. In the last entry, turns divisible by 20 select the lighter leaf: 20 and 200 do,
 * while 70, 130 and 250 do not.
 */
export const SETTINGS: readonly Setting[] = [
  // Beach
  setting(
    "#81d8ff",
    cloud(10, 40, 7, "#c9efff"),
    cloud(92, 28, 6, "#c9efff"),
    brush.patch(box(-4, 82, 136, 40), "#4fb9ec"),
    floor("#ffe2a3"),
  ),
  // Meadow
  setting(
    "#bfefff",
    brush.patch(ellipse(24, 112, 58, 38), "#9ad867"),
    floor("#7cc956", 98),
    dots("#fffbe0", 2.6, "14,108 112,104 102,116 24,118"),
  ),
  // Night
  setting("#643188", stars("#ffe98a", "18,42,6 108,30,7 94,60,4 30,18,4 116,70,4"), floor("#4a2169")),
  // Sunset
  setting(
    "#ffb896",
    brush.patch(ellipse(64, 66, 50), "#ffd9a8"),
    brush.patch(box(-4, 92, 136, 50), "#ff7b99"),
    brush.line("M6 104h26M92 100h28M80 112h34M14 118h20", "#ffb3c4", 0.8),
  ),
  // Cloud bank
  setting(
    "#ff9db3",
    cloud(6, 46, 8, "#ffc5d2"),
    cloud(88, 36, 8, "#ffc5d2"),
    brush.patch(blob("-10,108 10,94 34,100 60,92 90,99 114,92 138,106 138,138 -10,138"), "#fff1f4"),
  ),
  // Lagoon
  setting(
    "#5edbc4",
    dots("#a9f0e3", 5, "16,40 110,52 102,24"),
    dots("#a9f0e3", 3, "24,58 116,36 30,24"),
    floor("#f7e3b2"),
  ),
  // Snow
  setting(
    "#8081ff",
    dots("#ffffff", 2.6, "14,30 32,14 98,18 114,44 16,62 110,74 88,36 38,40"),
    floor("#f4f5ff"),
  ),
  // Sunrays
  setting(
    "#ffe7b8",
    Array.from(
      {length: 8},
      (_, ray) => `<path d="M64 84L50 -44L78 -44Z" transform="rotate(${ray * 45} 64 84)" fill="#ffd08a"/>`,
    ).join(""),
    floor("#ff9d5c"),
  ),
  // Hills
  setting(
    "#dcf2a0",
    brush.patch(ellipse(104, 112, 50, 42), "#a8d65c"),
    brush.patch(ellipse(16, 116, 46, 34), "#bfe070"),
    floor("#86bf4f"),
  ),
  // Confetti
  setting(
    "#c594ff",
    each(
      "14,36,20 30,16,60 100,20,30 114,44,70 18,66,110 112,72,15 86,10,140",
      (x, y, turn, index) =>
        `<rect x="${x - 4}" y="${y - 2}" width="8" height="4" rx="1" transform="rotate(${turn} ${x} ${y})" fill="${CONFETTI[index % CONFETTI.length]}"/>`,
    ),
    floor("#a26be4"),
  ),
  // Deep sea
  setting(
    "#3c7fc4",
    brush.line(curve("12,110 18,90 10,72 17,52"), "#2c649f", 2.2),
    brush.line(curve("114,110 108,92 117,74 110,58"), "#2c649f", 2.2),
    dots("#8fc2f2", 3.6, "26,34 102,36 96,18"),
    floor("#2c649f"),
  ),
  // Desert
  setting(
    "#ffe0b0",
    brush.patch(ellipse(100, 30, 13), "#ffb04d"),
    brush.patch(ellipse(22, 112, 56, 30), "#f7b26a"),
    floor("#ee9450"),
  ),
  // Rain
  setting(
    "#a9c3dc",
    brush.line(
      "M14 18l-4 12M38 8l-4 12M100 12l-4 12M118 34l-4 12M16 52l-4 12M112 66l-4 12M86 26l-3 9",
      "#e3f0fb",
      0.8,
    ),
    floor("#7b99b8"),
    brush.patch(ellipse(64, 114, 50, 7), "#a9d6f5"),
  ),
  // Café
  setting(
    "#bff0e4",
    brush.patch(box(-4, 60, 136, 6), "#97dccb"),
    brush.patch(box(-4, 98, 136, 34), "#fffdf6"),
    brush.patch(
      [0, 1, 2]
        .flatMap(row =>
          [0, 1, 2, 3, 4, 5].map(tile => box(tile * 24 - 6 + (row % 2) * 12, 98 + row * 10, 12, 10)),
        )
        .join(""),
      "#ff9db3",
    ),
  ),
  // Stage
  setting(
    "#8f1d3b",
    brush.patch("M64 -10L110 132L18 132Z", "#b13a58"),
    brush.patch("M-4 -4L22 -4Q22 60 6 100L-4 100Z", "#d44a62"),
    brush.patch("M132 -4L106 -4Q106 60 122 100L132 100Z", "#d44a62"),
    floor("#e0a46a", 102),
  ),
  // Forest
  setting(
    "#9fdcc0",
    ...[6, 30, 98, 122].map((x, index) =>
      brush.patch(
        polygon(
          [
            [x, 28 + (index % 2) * 12],
            [x + 20, 106],
            [x - 20, 106],
          ],
          3,
        ),
        index % 2 ? "#3f9f78" : "#2f8566",
      ),
    ),
    floor("#5cb87c"),
  ),
  // Moon
  setting(
    "#2f2259",
    stars("#ffffff", "16,30,5 112,58,5 36,12,4 18,70,3.5"),
    brush.patch(ellipse(104, 26, 11), "#ff9d7a"),
    `<ellipse cx="104" cy="26" rx="19" ry="4" fill="none" stroke="#ffe0a8" stroke-width="2.600" transform="rotate(-18 104 26)"/>`,
    floor("#b9b3d6"),
    dots("#9c95bf", 5, "18,112 110,108"),
  ),
  // Blossom
  setting(
    "#ffe0e9",
    brush.line(curve("-4,20 22,18 44,6"), "#b57a6a", 1.5),
    dots("#ff9fba", 6, "14,18 30,10 24,26 42,10"),
    dots("#ff9fba", 2.8, "104,34 114,62 14,60 92,16"),
    floor("#ffb3c7"),
  ),
  // Drawing board
  setting(
    "#cfe3f8",
    brush.line(
      Array.from({length: 8}, (_, step) => `M${step * 18} 0V128M0 ${step * 18}H128`).join(""),
      "#f2f8ff",
      0.5,
    ),
    floor("#81a8ff"),
  ),
  // Autumn
  setting(
    "#e2734a",
    each(
      "16,34,20 108,28,70 116,64,130 14,68,200 88,12,250",
      (x, y, turn) =>
        `<path d="M0 -7C7 -3 7 4 0 8C-7 4 -7 -3 0 -7Z" transform="translate(${x} ${y}) rotate(${turn})" fill="${turn % 20 ? "#b8442f" : "#ffc56b"}"/>`,
    ),
    floor("#b8503a"),
  ),
];
