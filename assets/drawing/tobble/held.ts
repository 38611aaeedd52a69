/*
 * Defines small objects to be carried, each a function from two colours to an SVG string, and
 * lists them for selection. They share an origin at the wing tip, so a caller can swap items
 * without adjusting the position. Parts are joined from back to front, which lets later ones cover
 * joints and open ends. Many items ignore one or both colours, because their look depends on a
 * fixed colour.
 */
import {INK, lit, ORANGE, PAPER, shaded} from "../colors.ts";
import {createPen, moved} from "../pen.ts";
import {blob, box, curve, ellipse, polygon, starPoints} from "../shapes.ts";

/** Smaller items use a thinner stroke, or they would be all outline. */
const pen = createPen(3.2);

/** A held item, drawn with the wing tip at (0, 0). It extends at most 36 up, 14 down and 16 to either side. */
export type Held = (color: string, trim: string) => string;

/**
 * The offset is zero, so an item tilts while its grip stays at the wing tip.
 */
const turned = (turn: number, drawing: string) => moved(drawing, 0, 0, {turn});

const WOOD = "#c98a4b";
const GOLD = "#ffc62e";

/**
 * The dark lead is a triangle reaching y = -36, above the wooden tip at -34, so the tip's own
 * outline gives it its point. The shaft overlaps the eraser by 1 to close the joint.
 */
const pencil: Held = () =>
  turned(
    14,
    pen.form(box(-6.5, 7, 13, 8, 3), "#ff8fa8", {depth: 0}) +
      pen.form(box(-6.5, -19, 13, 27, 0.5), "#ffb52e", {
        depth: 0,
        inside: pen.patch("M-2.5 -22L2.5 -22L2.5 12L-2.5 12Z", "#ffdb6e"),
      }) +
      pen.form("M-6.5 -19L0 -34L6.5 -19Z", "#ffe6c2", {
        depth: 0,
        inside: pen.patch("M-4 -26L0 -36L4 -26Z", INK),
      }),
  );

/**
 * The string ends at y = -12, where the balloon begins, and is joined first so that the balloon
 * lies over its end.
 */
const balloon: Held = color =>
  pen.line(curve("0,4 2,-4 -1,-12"), INK, 0.6) +
  pen.form("M0 -12C-16 -18 -15 -40 0 -40C15 -40 16 -18 0 -12Z", color, {depth: 1}) +
  pen.patch(ellipse(-5, -31, 2.4, 3.6), "#ffffff", 0.85);

/**
 * The scoop follows the cone to cover its flat rim at y = -9, and the cherry goes on top.
 */
const iceCream: Held = color =>
  pen.form("M-9 -9L9 -9L0 13Z", "#e9a95b", {
    depth: 0.6,
    inside: pen.line("M-9 -3L4 12M9 -3L-4 12", "#b97430", 0.45),
  }) +
  pen.form("M-12 -9C-14 -28 14 -28 12 -9C10 -5 7 -9 4 -7C1 -4 -3 -5 -5 -8C-8 -5 -11 -6 -12 -9Z", color, {
    depth: 0.9,
  }) +
  pen.form(ellipse(3, -25, 4), "#e5324b", {depth: 0});

/**
 * The handle comes first, so the cup hides its ends. The cup sits left of the centre to leave room
 * for the handle, and the steam ends at y = -36, the upper limit for items.
 */
const mug: Held = color =>
  pen.tube("M5 -15C15 -18 15 -1 5 -2", color, 0.8) +
  pen.form("M-16 -20L6 -20L5 3Q-5 7 -15 3Z", color, {depth: 0.9}) +
  pen.form(ellipse(-5, -20, 11, 3.6), "#7a4630", {depth: 0}) +
  pen.line("M-9 -28q-3 -4 0 -8M-1 -28q-3 -4 0 -8", "#ffffff", 0.7);

/**
 * The darker spine is taller than the cover, from -22 to 18 against -19 to 11, so it fills the
 * full height and takes on the cover's rounded corners.
 */
const book: Held = color =>
  turned(
    8,
    pen.form(box(-13, -19, 26, 30, 3), color, {
      depth: 0.8,
      inside: pen.patch(box(-13, -22, 6, 40), shaded(color, 0.25)) + pen.patch(box(-2, -12, 10, 7, 1), PAPER),
    }) + pen.line("M12 -15L12 8", PAPER, 0.5),
  );

