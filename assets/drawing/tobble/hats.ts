/*
 * Defines a set of hats as pairs of a height and functions that return SVG strings, and gathers
 * them in one list. The hats share an origin at the top of the head, so a caller can place any of
 * them with the same translation. Inside a hat, the parts are joined from back to front, and that
 * order hides joints and open ends. Shared helpers supply the rounded crown, the band and the
 * pompom, and the pen from the body keeps the strokes alike.
 */
import {INK, lit, shaded} from "../colors.ts";
import {createPen, moved} from "../pen.ts";
import {blob, curve, ellipse, polygon, starPoints} from "../shapes.ts";
import {pen} from "./body.ts";

/**
 * Hats are drawn with the top of the head at (0, 0); the head is 60 wide at the brim line, y = 13. They take a main and
 * a trim colour, which hats with a natural colour ignore.
 */
export type Hat = {
  /** Height above the head. */
  rise: number;
  /** The layer behind the head. */
  behind?: (color: string, trim: string) => string;
  /**
   * The layer in front of the head. It is required, while behind is optional and used only by the
   * bunny ears.
   */
  before: (color: string, trim: string) => string;
};

/** A thinner pen for hats with many small parts. */
const fine = createPen(3.4);

/**
 * These three colours belong to the material and do not follow the main or trim colour.
 */
const LEAF = "#5cbf62";
const GOLD = "#ffc62e";
const STRAW = "#f2cf7c";

/** A band around the head where the hat ends. */
const band = (color: string, width = 2) => pen.tube("M-29 12Q0 21 29 12", color, width);
/**
 * The height is that of the control points, not of the dome. The top lies at 3.25 - 0.75 * height,
 * so 23 gives y = -14 and 19 gives -11. The lower edge sags to y = 17 in the middle, close to the
 * curve of band.
 */
const dome = (height: number) => `M-31 13C-32 ${-height} 32 ${-height} 31 13Q0 21 -31 13Z`;
/**
 * Nine tips with an inner radius of 82% give a scalloped edge: size 7 alternates between 7 and
 * 5.74.
 */
const pompom = (x: number, y: number, color: string, size = 7) =>
  pen.form(polygon(starPoints(x, y, size, size * 0.82, 9), 1.5), color, {depth: 0.7});

/** No hat: a few feathers in the body colour. */
export const bare: Hat = {
  rise: 22,
  // The caller must pass the body colour as the main colour for the feathers to match. They start
  // at y = 4, below the top of the head, so no gap shows.
  before: color =>
    pen.form(
      "M4 4C-8 2 -15 -5 -15 -15C-8 -13 -6 -11 -4 -8C-5 -14 -3 -19 3 -22C3 -15 5 -12 8 -9C10 -12 13 -14 17 -14C17 -5 13 3 4 4Z",
      color,
      {depth: 0.6},
    ),
};

const sprout: Hat = {
  rise: 26,
  // The stem starts inside the head at y = 3, and the leaves are joined after it to cover its
  // upper end.
  before: () =>
    pen.tube("M0 3Q-1 -4 0 -11", LEAF, 0.7) +
    pen.form("M0 -10C2 -24 14 -27 23 -23C22 -11 12 -6 0 -10Z", LEAF, {depth: 0.8}) +
    pen.form("M0 -10C-2 -22 -12 -25 -21 -21C-20 -11 -11 -6 0 -10Z", lit(LEAF, 0.3), {depth: 0.8}),
};

const beanie: Hat = {
  rise: 25,
  // The pompom comes first, so the dome, whose top is at y = -14, covers its lower part. The band
  // goes last, over the lower edge.
  before: (color, trim) =>
    pompom(0, -17, trim) +
    pen.form(dome(23), color, {
      inside: pen.line("M-14 -12L-17 14M0 -16L0 18M14 -12L17 14", shaded(color, 0.25), 0.7),
    }) +
    band(trim, 2.2),
};

const cap: Hat = {
  rise: 18,
  // The front panel extends above the dome's top at y = -12.5 and is cut to its shape as inside.
  // The button comes last, centred 2 above that top.
  before: (color, trim) =>
    pen.form(dome(21), color, {
      inside: pen.patch(blob("-14,-16 14,-16 17,14 0,18 -17,14"), lit(color, 0.65)),
    }) +
    pen.form("M-31 8Q0 1 31 8Q41 15 32 19Q0 17 -32 19Q-41 15 -31 8Z", trim, {depth: 0.8}) +
    pen.form(ellipse(0, -14.5, 3.5, 2.4), trim, {depth: 0}),
};

