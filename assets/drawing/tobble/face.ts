import {INK, mix, ORANGE} from "../colors.ts";
import {curve, ellipse, polygon, starPoints} from "../shapes.ts";
import {pen} from "./body.ts";

/** Faces are drawn with the eyes on this line and moved to where the head has them. */
export const FACE_LEVEL = 62;
const LEVEL = FACE_LEVEL;
const LEFT = 49;
const RIGHT = 79;

const both = (draw: (x: number, side: -1 | 1) => string) => draw(LEFT, -1) + draw(RIGHT, 1);

const dot = (x: number, y = LEVEL, radius = 5.4) =>
  pen.patch(ellipse(x, y, radius, radius * 1.12), INK) +
  pen.patch(ellipse(x - 1.6, y - 2.2, radius * 0.34), "#ffffff");
const arc = (x: number, lift: number) => pen.line(`M${x - 6} ${LEVEL + 1}q6 ${lift} 12 0`, INK, 0.9);
const open = (x: number, look = 0) =>
  pen.patch(ellipse(x, LEVEL, 8.6, 9.2), "#ffffff") +
  pen.line(ellipse(x, LEVEL, 8.6, 9.2), INK, 0.55) +
  pen.patch(ellipse(x + look, LEVEL + 1, 5.2), INK) +
  pen.patch(ellipse(x + look - 1.8, LEVEL - 1.4, 1.9), "#ffffff");

export const plainEyes = () => both(x => dot(x));

/** What the eyes say. */
export const EYES: readonly (() => string)[] = [
  plainEyes,
  () => both(x => dot(x, LEVEL, 6.6) + pen.patch(ellipse(x + 2.4, LEVEL + 3, 1.5), "#ffffff")),
  () => both(x => arc(x, -8)),
  () => both(x => arc(x, 7)),
  () => dot(LEFT) + arc(RIGHT, -7),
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

export const laughingBill = () =>
  pen.form("M52 75C54 92 74 92 76 75Z", "#a3162f", {
    depth: 0,
    inside: pen.patch(ellipse(MIDDLE, 89, 8, 5), "#ff8f85"),
  }) +
  pen.form("M47 74C48 66 57 65 64 65C71 65 80 66 81 74C78 80 70 79 64 79C58 79 50 80 47 74Z", ORANGE, {
    depth: 0.8,
  });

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

const bridge = `M${LEFT + 9} ${LEVEL}Q64 ${LEVEL - 5} ${RIGHT - 9} ${LEVEL}`;
const arms = (color: string) =>
  pen.line(
    `M${LEFT - 11} ${LEVEL - 2}L10 ${LEVEL - 8}M${RIGHT + 11} ${LEVEL - 2}L118 ${LEVEL - 8}`,
    color,
    0.8,
  );
const pane = (x: number) => pen.line(`M${x - 5} ${LEVEL + 4}l7 -9`, "#ffffff", 0.7);

/** Glasses lie over the eyes and are cut off at the head, where their arms go behind it; the first is none. */
export const GLASSES: readonly ((color: string) => string)[] = [
  () => "",
  color =>
    arms(color) +
    pen.line(bridge, color, 0.9) +
    both(
      x =>
        pen.patch(ellipse(x, LEVEL, 11.5), "#ffffff", 0.28) + pen.line(ellipse(x, LEVEL, 11.5), color, 0.9),
    ),
  color =>
    arms(color) +
    pen.line(bridge, color, 0.9) +
    both(x => {
      const frame = polygon(
        [
          [x - 12, LEVEL - 9],
          [x + 12, LEVEL - 9],
          [x + 12, LEVEL + 9],
          [x - 12, LEVEL + 9],
        ],
        4,
      );
      return pen.patch(frame, "#ffffff", 0.28) + pen.line(frame, color, 1);
    }),
  () =>
    arms(INK) +
    pen.patch("M36 53L92 53L92 60C92 74 68 74 66 61Q64 58 62 61C60 74 36 74 36 60Z", INK) +
    both(x => pane(x - 1)),
  () =>
    arms("#d3244e") +
    pen.line(bridge, "#d3244e", 1) +
    both(
      x =>
        pen.form(
          `M${x} ${LEVEL + 12}C${x - 20} ${LEVEL - 1} ${x - 12} ${LEVEL - 14} ${x} ${LEVEL - 6}C${x + 12} ${LEVEL - 14} ${x + 20} ${LEVEL - 1} ${x} ${LEVEL + 12}Z`,
          "#ff5f8a",
          {depth: 0.6},
        ) + pane(x - 2),
    ),
  () =>
    pen.patch(ellipse(RIGHT, LEVEL, 12), "#ffffff", 0.45) +
    pen.line(ellipse(RIGHT, LEVEL, 12), "#b8791a", 1) +
    pen.line(
      curve([
        [RIGHT + 10, LEVEL + 7],
        [94, 84],
        [90, 100],
      ]),
      "#b8791a",
      0.5,
    ),
  color =>
    pen.line(`M10 ${LEVEL - 4}L118 ${LEVEL - 4}`, INK, 2) +
    pen.form("M36 52Q64 46 92 52Q96 62 90 72Q76 76 64 70Q52 76 38 72Q32 62 36 52Z", color, {depth: 0}) +
    pen.form("M41 56Q64 51 87 56Q89 62 85 68Q75 71 64 65Q53 71 43 68Q39 62 41 56Z", "#bfeaff", {
      depth: 0,
      inside: pen.line("M46 69L56 52M54 70L62 56", "#ffffff", 0.9),
    }),
  () => pen.line("M10 42L118 77", INK, 0.8) + pen.patch("M66 53L92 58Q93 75 79 76Q66 72 66 53Z", INK),
  () =>
    arms("#ffffff") +
    pen.form("M35 52L93 52L93 71L70 71L66 64L62 64L58 71L35 71Z", "#ffffff", {depth: 0}) +
    pen.patch("M40 56L59 56L56 67L40 67Z", "#ff4d5e", 0.85) +
    pen.patch("M69 56L88 56L88 67L72 67Z", "#2fb7ff", 0.85),
  color =>
    arms(color) +
    pen.line(bridge, color, 1) +
    both((x, side) => {
      const frame = `M${x + side * 16} ${LEVEL - 13}Q${x + side * 13} ${LEVEL + 11} ${x} ${LEVEL + 9}Q${x - side * 12} ${LEVEL + 8} ${x - side * 11} ${LEVEL - 6}Q${x} ${LEVEL - 10} ${x + side * 16} ${LEVEL - 13}Z`;
      return pen.patch(frame, "#ffffff", 0.28) + pen.line(frame, color, 1);
    }),
];
