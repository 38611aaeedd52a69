/*
 * Builds the plants as SVG strings from tapering blades, frilled straps, tubes and one reusable
 * split leaf. Most leaves follow a spine, a list of points with a width at each, given as an array
 * or as text in the form "x,y,width". Darker leaves are generally painted first and lighter ones
 * over them, which gives depth without extra shading. Kelp and algae take their two tones as a
 * parameter, so the same drawing serves green plants and the coloured families in the table at the
 * end.
 */
import {lit, mix} from "../colors.ts";
import {moved} from "../pen.ts";
import {blob, curve, each, ellipse, type Point, pointsOf, ribbon, type Spine, spineOf} from "../shapes.ts";
import {pen, shadow} from "./ground-things.ts";
import {type Hue, hueFamily} from "./hues.ts";

/** The light and dark tones of a leaf. */
export type Leaf = {light: string; deep: string};

export const GREEN: Leaf = {light: "#72cc5e", deep: "#2f9a5c"};
const TEAL_GREEN: Leaf = {light: "#4cc79a", deep: "#1f8f7c"};
/**
 * Leaves shade towards a dark blue-green instead of the pen's default, which holds for coloured
 * kelp as well.
 */
const shade = (color: string) => mix(color, "#124b46", 0.38);

/** A blade with its middle vein. */
function blade(spine: Spine, color: string, vein = true): string {
  // Drops the width from each point and leaves out the last one, so the vein stops short of the
  // tip. A spine of four points gives a vein through the first three.
  const middle = spineOf(spine)
    .slice(0, -1)
    .map(([x, y]): Point => [x, y]);
  return pen.form(ribbon(spine), color, {
    shade: shade(color),
    depth: 1.2,
    inside: vein ? pen.line(curve(middle), lit(color, 0.5), 0.6) : "",
  });
}

function grass(width: number): string {
  // Turns a share of the width into an x around the centre 40: a share of -0.5 is 28 for width 24
  // and 22 for width 36. Only the spread changes, while height and blade thickness stay the same.
  const reach = (share: number) => 40 + share * width;
  return (
    shadow(width * 1.1 + 22) +
    blade(
      [
        [reach(-0.3), 131, 8],
        [reach(-0.55), 108, 9],
        [reach(-0.95), 88, 2],
      ],
      GREEN.deep,
      false,
    ) +
    blade(
      [
        [reach(0.3), 131, 8],
        [reach(0.55), 106, 9],
        [reach(0.95), 84, 2],
      ],
      GREEN.deep,
      false,
    ) +
    blade(
      [
        [reach(-0.15), 131, 9],
        [reach(-0.3), 98, 10],
        [reach(-0.5), 64, 2],
      ],
      GREEN.light,
      false,
    ) +
    blade(
      [
        [reach(0.2), 131, 9],
        [reach(0.25), 96, 10],
        [reach(0.55), 58, 2],
      ],
      GREEN.light,
      false,
    ) +
    blade(
      [
        [reach(0), 133, 10],
        [reach(0.02), 104, 11],
        [reach(-0.05), 50, 2],
      ],
      lit(GREEN.light, 0.25),
      false,
    ) +
    blade(
      [
        [reach(-0.45), 132, 7],
        [reach(-0.7), 118, 8],
        [reach(-1), 108, 2],
      ],
      GREEN.light,
      false,
    ) +
    blade(
      [
        [reach(0.45), 132, 7],
        [reach(0.7), 118, 8],
        [reach(1), 106, 2],
      ],
      GREEN.light,
      false,
    )
  );
}