const topHat: Hat = {
  rise: 30,
  // The main colour is ignored. The ribbon runs from -26 to 26, wider than the crown, so that no
  // end shows at the sides.
  before: (_, trim) =>
    pen.form("M-20 9L-22 -26Q0 -32 22 -26L20 9Z", "#4b3850", {
      depth: 1.2,
      inside: pen.line("M-26 1Q0 8 26 1", trim, 2.2),
    }) + pen.form("M-36 9Q0 17 36 9Q39 16 32 18Q0 25 -32 18Q-39 16 -36 9Z", "#4b3850", {depth: 0.8}),
};

const partyHat: Hat = {
  rise: 34,
  // Unlike on the beanie, the pompom is joined last, because it has to cover the pointed tip at y
  // = -27.
  before: (color, trim) =>
    pen.form("M-19 8L0 -27L19 8Q0 15 -19 8Z", color, {
      inside: pen.line("M-24 2L12 -14M-20 16L22 -2", trim, 1.3),
    }) + pompom(0, -26, trim, 6.5),
};

const crown: Hat = {
  rise: 24,
  before: (_, trim) =>
    pen.form("M-24 9L-27 -16L-13 -5L0 -22L13 -5L27 -16L24 9Q0 17 -24 9Z", GOLD, {depth: 1.2}) +
    pen.form(ellipse(0, 3, 4), trim, {depth: 0}) +
    pen.patch(ellipse(-14, 2, 2.4), "#fff6c9") +
    pen.patch(ellipse(14, 2, 2.4), "#fff6c9"),
};

const wizardHat: Hat = {
  rise: 32,
  before: (color, trim) =>
    pen.form(
      "M-22 9C-16 -8 -10 -20 4 -30C8 -28 14 -25 17 -19C12 -19 10 -17 12 -12C16 -4 19 2 22 9Q0 16 -22 9Z",
      color,
      {
        inside:
          pen.patch(polygon(starPoints(0, -6, 5.5, 2.4, 5)), trim) +
          pen.patch(ellipse(10, 4, 1.8), trim) +
          pen.patch(ellipse(-11, 4, 1.8), trim),
      },
    ) + pen.form("M-37 9Q0 17 37 9Q40 16 32 18Q0 26 -32 18Q-40 16 -37 9Z", color, {depth: 0.8}),
};

const chefHat: Hat = {
  rise: 31,
  // The band is joined second and covers the flat lower edge of the puffed part at y = 6.
  before: () =>
    pen.form(
      "M-21 6C-36 6 -38 -14 -22 -16C-20 -29 -2 -31 2 -24C10 -32 25 -26 24 -14C37 -12 35 6 21 6Z",
      "#ffffff",
      {depth: 1.4},
    ) + pen.form("M-22 1Q0 7 22 1L22 12Q0 19 -22 12Z", "#ffffff", {depth: 0.6}),
};

const flowerCrown: Hat = {
  rise: 16,
  before: (color, trim) => {
    // The corner radius of 4 exceeds half of every petal edge, so polygon limits it to half. At
    // size 11.5 an edge is about 7 long and gets 3.5, which leaves no straight piece between the
    // petals.
    const bloom = (x: number, y: number, petals: string, size: number) =>
      fine.form(polygon(starPoints(x, y, size, size * 0.66, 5), 4), petals, {depth: 0}) +
      fine.patch(ellipse(x, y, size * 0.3), "#ffe98a");
    // Flowers go from the outside in, each pair overlapping the one before, so the largest, in the
    // middle, ends up on top.
    return (
      fine.tube("M-30 13Q0 -4 30 13", LEAF, 1.6) +
      bloom(-26, 10, trim, 9) +
      bloom(26, 10, trim, 9) +
      bloom(-14, 1, color, 10.5) +
      bloom(14, 1, color, 10.5) +
      bloom(0, -3, "#fffdf6", 11.5)
    );
  },
};

const strawHat: Hat = {
  rise: 16,
  // Only the ribbon takes the main colour, and the trim is unused.
  before: (color, _) =>
    pen.form("M-22 9C-22 -20 22 -20 22 9Z", STRAW, {inside: pen.line("M-24 5Q0 12 24 5", color, 2.4)}) +
    pen.form("M-42 12Q-30 5 -22 8Q0 15 22 8Q30 5 42 12Q36 21 0 22Q-36 21 -42 12Z", STRAW, {
      depth: 0.8,
      inside: pen.line("M-36 15Q0 22 36 15", shaded(STRAW, 0.3), 0.5),
    }),
};

const cowboyHat: Hat = {
  rise: 23,
  // The brim is joined after the crown. Its upper edge is at y = 6 in the middle, so it overlaps
  // the crown's lower edge at y = 10.
  before: (_, trim) =>
    pen.form(
      "M-20 10C-22 -10 -18 -21 -10 -21C-5 -21 -4 -17 0 -17C4 -17 5 -21 10 -21C18 -21 22 -10 20 10Z",
      "#b87340",
      {inside: pen.line("M-24 5Q0 12 24 5", trim, 1.8)},
    ) +
    pen.form("M-45 -5C-36 3 -20 6 0 6C20 6 36 3 45 -5C45 9 26 16 0 16C-26 16 -45 9 -45 -5Z", "#b87340", {
      depth: 0.9,
    }),
};

