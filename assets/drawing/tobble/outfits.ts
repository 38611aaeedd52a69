/*
 * Dresses a body that is already drawn by adding SVG markup before or after it, where later markup
 * covers earlier markup. Cloth and ribbons are cut to the path of the same build, while loose
 * pieces such as a scarf's tail may stick out. Heights are offsets from `neck`, and x = 64 is the
 * middle of the body.
 */
import {lit, shaded} from "../colors.ts";
import {clipped} from "../pen.ts";
import {ellipse, polygon, starPoints} from "../shapes.ts";
import {type Build, bodyPath, pen} from "./body.ts";

/**
 * Draws an outfit. `neck` is the y below the bill where clothes start. Cloth is clipped to the body, except for loose
 * parts.
 */
export type Outfit = (body: string, build: Build, neck: number, color: string, trim: string) => string;

/** A neckline that hangs from the sides of the head to just below the bill. */
const neckline = (y: number, sides = 13) => `M0 ${y - sides}Q64 ${y + sides + 4} 128 ${y - sides}`;

/** Cloth on the body. Only its upper edge is stroked; the sides share the body's outline. */
function cloth(build: Build, top: string, color: string, inside: string): string {
  const shade = pen.patch("M0 108Q74 108 128 84L128 130L0 130Z", shaded(color));
  // `top` must be an open path that ends at x = 128, since this closes it down the sides and along
  // y = 130.
  const piece = pen.form(`${top}L128 130L0 130Z`, color, {depth: 0, inside: shade + inside});
  // The cloth covers the inner half of the body's outline, so the outline is drawn again on top,
  // outside the clip.
  return clipped(bodyPath(build), piece) + pen.line(bodyPath(build));
}

const none: Outfit = body => body;

const stripedShirt: Outfit = (body, build, neck, color) =>
  body +
  cloth(
    build,
    neckline(neck),
    "#fffdf6",
    [7, 15, 23].map(drop => pen.line(neckline(neck + drop), color, 0.9)).join(""),
  );

const jumper: Outfit = (body, build, neck, color, trim) =>
  body +
  cloth(
    build,
    neckline(neck),
    color,
    pen.line(neckline(neck + 3), trim, 1) + pen.line(neckline(neck + 12), trim, 0.5),
  );

const dungarees: Outfit = (body, build, neck) => {
  const denim = "#5b86d6";
  const strap = (side: number) =>
    `M${64 + side * 15} ${neck + 5}L${64 + side * (build.belly + 2)} ${neck - 12}`;
  // With `sides` at 2, the trousers' edge runs from neck + 7 at the sides to neck + 11 in the
  // middle. The bib comes after the straps to cover their lower ends.
  return (
    body +
    cloth(build, neckline(neck + 9, 2), denim, "") +
    clipped(bodyPath(build), pen.tube([strap(-1), strap(1)], denim, 0.9)) +
    pen.form(
      `M46 ${neck + 2}Q64 ${neck + 6} 82 ${neck + 2}L83 ${neck + 16}Q64 ${neck + 19} 45 ${neck + 16}Z`,
      denim,
      {depth: 0},
    ) +
    pen.patch(ellipse(51, neck + 7, 2.2), "#ffe98a") +
    pen.patch(ellipse(77, neck + 7, 2.2), "#ffe98a")
  );
};

const scarf: Outfit = (body, {belly}, neck, color) => {
  const reach = belly - 3;
  return (
    body +
    pen.form(`M75 ${neck + 3}L87 ${neck + 1}L90 ${neck + 19}L78 ${neck + 21}Z`, color, {
      depth: 0.6,
      inside: pen.line(`M74 ${neck + 15}L94 ${neck + 12}`, lit(color, 0.65), 0.9),
    }) +
    pen.tube(`M${64 - reach} ${neck - 5}Q64 ${neck + 12} ${64 + reach} ${neck - 5}`, color, 1.9)
  );
};

const bowTie: Outfit = (body, _, neck, color) =>
  body +
  pen.form(`M64 ${neck + 7}L49 ${neck - 1}Q46 ${neck + 7} 49 ${neck + 15}Z`, color, {depth: 0.5}) +
  pen.form(`M64 ${neck + 7}L79 ${neck - 1}Q82 ${neck + 7} 79 ${neck + 15}Z`, color, {depth: 0.5}) +
  pen.form(ellipse(64, neck + 7, 4), lit(color, 0.3), {depth: 0});

/**
 * The ribbon starts two units outside the belly on both sides, and the clip trims its ends.
 */
const medal: Outfit = (body, build, neck, color) =>
  body +
  clipped(
    bodyPath(build),
    pen.tube(`M${62 - build.belly} ${neck - 6}L64 ${neck + 7}L${66 + build.belly} ${neck - 6}`, color, 1.3),
  ) +
  pen.form(ellipse(64, neck + 9, 8.5), "#ffc62e", {
    depth: 0.6,
    inside: pen.patch(polygon(starPoints(64, neck + 9, 5.5, 2.5, 5)), "#fff6c9"),
  });

/**
 * The cloth precedes `body` and so hangs behind it; the collar and clasp follow and lie on the
 * chest.
 */
const cape: Outfit = (body, {belly}, neck, color, trim) =>
  pen.form(
    `M${66 - belly} ${neck - 22}L${54 - belly} 112Q64 120 ${74 + belly} 112L${62 + belly} ${neck - 22}Z`,
    color,
    {depth: 0},
  ) +
  body +
  pen.tube(`M${66 - belly} ${neck - 5}Q64 ${neck + 11} ${62 + belly} ${neck - 5}`, color, 0.8) +
  pen.form(ellipse(64, neck + 5, 5), trim, {depth: 0});

/** Drawn in two halves, one behind the body and one in front. */
const swimRing: Outfit = (body, {belly}, neck, color) => {
  const [reach, y] = [belly + 2, neck + 4];
  const half = (sweep: 0 | 1) => {
    // Both arcs share their ends. Sweep 1 passes over the top, the far side of the ring, and sweep
    // 0 passes below, the near side.
    const path = `M${64 - reach} ${y}A${reach} 11 0 0 ${sweep} ${64 + reach} ${y}`;
    return (
      pen.tube(path, "#fffdf6", 2.6) +
      `<path d="${path}" fill="none" stroke="${color}" stroke-width="10.9" stroke-dasharray="13 13"/>`
    );
  };
  return half(1) + body + half(0);
};

/**
 * With `none` listed three times, 3 of 11 entries add no clothes. Numbered tobbles pick from this
 * list by seed, so changing its length or order can change what they wear.
 */
export const OUTFITS: readonly Outfit[] = [
  none,
  none,
  none,
  stripedShirt,
  jumper,
  dungarees,
  scarf,
  bowTie,
  medal,
  cape,
  swimRing,
];
