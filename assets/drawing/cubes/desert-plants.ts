/*
 * Builds the cacti and the devil ivy as SVG markup once, when the module loads. Layers are joined
 * back to front, starting with the ground shadow, so the order of the strings decides what covers
 * what. Pads and leaves are drawn around 0,0 and then put in place with moved.
 */
import {lit, mix} from "../colors.ts";
import {moved} from "../pen.ts";
import {blob, curve, each, ellipse, polygon, starPoints} from "../shapes.ts";
import {pen, shadow} from "./ground-things.ts";
import {GREEN} from "./plants.ts";

const CACTUS = "#4fbf7b";
const DEEP = "#1c7f66";

const blossom = (x: number, y: number, color: string, size = 6) =>
  pen.form(polygon(starPoints(x, y, size, size * 0.62, 6), 1.5), color, {depth: 0}) +
  pen.patch(ellipse(x, y, size * 0.3), "#ffe233");

/** Cactus spines as short light strokes. */
const ticks = (places: string) =>
  each(places, (x, y) => pen.line(`M${x - 2} ${y - 2}L${x} ${y}L${x + 2} ${y - 2}`, "#eaffda", 0.55));

function bunnyEars(): string {
  const pad = (x: number, y: number, width: number, height: number, turn: number) => {
    // Places are fractions of the pad's radii, so the dots spread with its size: 0.42,0.05 on the
    // 23 by 30 pad lands at 9.66,1.5. Fractions within the unit circle keep the centres inside the
    // outline.
    const dots = each("-0.4,-0.1 0.1,-0.45 0.42,0.05 0,0.1 -0.3,0.5 0.28,0.52", (dx, dy) =>
      pen.patch(ellipse(dx * width, dy * height, 1.7), "#f2ffd9"),
    );
    return moved(
      pen.form(ellipse(0, 0, width, height), CACTUS, {shade: DEEP, depth: 1.4, inside: dots}),
      x,
      y,
      {turn},
    );
  };
  // The large pad comes after the two upper ones, to cover their lower ends: it starts at y 71,
  // and the left pad reaches down to about 76.
  return (
    shadow(52) +
    pad(22, 54, 13, 23, -20) +
    pad(59, 58, 12, 20, 22) +
    pad(40, 101, 23, 30, 0) +
    blossom(14, 33, "#ff7b99")
  );
}

function saguaro(): string {
  const arm = (path: string) => pen.tube(path, CACTUS, 4.6);
  // The arms start at x 30 and 50, inside the trunk's 27 to 53, and are drawn first so that the
  // trunk hides their ends. The last two spines sit on the arms and the blossom on the trunk's top
  // at y 27, so these places must move together.
  return (
    shadow(52) +
    arm("M30 98L20 98Q11 98 11 88L11 74") +
    arm("M50 84L60 84Q69 84 69 74L69 58") +
    pen.form("M27 130L27 42C27 22 53 22 53 42L53 130Q40 136 27 130Z", CACTUS, {
      shade: DEEP,
      depth: 2,
      inside: pen.line("M35 36L35 130M45 36L45 130", DEEP, 0.7),
    }) +
    ticks("40,52 40,72 40,92 40,112 11,82 69,68") +
    blossom(40, 27, "#ff7b99", 8)
  );
}

function miniSaguaro(): string {
  return (
    shadow(46) +
    pen.tube("M46 112L56 112Q62 112 62 106L62 98", CACTUS, 3.8) +
    pen.form("M26 130L26 92C26 72 52 72 52 92L52 130Q39 136 26 130Z", CACTUS, {
      shade: DEEP,
      depth: 1.8,
      inside: pen.line("M34 84L34 130M44 84L44 130", DEEP, 0.7),
    }) +
    ticks("39,96 39,112 62,106") +
    blossom(39, 76, "#ffb02e", 8.5)
  );
}

function parodia(): string {
  const body = ellipse(40, 104, 31, 28);
  // Bends the ribs outwards like lines on a globe: 22 gives x 47.7 at the top, 67.5 in the middle
  // and 53.2 at the bottom, while 0 gives a straight rib.
  const ribs = [-22, -11, 0, 11, 22]
    .map(bend =>
      pen.line(
        curve([
          [40 + bend * 0.35, 76],
          [40 + bend * 1.25, 104],
          [40 + bend * 0.6, 132],
        ]),
        DEEP,
        0.8,
      ),
    )
    .join("");
  return (
    shadow(66) +
    pen.form(body, CACTUS, {shade: DEEP, depth: 2.4, inside: ribs}) +
    ticks("26,94 26,112 40,100 40,118 54,94 54,112") +
    blossom(26, 78, "#ffb02e", 8) +
    blossom(54, 78, "#ffb02e", 8) +
    blossom(40, 73, "#ff7b3d", 10)
  );
}

/** A trailing plant with heart-shaped leaves, splashed with yellow. */
function devilIvy(): string {
  const leaf = (x: number, y: number, turn: number, scale: number, color: string) =>
    moved(
      pen.form("M0 -20C8 -14 18 -6 17 4C16 13 5 13 0 7C-5 13 -16 13 -17 4C-18 -6 -8 -14 0 -20Z", color, {
        shade: mix(color, DEEP, 0.5),
        inside:
          pen.patch(blob("3,-12 12,-2 9,5 4,-2"), "#f6ec8a") +
          pen.patch(blob("-12,0 -6,-4 -7,6"), "#f6ec8a") +
          pen.line("M0 8L0 -15", lit(color, 0.6), 0.5),
      }),
      x,
      y,
      {turn, scale},
    );
  // The two middle leaves come last and lie over the stem and the side leaves.
  return (
    shadow(62) +
    pen.tube(curve("40,130 30,100 44,70 36,40"), GREEN.deep, 0.9) +
    leaf(23, 112, -58, 0.95, GREEN.deep) +
    leaf(58, 110, 58, 0.95, GREEN.deep) +
    leaf(22, 80, -46, 0.95, GREEN.light) +
    leaf(58, 76, 44, 0.95, GREEN.deep) +
    leaf(40, 44, 4, 1.05, GREEN.light) +
    leaf(40, 106, -4, 1.05, GREEN.light)
  );
}

/** Plants that are not animated. */
export const STURDY_PLANT_DRAWINGS: Readonly<Record<string, string>> = {
  "bunny-ears-cactus": bunnyEars(),
  "saguaro-cactus": saguaro(),
  "mini-saguaro-cactus": miniSaguaro(),
  "parodia-cactus": parodia(),
  "devil-ivy": devilIvy(),
};