const tricorne: Hat = {
  rise: 24,
  // The skull consists of a disc and a jaw that overlap between y = -4 and -2, so the two white
  // patches read as one shape.
  before: () =>
    pen.form(
      "M-38 8C-26 -4 -16 -22 0 -22C16 -22 26 -4 38 8C40 14 34 18 28 17Q0 8 -28 17C-34 18 -40 14 -38 8Z",
      "#4b3850",
      {
        inside: pen.line("M-34 13Q0 2 34 13", GOLD, 0.9),
      },
    ) +
    pen.patch(ellipse(0, -7, 5.5, 5), "#ffffff") +
    pen.patch("M-3 -4L3 -4L3 0L-3 0Z", "#ffffff") +
    pen.patch(ellipse(-2.2, -7, 1.4), INK) +
    pen.patch(ellipse(2.2, -7, 1.4), INK),
};

const propellerCap: Hat = {
  rise: 27,
  // The main colour shows only in the gaps between the pale middle panel, which ends near x = ±13,
  // and the trim panels, which begin at ±24.
  before: (color, trim) =>
    pen.line("M0 -12L0 -20", INK, 0.9) +
    pen.form("M0 -20C-8 -27 -20 -26 -22 -20C-20 -15 -8 -15 0 -20Z", trim, {depth: 0}) +
    pen.form("M0 -20C8 -27 20 -26 22 -20C20 -15 8 -15 0 -20Z", trim, {depth: 0}) +
    pen.form(dome(19), color, {
      inside:
        pen.patch("M-11 -20L11 -20L13 22L-13 22Z", "#fffdf6") +
        pen.patch("M-46 -20L-24 -20L-24 22L-46 22ZM24 -20L46 -20L46 22L24 22Z", trim),
    }) +
    band(color, 1.3),
};

const graduationCap: Hat = {
  rise: 23,
  // The cord is drawn twice along the same curve, a wide dark line under a narrow coloured one,
  // which leaves an outline on both sides. Both curves must stay identical. They start at the
  // board's centre, (0, -8), and end under the tassel.
  before: (_, trim) =>
    pen.form("M-23 -4L23 -4L24 12Q0 20 -24 12Z", "#4b3850", {depth: 0.8}) +
    pen.form(polygon("0,-21 40,-8 0,5 -40,-8", 3), "#5f4865", {depth: 0.8}) +
    pen.line(curve("0,-8 -24,-4 -31,4 -31,10"), INK, 1.3) +
    pen.line(curve("0,-8 -24,-4 -31,4 -31,10"), trim, 0.6) +
    fine.form("M-27 9L-35 9L-37 21Q-31 23 -25 21Z", trim, {depth: 0}),
};

const headphones: Hat = {
  rise: 9,
  before: (color, _) => {
    const cup = (side: number) =>
      pen.form(
        blob([
          [side * 35, 16],
          [side * 45, 19],
          [side * 46, 38],
          [side * 35, 42],
          [side * 31, 29],
        ]),
        color,
        {depth: 0.9},
      );
    // The cups come after the headband and cover its ends at (±38, 22). They hang down to y = 42,
    // far below the brim line of other hats.
    return pen.tube("M-38 22C-38 -16 38 -16 38 22", "#5f4865", 1.3) + cup(-1) + cup(1);
  },
};

const bow: Hat = {
  rise: 19,
  // The knot goes last, because it hides the point at (0, 0) where the two loops meet.
  before: color =>
    pen.form("M0 0C-8 -15 -25 -18 -27 -9C-29 0 -24 12 -16 11C-9 10 -4 5 0 0Z", color, {depth: 0.9}) +
    pen.form("M0 0C8 -15 25 -18 27 -9C29 0 24 12 16 11C9 10 4 5 0 0Z", color, {depth: 0.9}) +
    pen.form(ellipse(0, -1, 6, 7), lit(color, 0.3), {depth: 0.6}),
};

const vikingHelmet: Hat = {
  rise: 22,
  before: () => {
    const horn = (side: number) =>
      pen.form(
        `M${side * 25} 9C${side * 38} 9 ${side * 45} -4 ${side * 42} -21C${side * 36} -10 ${side * 31} -7 ${side * 22} -5Z`,
        "#fff0d2",
        {depth: 0.9},
      );
    // The horns come before the dome, so that it covers their roots.
    return (
      horn(-1) +
      horn(1) +
      pen.form(dome(19), "#a9b7cf", {inside: pen.line("M0 -18L0 20", GOLD, 1.8)}) +
      band(GOLD, 1.5)
    );
  },
};

