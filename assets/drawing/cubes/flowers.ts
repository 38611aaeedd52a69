/*
 * Builds the tulips, orchids, cyclamens and the sunflower as SVG markup when the module loads. The
 * first three are functions of a Hue, which hueFamily receives with the names of the hues wanted;
 * the sunflower has fixed colours. Layers run from the ground shadow through stems and leaves to
 * the blooms.
 */
import {INK, lit, mix} from "../colors.ts";
import {moved} from "../pen.ts";
import {blob, curve, ellipse, ribbon, type Spine} from "../shapes.ts";
import {pen, shadow} from "./ground-things.ts";
import {type Hue, hueFamily} from "./hues.ts";
import {GREEN} from "./plants.ts";

const leafShade = "#1c7a55";

const stem = (points: string) => pen.tube(curve(points), GREEN.light, 1);
/**
 * The third number of a spine point is the leaf's width: 6, 13, 2 starts narrow at the ground,
 * swells and ends in a point.
 */
const longLeaf = (spine: Spine, color = GREEN.deep) =>
  pen.form(ribbon(spine), color, {shade: leafShade, depth: 1});

function tulip({body, mark}: Hue): string {
  // Lies 35% of the way from body to mark. It colours the rear petals and shades the front one,
  // which keeps the two apart.
  const deep = mix(body, mark, 0.35);
  return (
    shadow(44) +
    stem("40,130 41,100 40,66") +
    longLeaf("40,131,6 27,108,13 17,78,2") +
    longLeaf("41,131,6 55,112,13 65,88,2", GREEN.light) +
    pen.form(
      "M19 36C18 58 28 70 40 70C52 70 62 58 61 36C56 38 52 42 50 46C48 38 45 31 40 26C35 31 32 38 30 46C28 42 24 38 19 36Z",
      deep,
      {depth: 0},
    ) +
    pen.form("M40 26C30 36 27 48 29 58C31 66 35 70 40 70C45 70 49 66 51 58C53 48 50 36 40 26Z", body, {
      depth: 1.5,
      shade: deep,
    }) +
    pen.line(curve("35,42 33.5,50 35,58"), lit(body, 0.75), 0.9)
  );
}

function orchid({body, fin, mark}: Hue): string {
  const petal = blob("0,1 -8,-6 -7,-17 0,-20 7,-17 8,-6");
  // Three smaller petals in the fin colour lie behind two larger ones in the body colour, and the
  // centre covers the point where they all meet. Scales multiply: a 1.1 petal in the 0.78 flower
  // ends at about 0.86.
  const flower = (x: number, y: number, scale: number) =>
    moved(
      [0, 130, 230]
        .map(turn => moved(pen.form(petal, fin, {depth: 0.6}), 0, 0, {turn, scale: 0.86}))
        .join("") +
        [-68, 68].map(turn => moved(pen.form(petal, body, {depth: 0.8}), 0, 0, {turn, scale: 1.1})).join("") +
        pen.form(ellipse(0, 4, 5, 6), mark, {depth: 0}) +
        pen.patch(ellipse(0, 1, 2.2), "#ffe233"),
      x,
      y,
      {scale},
    );
  return (
    shadow(46) +
    pen.tube(curve("38,130 34,90 40,48 56,26 70,30"), GREEN.deep, 0.8) +
    longLeaf("38,131,7 22,120,14 5,118,3") +
    longLeaf("40,131,7 56,121,14 75,116,3", GREEN.light) +
    pen.form(ellipse(70, 33, 5, 6), fin, {depth: 0.6}) +
    flower(57, 42, 0.78) +
    flower(25, 56, 0.85) +
    flower(44, 82, 0.95)
  );
}

function cyclamen({body, fin, mark}: Hue): string {
  const petal = "M0 2C-9 -4 -10 -18 -2 -28C8 -22 10 -6 4 2Z";
  // The upright petal is last in its list, so it overlaps the two leaning ones.
  const flower = (x: number, y: number, scale: number) =>
    moved(
      [-52, 52].map(turn => moved(pen.form(petal, fin, {depth: 0.6}), 0, 0, {turn, scale: 0.86})).join("") +
        [-24, 26, 0].map(turn => moved(pen.form(petal, body, {depth: 0.8}), 0, 0, {turn})).join("") +
        pen.form(ellipse(0, 3, 7, 4.5), mark, {depth: 0}),
      x,
      y,
      {scale},
    );
  // The turn also sets the place: -88 and 88 give x 34.7 and 45.3 at y 123, while 0 gives 40 at y
  // 131. The upright leaf thus sits lowest and is drawn last, as the nearest.
  const heart = (turn: number, color: string) =>
    moved(
      pen.form("M0 2C-16 5 -24 -8 -18 -18C-13 -25 -3 -23 0 -15C3 -23 13 -25 18 -18C24 -8 16 5 0 2Z", color, {
        shade: leafShade,
        inside: pen.line("M0 0L0 -10M-3 -2Q-10 -5 -12 -12M3 -2Q10 -5 12 -12", "#c8f0b4", 0.8),
      }),
      40 + turn * 0.06,
      turn === 0 ? 131 : 123,
      {turn},
    );
  // Stems end 2 units below the centre of their flower, as 22,76 does for 21,74, so the bloom
  // hides the end. Move both together.
  return (
    shadow(62) +
    stem("38,114 26,96 22,76") +
    stem("44,114 56,102 60,88") +
    stem("41,114 42,90 44,58") +
    heart(-88, GREEN.deep) +
    heart(88, GREEN.deep) +
    heart(0, GREEN.light) +
    flower(21, 74, 0.82) +
    flower(61, 86, 0.76) +
    flower(44, 56, 1.1)
  );
}

function sunflower(): string {
  // Starts 12 units from the centre, inside the disc's radius of 15.5, so the disc drawn later
  // hides the inner ends. Twelve copies at 30 degrees complete the circle.
  const petal = pen.form("M0 -12C-8 -20 -7 -28 0 -34C7 -28 8 -20 0 -12Z", "#ffc91f", {depth: 0.6});
  const petals = Array.from({length: 12}, (_, index) => moved(petal, 40, 46, {turn: index * 30})).join("");
  // Both leaves use one path, the second mirrored and 12 units lower. The eyes at 35 and 46 and
  // the mouth from 37.5 to 43.5 share the middle x 40.5.
  return (
    shadow(44) +
    pen.tube(curve("40,130 42,104 40,70"), GREEN.deep, 1.4) +
    moved(pen.form("M0 0C6 -16 20 -18 30 -12C26 2 12 8 0 0Z", GREEN.light, {shade: leafShade}), 41, 108) +
    moved(pen.form("M0 0C6 -16 20 -18 30 -12C26 2 12 8 0 0Z", GREEN.deep, {shade: leafShade}), 41, 120, {
      mirror: true,
    }) +
    petals +
    pen.form(ellipse(40, 46, 15.5), "#8a4a26", {depth: 1.4}) +
    pen.patch(ellipse(35, 44, 2.4), INK) +
    pen.patch(ellipse(46, 44, 2.4), INK) +
    pen.line("M37.500 49q3 3 6 0", INK, 0.8)
  );
}

/** Flowers; all have the sway animation. */
export const FLOWER_DRAWINGS: Readonly<Record<string, string>> = {
  ...hueFamily("tulip", tulip, ["orange", "purple", "red", "yellow"]),
  ...hueFamily("orchid", orchid, ["purple", "red", "white"]),
  ...hueFamily("cyclamen", cyclamen, ["red", "white"]),
  sunflower: sunflower(),
};