/**
 * The metal sleeve goes last, because its span from y = -19 to -11 bridges the gap between the
 * bristles, which end at -18, and the handle, which starts at -13.
 */
const brush: Held = color =>
  turned(
    16,
    pen.form(box(-4, -13, 8, 28, 3), WOOD, {depth: 0.5}) +
      pen.form("M-6 -18C-11 -27 -4 -31 0 -39C5 -31 11 -27 6 -18Z", color, {depth: 0.7}) +
      pen.form(box(-6, -19, 12, 8, 1), "#d5deec", {depth: 0}),
  );

const magnifier: Held = () =>
  pen.tube("M-1 13L1 -4", WOOD, 1) +
  pen.form(ellipse(2, -19, 13.5), "#c5ecff", {depth: 0}) +
  pen.line(ellipse(2, -19, 13.5), "#5f4865", 1) +
  pen.line(curve("-6,-20 -3,-26 3,-28"), "#ffffff", 0.8);

const wrench: Held = () =>
  pen.form(
    "M-5.5 12L-5.5 -13C-14 -18 -14 -30 -8 -35L-5 -25L5 -25L8 -35C14 -30 14 -18 5.5 -13L5.5 12Q0 18 -5.5 12Z",
    "#b9c8e0",
    {depth: 0.8},
  );

/**
 * Only the petals take a passed colour, the trim. They cover the stem's end at y = -15.
 */
const flower: Held = (_, trim) =>
  pen.tube("M0 13Q2 -2 0 -15", "#5cbf62", 0.7) +
  pen.form("M1 4C4 -4 11 -5 15 -3C13 4 7 6 1 4Z", "#5cbf62", {depth: 0}) +
  pen.form(polygon(starPoints(0, -23, 16, 11, 6), 5), trim, {depth: 0.6}) +
  pen.form(ellipse(0, -23, 5), "#ff8a3d", {depth: 0});

/** A fish carried home in a bag of water. */
const fishBag: Held = () =>
  pen.form(
    "M-4 -34C-4 -30 -5 -28 -8 -25C-14 -21 -16 -16 -16 -9C-16 3 -8 8 0 8C8 8 16 3 16 -9C16 -16 14 -21 8 -25C5 -28 4 -30 4 -34Z",
    "#d8f4ff",
    {depth: 0, inside: pen.patch("M-20 -17Q0 -21 20 -17L20 20L-20 20Z", "#8fdcff")},
  ) +
  pen.line("M-5 -27L5 -27", "#f2504b", 1) +
  pen.form(blob("10,-9 3,-14 -3,-11 -10,-15 -10,-4 -3,-7 3,-4"), ORANGE, {depth: 0}) +
  pen.patch(ellipse(5, -10, 1.4), INK);

/**
 * The stick is a wide dark line under a narrow white one on the same path, which gives it an
 * outline. The candy then covers its upper end.
 */
const lollipop: Held = (color, trim) =>
  pen.line("M0 13L0 -8", INK, 1.5) +
  pen.line("M0 13L0 -8", "#ffffff", 0.6) +
  pen.form(ellipse(0, -20, 13.5), color, {
    depth: 0,
    inside: pen.line("M0 -20C4 -24 9 -18 4 -13C-4 -9 -11 -18 -6 -26C0 -33 13 -28 13 -18", trim, 0.9),
  });

/**
 * With five tips pointing up, the lowest part of the star is an inner corner, 8 below the centre
 * at y = -14, just where the stick ends.
 */
const wand: Held = () =>
  pen.tube("M0 13L0 -14", "#5f4865", 0.8) +
  pen.form(polygon(starPoints(0, -22, 16, 8, 5), 3), "#ffd53d", {depth: 0.7});

/**
 * The hem has four scallops, each 8 wide, and the trim panel spans the middle two, from -8 to 8.
 * The canopy covers the top of the shaft.
 */
