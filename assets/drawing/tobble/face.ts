/*
 * Draws eyes, bills and eyewear as SVG strings in one fixed coordinate frame, centred on x = 64
 * with the eyes at FACE_LEVEL. Small helpers draw a single eye, and both repeats them for the left
 * and right side. Eyewear receives the finished eyes as a string and decides whether to put them
 * between its layers, cover them partly or leave them out. Because the parts share the same fixed
 * positions, they must be moved together to stay aligned.
 */
import {INK, mix, ORANGE} from "../colors.ts";
import {box, curve, ellipse, polygon, starPoints} from "../shapes.ts";
import {pen} from "./body.ts";

/** Faces are drawn with the eyes at this y, then translated to fit the head. */
export const FACE_LEVEL = 62;
const LEVEL = FACE_LEVEL;
/**
 * The eyes lie 15 to either side of x = 64. The bridge, arms and rims derive from these two
 * values, but several eyewear paths contain literal coordinates and would not follow a change.
 */
const LEFT = 49;
const RIGHT = 79;

/**
 * Multiplying an offset by side mirrors it: a positive one points away from the nose on both eyes.
 * With x + side * 4, the lashes start at 45 and 83.
 */
const both = (draw: (x: number, side: -1 | 1) => string) => draw(LEFT, -1) + draw(RIGHT, 1);

/**
 * The white highlight sits up and to the left in both eyes instead of being mirrored. Its size
 * follows the radius, but its offset does not.
 */
const dot = (x: number, y = LEVEL, radius = 6) =>
  pen.patch(ellipse(x, y, radius, radius * 1.12), INK) +
  pen.patch(ellipse(x - 1.6, y - 2.2, radius * 0.34), "#ffffff");
/**
 * A negative lift bows the eye upwards, a positive one downwards. The middle of the curve moves by
 * only half the lift: -8 raises it by 4, from y = 63 to 59.
 */
const arc = (x: number, lift: number) => pen.line(`M${x - 6} ${LEVEL + 1}q6 ${lift} 12 0`, INK, 0.9);
/**
 * The pupil and its highlight shift together by look, in the same direction for both eyes. The
 * pupil is painted over the outline, so look must stay small: at 2.8 its edge reaches 2.8 + 5.2 =
 * 8, just inside the 8.6 of the white.
 */
const open = (x: number, look = 0) =>
  pen.patch(ellipse(x, LEVEL, 8.6, 9.2), "#ffffff") +
  pen.line(ellipse(x, LEVEL, 8.6, 9.2), INK, 0.55) +
  pen.patch(ellipse(x + look, LEVEL + 1, 5.2), INK) +
  pen.patch(ellipse(x + look - 1.8, LEVEL - 1.4, 1.9), "#ffffff");

/**
 * The arrow function matters: both passes side as second argument, which dot would take for y,
 * placing the eyes at -1 and 1.
 */
export const plainEyes = () => both(x => dot(x));

export type Eyes = () => string;

/** Eyes that fit behind glasses without touching the frame. */
export const CALM_EYES: readonly Eyes[] = [
  plainEyes,
  () => both(x => dot(x, LEVEL, 7.6) + pen.patch(ellipse(x + 2.4, LEVEL + 3, 1.5), "#ffffff")),
  () => both(x => arc(x, -8)),
  () => both(x => arc(x, 7)),
  () => dot(LEFT) + arc(RIGHT, -7),
];