const beret: Hat = {
  rise: 23,
  // The stalk is joined first, with its lower end under the cloth.
  before: color =>
    pen.line("M2 -14L5 -21", INK, 1.2) +
    pen.form("M-30 12C-44 4 -38 -12 -14 -15C10 -18 40 -12 41 0C41 9 32 13 26 12Q0 18 -30 12Z", color, {
      depth: 1.5,
    }),
};

const sailorHat: Hat = {
  rise: 15,
  before: (color, _) =>
    pen.form("M-20 6C-20 -18 20 -18 20 6Z", "#ffffff", {depth: 1}) +
    pen.form("M-30 -3Q0 6 30 -3L31 12Q0 22 -31 12Z", "#ffffff", {
      depth: 0.8,
      inside: pen.line("M-32 7Q0 17 32 7", color, 1),
    }),
};

const hardHat: Hat = {
  rise: 20,
  // The brim goes last and covers the lower end of the ridge at y = 10.
  before: color =>
    pen.form(dome(21), color, {inside: pen.line("M-13 -16L-15 12M13 -16L15 12", shaded(color, 0.3), 0.8)}) +
    pen.form("M-6 -14Q0 -18 6 -14L7 10L-7 10Z", lit(color, 0.3), {depth: 0}) +
    pen.form("M-38 12Q0 5 38 12Q40 19 34 19Q0 14 -34 19Q-40 19 -38 12Z", color, {depth: 0.7}),
};

const beeAntennae: Hat = {
  rise: 26,
  // The headband is joined last to cover the roots of the stalks at y = 2, and the balls cover
  // their tips.
  before: color =>
    pen.line("M-9 2Q-13 -10 -17 -17M9 2Q13 -10 17 -17", INK, 1) +
    pen.form(ellipse(-18, -18, 6), color, {depth: 0.7}) +
    pen.form(ellipse(18, -18, 6), color, {depth: 0.7}) +
    pen.line("M-27 8Q0 -8 27 8", INK, 1.3),
};

const bunnyEars: Hat = {
  rise: 31,
  behind: () => {
    // An ear is drawn upright with its base near the origin, then moved and turned. The sign of
    // side mirrors both the shift of 15 and the turn of 12.
    const ear = (side: number) =>
      moved(
        pen.form(ellipse(0, -17, 9, 20), "#ffffff", {
          depth: 0.9,
          inside: pen.patch(ellipse(0, -14, 4.5, 14), "#ffb3c4"),
        }),
        side * 15,
        8,
        {turn: side * 12},
      );
    return ear(-1) + ear(1);
  },
  // The ears stand behind the head, which hides their bases, while this band crosses in front of
  // it.
  before: color => pen.tube("M-28 9Q0 -8 28 9", color, 0.9),
};

const mushroomCap: Hat = {
  rise: 27,
  // The cap is 82 wide against a head of 60, so it overhangs on both sides.
  before: color =>
    pen.form("M-41 12C-41 -14 -20 -25 0 -25C20 -25 41 -14 41 12C30 20 -30 20 -41 12Z", color, {
      depth: 1.6,
      inside:
        pen.patch(ellipse(-19, -4, 7), "#fffaf0") +
        pen.patch(ellipse(8, -15, 6, 5), "#fffaf0") +
        pen.patch(ellipse(22, 4, 6.5), "#fffaf0") +
        pen.patch(ellipse(0, 8, 4.5), "#fffaf0"),
    }),
};

const nightcap: Hat = {
  rise: 26,
  // The pompom comes last and covers the tip that hangs down on the left, near (-39, 8).
  before: (color, trim) =>
    pen.form("M29 12C28 -8 14 -24 -8 -23C-26 -22 -36 -10 -39 8C-34 6 -31 2 -27 1L-29 12Q0 20 29 12Z", color, {
      inside: pen.line("M24 -4Q6 -14 -6 -26M6 18Q-8 -4 -26 -16M-16 20Q-24 6 -38 -4", lit(color, 0.6), 1),
    }) +
    band("#fffdf6", 1.8) +
    pompom(-39, 11, trim, 6.5),
};

/**
 * Apart from bare, the hats are reachable only through this list, so a new one has to be added
 * here.
 */
export const HATS: readonly Hat[] = [
  bare,
  sprout,
  beanie,
  cap,
  topHat,
  partyHat,
  crown,
  wizardHat,
  chefHat,
  flowerCrown,
  strawHat,
  cowboyHat,
  tricorne,
  propellerCap,
  graduationCap,
  headphones,
  bow,
  vikingHelmet,
  beret,
  sailorHat,
  hardHat,
  beeAntennae,
  bunnyEars,
  mushroomCap,
  nightcap,
];