const umbrella: Held = (color, trim) =>
  pen.line("M0 -18L0 8C0 14 -8 14 -8 8", INK, 1.1) +
  pen.form("M-16 -17C-15 -41 15 -41 16 -17Q12 -21 8 -17Q4 -21 0 -17Q-4 -21 -8 -17Q-12 -21 -16 -17Z", color, {
    depth: 0.8,
    inside: pen.patch("M-8 -16C-8 -28 -4 -36 0 -38C4 -36 8 -28 8 -16Q4 -21 0 -17Q-4 -21 -8 -16Z", trim),
  });

/**
 * Both handles are passed to one tube call as a list of paths, and the cup drawn later hides their
 * ends.
 */
const trophy: Held = () =>
  pen.tube(["M-8 -30C-18 -32 -15 -15 -5 -16", "M8 -30C18 -32 15 -15 5 -16"], GOLD, 0.6) +
  pen.form("M-3 -12L3 -12L4 2L8 8L-8 8L-4 2Z", GOLD, {depth: 0.6}) +
  pen.form("M-10 -35L10 -35C11 -18 7 -10 0 -10C-7 -10 -11 -18 -10 -35Z", GOLD, {
    depth: 0.9,
    inside: pen.patch(polygon(starPoints(0, -24, 6, 2.8, 5)), "#fff6c9"),
  });

/**
 * The cloth starts at x = -2, over the pole at -3, so no gap shows between them.
 */
const flag: Held = (color, trim) =>
  pen.line("M-3 13L-3 -37", INK, 1.2) +
  pen.form("M-2 -36Q7 -40 16 -35L16 -17Q7 -22 -2 -18Z", color, {
    depth: 0.6,
    inside: pen.patch(polygon(starPoints(7, -28, 5.5, 2.6, 5)), trim),
  });

/**
 * The two dark caps go last, over the upper and lower edges of the glass.
 */
const lantern: Held = () =>
  pen.line("M-7 -17C-7 -28 7 -28 7 -17", INK, 0.9) +
  pen.form(box(-10, -17, 20, 26, 5), "#fff1a3", {
    depth: 0,
    inside: pen.patch("M0 4C-7 1 -4 -6 0 -12C4 -6 7 1 0 4Z", ORANGE),
  }) +
  pen.form(box(-12, -18, 24, 6, 2), "#5f4865", {depth: 0}) +
  pen.form(box(-12, 5, 24, 6, 2), "#5f4865", {depth: 0});

/**
 * The hole is a pale disc painted over the icing, not an opening, so the background does not show
 * through.
 */
const donut: Held = color =>
  pen.form(ellipse(-1, -7, 17), "#e3a765", {depth: 0.8}) +
  pen.patch(polygon(starPoints(0, -8, 15.5, 13, 9), 3), color) +
  pen.form(ellipse(0, -7, 4.5), "#fff8ea", {depth: 0}) +
  pen.line("M-10 -10l2 -2M-3 -18l3 1M9 -13l1 3M8 -1l-2 2M-7 2l3 1", "#ffffff", 0.8);

/**
 * The two wings share the fold from (-4, -8) to (15, -34), so those points must change together.
 */
const paperPlane: Held = () =>
  pen.form("M-17 -14L15 -34L4 2L-4 -8Z", "#ffffff", {depth: 0}) +
  pen.form("M-4 -8L15 -34L-5 5Z", lit("#8081ff", 0.55), {depth: 0});

/**
 * The crust is joined last and covers the slice's straight edge at y = -23.
 */
const pizza: Held = () =>
  turned(
    -8,
    pen.form("M-15 -23L15 -23L1 12Z", "#ffd45e", {
      depth: 0.6,
      inside:
        pen.patch(ellipse(-5, -14, 4), "#e5453c") +
        pen.patch(ellipse(6, -12, 4), "#e5453c") +
        pen.patch(ellipse(0, -2, 3.4), "#e5453c"),
    }) + pen.form(box(-17, -28, 34, 8, 4), "#d98d45", {depth: 0.5}),
  );

/** The first entry means no item. */
export const HELD: readonly (Held | undefined)[] = [
  undefined,
  pencil,
  balloon,
  iceCream,
  mug,
  book,
  brush,
  magnifier,
  wrench,
  flower,
  fishBag,
  lollipop,
  wand,
  umbrella,
  trophy,
  flag,
  lantern,
  donut,
  paperPlane,
  pizza,
];