/** Eye expressions. */
export const EYES: readonly Eyes[] = [
  ...CALM_EYES,
  () => both(x => open(x)),
  () => both(x => open(x, 2.8)),
  () => both(x => dot(x) + pen.line(`M${x - 7.5} ${LEVEL - 5.5}L${x + 7.5} ${LEVEL - 5.5}`, INK, 0.9)),
  () =>
    both(
      (x, side) =>
        dot(x) +
        pen.line(
          `M${x + side * 4} ${LEVEL - 5}l${side * 5} -4M${x + side * 5.5} ${LEVEL - 1}l${side * 5} -2`,
          INK,
          0.6,
        ),
    ),
  () => both((x, side) => dot(x) + pen.line(`M${x - side * 7} ${LEVEL - 12}l${side * 12} -3`, INK, 0.85)),
  () =>
    both(
      x =>
        pen.patch(polygon(starPoints(x, LEVEL, 9, 4.2, 5), 1.5), INK) +
        pen.patch(ellipse(x - 1.5, LEVEL - 1.5, 1.6), "#ffffff"),
    ),
  () => both((x, side) => dot(x) + pen.line(`M${x - side * 6} ${LEVEL - 9}l${side * 11} 3`, INK, 0.85)),
];

const MIDDLE = 64;
const deep = mix(ORANGE, INK, 0.25);

/**
 * The open mouth comes first, so that the upper bill covers its straight top edge at y = 75. The
 * tongue reaches down to 94, past the mouth's lowest point near 88, and relies on being drawn
 * inside the form.
 */
export const laughingBill = () =>
  pen.form("M52 75C54 92 74 92 76 75Z", "#a3162f", {
    depth: 0,
    inside: pen.patch(ellipse(MIDDLE, 89, 8, 5), "#ff8f85"),
  }) +
  pen.form("M47 74C48 66 57 65 64 65C71 65 80 66 81 74C78 80 70 79 64 79C58 79 50 80 47 74Z", ORANGE, {
    depth: 0.8,
  });

/**
 * Bills are centred on x = 64 and keep to about y = 65 to 88, so one can replace another without
 * moving the face.
 */
export const BILLS: readonly (() => string)[] = [
  // Closed, with a smile.
  () =>
    pen.form("M48 75C48 68 56 66 64 66C72 66 80 68 80 75C80 83 73 87 64 87C55 87 48 83 48 75Z", ORANGE, {
      depth: 1,
    }) +
    pen.line(curve("50,74 56,78.5 64,80 72,78.5 78,74"), INK, 0.65) +
    pen.patch(ellipse(60.5, 71, 1.2), deep) +
    pen.patch(ellipse(67.5, 71, 1.2), deep),
  laughingBill,
  // Small and round.
  () => pen.form(ellipse(MIDDLE, 75, 9.5, 7), ORANGE, {depth: 1}) + pen.line("M56 75Q64 79 72 75", INK, 0.65),
  // Long and flat.
  () =>
    pen.form("M42 76C42 69 54 69 64 69C74 69 86 69 86 76C86 83 76 85 64 85C52 85 42 83 42 76Z", ORANGE, {
      depth: 1,
    }) +
    pen.line("M44 76.500Q64 81 84 76.500", INK, 0.65) +
    pen.patch(ellipse(60, 72.5, 1.1), deep) +
    pen.patch(ellipse(68, 72.5, 1.1), deep),
  // Pointed, like a chick's.
  () =>
    pen.form(polygon("52,70 76,70 64,87", 5), ORANGE, {depth: 0.9}) +
    pen.line("M55 75Q64 79 73 75", INK, 0.65),
];

/**
 * Runs from x = 60 to 68, which is 1.5 inside the rim of a lens with radius 12.5, so that the rims
 * drawn later cover its ends.
 */
const bridge = `M${LEFT + 11} ${LEVEL}Q64 ${LEVEL - 5} ${RIGHT - 11} ${LEVEL}`;
/**
 * The arms run out to x = 10 and 118, beyond the widest build, and leave it to the clipping to cut
 * them at the edge of the head.
 */
const arms = `M${LEFT - 11} ${LEVEL - 2}L10 ${LEVEL - 8}M${RIGHT + 11} ${LEVEL - 2}L118 ${LEVEL - 8}`;
const gleam = (x: number) => pen.line(`M${x - 5} ${LEVEL + 4}l7 -9`, "#ffffff", 0.8);

/** Draws eyewear together with whatever is visible of the eyes. */
export type Glasses = (eyes: string, color: string) => string;