/** Long straps with frilled edges on a short stalk. */
function kelp({light, deep}: Leaf): string {
  // `foot` is the x at the ground, `lean` the sideways drift up to the tip and `top` the y of the
  // tip.
  const strap = (foot: number, lean: number, top: number, width: number, color: string) => {
    const steps = 12;
    // The strap sways in about one full wave, since 6.3 is close to 2π. The swing is multiplied by
    // `rise`, so it is zero at the foot and at most 5.5 units at the tip. `lean` also shifts the
    // phase, so the straps do not sway in step.
    const spine = Array.from({length: steps + 1}, (_, step): Point => {
      const rise = step / steps;
      return [foot + lean * rise + Math.sin(rise * 6.3 + lean) * 5.5 * rise, 127 - (127 - top) * rise];
    });
    const side = (sign: number): Point[] =>
      spine.slice(2, -1).map(([x, y], step) => {
        // Wide and narrow points alternate, and the two sides are offset by one step, so a bulge
        // on the left faces a dent on the right.
        const frill = (step + (sign > 0 ? 1 : 0)) % 2 ? 0.34 : 0.56;
        // The factor widens the strap out of its stalk: 0.55, 0.71, 0.87, then 1. For width 20 the
        // first left point is 20 × 0.56 × 0.55 = 6.2 units from the spine.
        return [x + sign * width * frill * Math.min(1, 0.55 + step * 0.16), y];
      });
    const stalk = (sign: number): Point => [foot + sign * 2.6, 127];
    // Goes round the strap once: across the stalk, up the left side, over the tip and down the
    // right. Without the reversal the outline would cross itself. The spine has 13 points, so the
    // fallback for the tip only satisfies the type.
    const outline = blob(
      [stalk(1), stalk(-1), ...side(-1), spine.at(-1) ?? stalk(1), ...side(1).reverse()],
      0.9,
    );
    return pen.form(outline, color, {
      shade: shade(color),
      depth: 1,
      inside: pen.line(curve(spine.slice(1, -1)), lit(color, 0.45), 0.8),
    });
  };
  // The base comes last to cover the three stalk ends at y = 127.
  return (
    shadow(44) +
    strap(46, 19, 40, 17, deep) +
    strap(34, -19, 58, 16, deep) +
    strap(40, 0, 12, 20, light) +
    pen.form(blob("29,131 33,124 40,122 48,124 52,131 40,134"), deep, {shade: shade(deep), depth: 0.6})
  );
}

function seaweed(): string {
  // Ten points rise evenly from 131 to `top` in nearly two waves. A `side` of -1 mirrors the wave,
  // and the last width of 2 makes the tip.
  const band = (x: number, top: number, color: string, side: number) => {
    const spine = [0, 1, 2, 3, 4, 5, 6, 7, 8, 9].map(
      step =>
        [
          x + Math.sin(step * 1.35) * 6.5 * side,
          131 - ((131 - top) * step) / 9,
          step === 9 ? 2 : 11,
        ] as const,
    );
    return blade(spine, color, false);
  };
  return (
    shadow(60) +
    band(26, 54, TEAL_GREEN.deep, 1) +
    band(57, 62, TEAL_GREEN.deep, -1) +
    band(42, 24, TEAL_GREEN.light, 1)
  );
}

function amazonSword(): string {
  // The tall outer leaves are at the back, the low ones before them and the broad middle leaf in
  // front.
  return (
    shadow(62) +
    blade("38,130,4 24,96,13 13,68,14 8,44,2", GREEN.deep) +
    blade("42,130,4 58,98,13 68,70,14 73,48,2", GREEN.deep) +
    blade("38,131,4 24,116,11 12,108,11 3,106,2", GREEN.light) +
    blade("42,131,4 56,116,11 68,108,11 77,107,2", GREEN.light) +
    blade("40,131,4 38,92,15 42,52,17 40,20,2", GREEN.light)
  );
}

function snakePlant(): string {
  const leaf = (line: string) => {
    const spine = spineOf(line);
    // The same spine at 56% of the width, which leaves the yellow below it visible as a border. A
    // width of 14 becomes 7.84, so about 3 units show on each side.
    const inner = spine.map(
      ([x, y, width], index) => [x, y, index === spine.length - 1 ? 1 : width * 0.56] as const,
    );
    // Two stripes for each spine point except the tip, 11 units apart. The point (22, 100) at
    // index 1 gives stripes at y 99.5 and 88.5. They are wider than the green, so they run onto
    // the border, and the leaf outline clips them.
    const bands = spine
      .slice(0, -1)
      .flatMap(([x, y], index) => [0, 0.5].map(part => [x, y - part * 22 - index * 0.5] as const))
      .map(([x, y]) => pen.line(`M${x - 6} ${y}q3 -4 6 0t6 0`, "#1d7a56", 0.8))
      .join("");
    return pen.form(ribbon(spine), "#f6dd62", {
      depth: 0.8,
      inside: pen.patch(ribbon(inner), "#4bb277") + bands,
    });
  };
  return (
    shadow(54) +
    leaf("30,131,12 22,100,14 18,72,12 12,48,2") +
    leaf("52,131,12 58,104,14 62,80,12 68,60,2") +
    leaf("41,133,13 42,96,16 39,58,14 42,22,2")
  );
}

/** A split leaf: a heart with notches cut in from its edge. */
function splitLeaf(color: string): string {
  const half = pointsOf("0,-28 7,-24 11,-18 6,-12.5 15,-14 19,-7 9,-3 20,-2 20,6 10,6 18,10 13,16 4,13");
  // Runs down the right half, through the notch at the stalk and back up the mirrored left half.
  // The first point lies on the axis, so it is skipped in the mirror image to avoid a duplicate.
  const outline: Point[] = [
    ...half,
    [0, 9],
    ...half
      .slice(1)
      .map(([x, y]): Point => [-x, y])
      .reverse(),
  ];
  return pen.form(blob(outline, 0.55), color, {
    shade: shade(color),
    depth: 1.4,
    inside: pen.line("M0 12L0 -24M0 4L13 1M0 4L-13 1M0 -5L12 -9M0 -5L-12 -9", lit(color, 0.55), 0.6),
  });
}

