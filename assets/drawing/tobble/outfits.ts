import {lit, shaded} from "../colors.ts";
import {clipped} from "../pen.ts";
import {curve, each, ellipse, polygon} from "../shapes.ts";
import {type Build, bodyPath, pen} from "./body.ts";

/**
 * What is worn below the bill. `neck` is the height where it begins; everything is cut off at the body's outline,
 * but for what hangs freely.
 */
export type Outfit = (build: Build, neck: number, color: string, trim: string) => string;

/** A neckline that hangs from the sides of the head to just below the bill. */
const neckline = (y: number, sides = 13) => `M0 ${y - sides}Q64 ${y + sides + 4} 128 ${y - sides}`;

/** Cloth on the body: its upper edge gets a line, its sides share the body's. */
function cloth(build: Build, top: string, color: string, inside: string): string {
  const shade = pen.patch("M0 108Q74 108 128 84L128 130L0 130Z", shaded(color));
  const piece = pen.form(`${top}L128 130L0 130Z`, color, {depth: 0, inside: shade + inside});
  return clipped(bodyPath(build), piece) + pen.line(bodyPath(build));
}

const none: Outfit = () => "";

const stripedShirt: Outfit = (build, neck, color) =>
  cloth(
    build,
    neckline(neck),
    "#fffdf6",
    [7, 15, 23].map(drop => pen.line(neckline(neck + drop), color, 0.9)).join(""),
  );

const jumper: Outfit = (build, neck, color, trim) =>
  cloth(
    build,
    neckline(neck),
    color,
    pen.line(neckline(neck + 3), trim, 1) + pen.line(neckline(neck + 12), trim, 0.5),
  );

const dungarees: Outfit = (build, neck) => {
  const denim = "#5b86d6";
  const strap = (side: number) =>
    `M${64 + side * 15} ${neck + 5}L${64 + side * (build.belly + 2)} ${neck - 12}`;
  return (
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

const scarf: Outfit = ({belly}, neck, color) => {
  const reach = belly - 3;
  return (
    pen.form(
      polygon(
        [
          [76, neck + 3],
          [88, neck + 1],
          [91, neck + 18],
          [79, neck + 20],
        ],
        2,
      ),
      color,
      {depth: 0.6, inside: pen.line(`M74 ${neck + 14}L94 ${neck + 11}`, lit(color, 0.65), 0.9)},
    ) + pen.tube(`M${64 - reach} ${neck - 4}Q64 ${neck + 12} ${64 + reach} ${neck - 4}`, color, 1.7)
  );
};

const bowTie: Outfit = (_, neck, color) =>
  pen.form(`M64 ${neck + 7}L50 ${neck}Q47 ${neck + 7} 50 ${neck + 14}Z`, color, {depth: 0.5}) +
  pen.form(`M64 ${neck + 7}L78 ${neck}Q81 ${neck + 7} 78 ${neck + 14}Z`, color, {depth: 0.5}) +
  pen.form(ellipse(64, neck + 7, 3.8), lit(color, 0.3), {depth: 0});

const necklace: Outfit = ({belly}, neck, color) =>
  [-0.72, -0.44, -0.15, 0.15, 0.44, 0.72]
    .map(share =>
      pen.form(ellipse(64 + share * (belly - 2), neck + 8 - share * share * 14, 4.4), color, {depth: 0.4}),
    )
    .join("");

const bandana: Outfit = ({belly}, neck, color) =>
  pen.form(
    `M${64 - belly + 5} ${neck - 3}Q64 ${neck + 10} ${64 + belly - 5} ${neck - 3}L66 ${neck + 21}Q64 ${neck + 22} 62 ${neck + 21}Z`,
    color,
    {
      depth: 0.7,
      inside: each("52,7 64,13 76,7 64,5", (x, y) => pen.patch(ellipse(x, neck + y, 1.7), "#ffffff")),
    },
  );

const sash: Outfit = (build, neck, color) => {
  const line = curve([
    [64 - build.belly + 2, neck + 18],
    [64, neck + 10],
    [64 + build.belly - 4, neck - 8],
  ]);
  return pen.tube(line, color, 1.5);
};

export const OUTFITS: readonly Outfit[] = [
  none,
  none,
  none,
  stripedShirt,
  jumper,
  dungarees,
  scarf,
  bowTie,
  necklace,
  bandana,
  none,
  sash,
];