/** Glasses with clear lenses. */
const spectacles =
  (pane: (x: number, side: -1 | 1) => string): Glasses =>
  (eyes, color) => {
    // The order of layers matters: the panes cover the inner ends of the arms, the eyes lie on the
    // panes, and the rims come last. As pane is called twice per eye, for the fill and for the
    // rim, it must return the same path each time.
    const frame = mix(color, INK, 0.3);
    return (
      pen.line(arms, frame, 0.9) +
      both((x, side) => pen.patch(pane(x, side), "#ffffff", 0.85)) +
      eyes +
      pen.line(bridge, frame) +
      both((x, side) => pen.line(pane(x, side), frame, 1.1))
    );
  };

/**
 * The rim and cord of the monocle keep this colour whatever colour is passed.
 */
const MONOCLE = "#94600f";

/** All are clipped to the head, so that their arms appear to go behind it. */
export const GLASSES: readonly Glasses[] = [
  spectacles(x => ellipse(x, LEVEL, 12.5)),
  spectacles(x => box(x - 12.5, LEVEL - 10.5, 25, 21, 5)),
  spectacles(
    (x, side) =>
      `M${x + side * 17} ${LEVEL - 14}Q${x + side * 14} ${LEVEL + 12} ${x} ${LEVEL + 10.5}Q${x - side * 13} ${LEVEL + 9} ${x - side * 12} ${LEVEL - 8}Q${x} ${LEVEL - 12} ${x + side * 17} ${LEVEL - 14}Z`,
  ),
  // Sunglasses
  () =>
    pen.line(arms, INK) +
    pen.patch("M35 52L93 52L93 60C93 75 68 75 66 61Q64 58 62 61C60 75 35 75 35 60Z", INK) +
    both(x => gleam(x - 1)),
  // Hearts
  () =>
    pen.line(arms + bridge, "#b8163f") +
    both(
      x =>
        pen.form(
          `M${x} ${LEVEL + 13}C${x - 21} ${LEVEL - 1} ${x - 13} ${LEVEL - 15} ${x} ${LEVEL - 7}C${x + 13} ${LEVEL - 15} ${x + 21} ${LEVEL - 1} ${x} ${LEVEL + 13}Z`,
          "#ff4d7d",
          {depth: 0.6},
        ) + gleam(x - 2),
    ),
  // A monocle
  eyes =>
    pen.patch(ellipse(RIGHT, LEVEL, 13), "#ffffff", 0.85) +
    eyes +
    pen.line(ellipse(RIGHT, LEVEL, 13), MONOCLE, 1.1) +
    pen.line(`M${RIGHT + 11} ${LEVEL + 7}Q96 ${LEVEL + 22} 91 ${LEVEL + 38}`, MONOCLE, 0.6),
  // Diving goggles
  (_, color) =>
    pen.tube(`M10 ${LEVEL - 4}L118 ${LEVEL - 4}`, color, 0.8) +
    pen.form("M35 51Q64 45 93 51Q97 62 91 73Q76 77 64 70Q52 77 37 73Q31 62 35 51Z", color, {depth: 0}) +
    pen.form("M41 55Q64 50 87 55Q90 62 85 69Q75 71 64 65Q53 71 43 69Q38 62 41 55Z", "#bfeaff", {
      depth: 0,
      inside: pen.line("M46 69L56 52M54 70L62 56", "#ffffff", 0.9),
    }),
  // An eye patch
  eyes =>
    eyes + pen.line("M10 42L118 77", INK, 0.8) + pen.patch("M65 52L93 57Q94 76 79 77Q65 73 65 52Z", INK),
  // Anaglyph 3D glasses
  () =>
    pen.line(arms, INK, 1.2) +
    pen.form("M34 51L94 51L94 73L70 73L66 65L62 65L58 73L34 73Z", "#ffffff", {
      depth: 0,
      inside:
        pen.patch("M39 55L60 55L56 69L39 69Z", "#ff4d5e") + pen.patch("M68 55L89 55L89 69L72 69Z", "#2fb7ff"),
    }),
];