function monstera(): string {
  // Stems come first so that the leaves hide their ends. The leaves share one outline and thus one
  // clip id. This works because the clip paths are identical and apply in the coordinates of the
  // group that uses them.
  return (
    shadow(50) +
    pen.tube(curve("40,130 32,104 19,84"), GREEN.deep, 0.9) +
    pen.tube(curve("41,130 50,108 62,96"), GREEN.deep, 0.9) +
    pen.tube(curve("40,130 40,92 44,58"), GREEN.deep, 0.9) +
    moved(splitLeaf(GREEN.deep), 20, 78, {turn: -28, scale: 0.86}) +
    moved(splitLeaf(GREEN.deep), 61, 91, {turn: 34, scale: 0.82}) +
    moved(splitLeaf(GREEN.light), 44, 45, {turn: 8, scale: 1.15})
  );
}

function miniMonstera(): string {
  return (
    shadow(40) +
    pen.tube(curve("40,130 34,116 24,106"), GREEN.deep, 0.9) +
    pen.tube(curve("40,130 46,110 50,92"), GREEN.deep, 0.9) +
    moved(splitLeaf(GREEN.deep), 24, 100, {turn: -32, scale: 0.8}) +
    moved(splitLeaf(GREEN.light), 51, 82, {turn: 12, scale: 1.05})
  );
}

/**
 * The leaf starts at the origin and grows to the right, so turning or mirroring it keeps its base
 * on the stem.
 */
const seedLeaf = (color: string) =>
  pen.form("M0 0C2 -16 16 -24 32 -20C32 -6 18 4 0 0Z", color, {
    shade: shade(color),
    inside: pen.line("M2 -2Q14 -12 26 -17", lit(color, 0.6), 0.6),
  });

/**
 * Stem and leaves meet at `top` + 4, so a `top` of 62 puts the joint at y = 66. The stem's middle
 * point follows `top` too.
 */
function sprout(top: number, scale: number): string {
  return (
    shadow(30 + scale * 10) +
    pen.tube(
      curve([
        [40, 130],
        [38, (130 + top) / 2],
        [40, top + 4],
      ]),
      GREEN.light,
      1.2,
    ) +
    moved(seedLeaf(GREEN.deep), 40, top + 4, {mirror: true, scale}) +
    moved(seedLeaf(GREEN.light), 40, top + 4, {turn: -8, scale})
  );
}

/** A repeatedly forking bush. The branches of each level form one shape. */
function algae({light, deep}: Leaf): string {
  // All branches go into one tube call, which draws every ink outline before any colour. Separate
  // calls would leave ink lines across the forks. A side branch has to start on its parent for the
  // same reason.
  const row = (color: string, ...branches: string[]) =>
    pen.tube(
      branches.map(points => curve(points)),
      color,
      2.9,
    );
  return (
    shadow(54) +
    row(deep, "40,128 24,118 8,96", "23,117 19,104 20,90", "40,128 56,118 72,96", "57,117 61,104 60,90") +
    row(
      light,
      "40,130 40,106 28,80 20,66 19,48",
      "28,81 35,64 34,36",
      "40,107 52,82 48,66 49,52",
      "52,82 62,66 62,42",
    ) +
    each("40,120 34,93 46,93 34,48 62,54 20,60", (x, y) => pen.patch(ellipse(x, y, 1.9), lit(light, 0.65)))
  );
}

/**
 * A hue has no leaf tones, so its body colour is the light one and a 45% mix towards the marking
 * colour the deep one. The fin colour is not used.
 */
const leafOf = ({body, mark}: Hue): Leaf => ({light: body, deep: mix(body, mark, 0.45)});

/** Plants without flowers. All but the two grasses sway. */
export const PLANT_DRAWINGS: Readonly<Record<string, string>> = {
  grass: grass(24),
  "wide-grass": grass(36),
  kelp: kelp(GREEN),
  ...hueFamily("kelp", hue => kelp(leafOf(hue)), ["orange", "purple", "red"]),
  ...hueFamily("algae", hue => algae(leafOf(hue)), ["purple", "red", "yellow"]),
  seaweed: seaweed(),
  "amazon-sword": amazonSword(),
  "snake-plant": snakePlant(),
  monstera: monstera(),
  "mini-monstera": miniMonstera(),
  sprout: sprout(62, 1.1),
  "mini-sprout": sprout(98, 0.85),
};
