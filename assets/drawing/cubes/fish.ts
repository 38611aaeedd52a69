/*
 * Draws each fish as a string of SVG layers and supplies the pen, eye and fin rays that the
 * drifters also use. Point lists become outlines through blob, curve or polygon, and the pen turns
 * those into markup. Tail and back fins come before the flank so that the body hides their bases;
 * details such as the eye follow it. Some fish take their colours from a Hue, the others have
 * fixed ones.
 */
import {INK, lit, ORANGE, shaded} from "../colors.ts";
import {createPen} from "../pen.ts";
import {blob, curve, each, ellipse, polygon} from "../shapes.ts";
import type {Hue} from "./hues.ts";

/** Swimmers use a 100 × 100 viewBox and face right. */
export const pen = createPen(4.4);

/** The eye shared by all creatures. */
export function eye(x: number, y: number, radius = 7): string {
  // The offsets to the right make the creature look ahead. The pupil reaches 0.2 + 0.62 = 0.82 of
  // the radius, so it stays within the white; the highlight must come last to lie on the pupil.
  return (
    pen.patch(ellipse(x, y, radius), "#ffffff") +
    pen.line(ellipse(x, y, radius), INK, 0.6) +
    pen.patch(ellipse(x + radius * 0.2, y, radius * 0.62), INK) +
    pen.patch(ellipse(x + radius * 0.4, y - radius * 0.26, radius * 0.24), "#ffffff")
  );
}

/** Fin rays, thin so that they vanish when small instead of muddying the fin. */
export const rays = (color: string, ...paths: string[]) =>
  paths.map(path => pen.line(path, shaded(color, 0.32), 0.5)).join("");

/** The pectoral fin. Its outline is open at the base, or it would look like a mouth. */
function nearFin(x: number, y: number, color: string, size = 1): string {
  // Scales offsets about the fin's root at x,y: with size 0.8 at 66,55, the offset -20,11 becomes
  // 50,63.8.
  const point = (dx: number, dy: number) => `${x + dx * size} ${y + dy * size}`;
  // Has no closing Z. SVG fills an open path as if it were closed, so the patch is complete while
  // the line leaves the stretch between 1,8 and 0,0 without a stroke.
  const edge = `M${point(0, 0)}C${point(-8, -1)} ${point(-20, 3)} ${point(-20, 11)}C${point(-20, 19)} ${point(-9, 19)} ${point(1, 8)}`;
  return (
    pen.patch(edge, lit(color, 0.25)) +
    rays(color, `M${point(-5, 6)}L${point(-14, 11)}`) +
    pen.line(edge, INK, 0.85)
  );
}

/**
 * Starts at the snout and runs 9 units back, so x,y must lie near the front of the flank.
 */
const smile = (x: number, y: number) =>
  pen.line(
    curve([
      [x, y],
      [x - 4, y + 3],
      [x - 9, y + 2.5],
    ]),
    INK,
    0.75,
  );

export function angelfish({body, fin, mark}: Hue): string {
  const dorsal = blob("66,32 54,16 30,6 36,22 34,42 50,46");
  // The dorsal fin mirrored about y 50: 54,16 becomes 54,84. The rays of the two fins mirror each
  // other in the same way, so a change to one fin needs its counterpart in the other.
  const anal = blob("66,68 54,84 30,94 36,78 34,58 50,54");
  const tail = blob("38,50 24,39 7,33 13,50 7,67 24,61");
  const flank = blob("92,52 80,37 60,27 42,38 31,50 42,62 60,73 80,66");
  // Runs from y 16 to 84 although the flank's points span only 27 to 73, so a stripe crosses the
  // whole body wherever it is placed. The middle lies 4 units further back than the ends.
  const stripe = (x: number, width: number) =>
    pen.line(
      curve([
        [x + 3, 16],
        [x - 1, 50],
        [x + 3, 84],
      ]),
      mark,
      width,
    );
  return (
    pen.tube(curve("70,66 70,80 62,92"), fin, 0.5) +
    pen.form(tail, fin, {inside: rays(fin, "M34 50L10 41", "M34 50L10 59")}) +
    pen.form(dorsal, fin, {inside: rays(fin, "M56 34L38 12", "M46 40L35 22")}) +
    pen.form(anal, fin, {inside: rays(fin, "M56 66L38 88", "M46 60L35 78"), depth: 0.8}) +
    pen.form(flank, body, {inside: stripe(42, 1.5) + stripe(60, 1.9)}) +
    smile(90, 56) +
    eye(76, 47, 6.6)
  );
}

export function discus({body, fin, mark}: Hue): string {
  // Surrounds the flank: its points reach from y 8 to 92 and the flank's from 19 to 81, which
  // leaves a rim of about 11 units above and below.
  const fringe = blob("80,22 64,8 45,8 29,20 23,40 23,60 29,80 45,92 64,92 80,78");
  const tail = blob("32,50 18,40 5,37 8,50 5,63 18,60");
  const flank = blob("94,54 86,33 64,19 42,26 30,50 42,74 64,81 86,71");
  // Swings up, down and up again over 44 units. The outer two waves start at 32 instead of 28
  // because the flank is narrower there.
  const wave = (y: number, bend: number, from = 28) =>
    pen.line(
      curve([
        [from, y],
        [from + 11, y - bend],
        [from + 22, y + bend],
        [from + 33, y - bend],
        [from + 44, y],
      ]),
      mark,
      0.85,
    );
  return (
    pen.form(tail, fin, {inside: rays(fin, "M28 50L8 44", "M28 50L8 56")}) +
    pen.form(fringe, fin, {
      inside: rays(fin, "M58 20L54 4", "M42 28L32 12", "M58 80L54 96", "M42 72L32 88"),
    }) +
    pen.form(flank, body, {inside: wave(33, 3, 32) + wave(45, 3) + wave(57, 3) + wave(69, 3, 32)}) +
    nearFin(66, 55, fin, 0.8) +
    smile(91, 59) +
    eye(78, 46, 7)
  );
}

export function guppy({body, fin, mark}: Hue): string {
  // Takes up about half of the drawing. The points from 11,25 to 11,75 alternate between x 5 and
  // about 10 for a wavy rear edge, and the base at 56,50 lies under the flank, which starts at 44.
  const tail = blob("56,50 44,36 26,17 9,11 11,25 5,37 10,50 5,63 11,75 9,89 26,83 44,64");
  // Each triple is x, y and radius. The spots are symmetric about y 50, with 27 facing 73 and 39
  // facing 61.
  const spots = each("19,27,5 16,50,5 19,73,5 33,39,4 33,61,4", (x, y, radius) =>
    pen.patch(ellipse(x, y, radius), mark),
  );
  const flank = blob("95,51 86,40 68,36 50,43 44,50 50,58 68,66 86,62");
  return (
    pen.form(tail, fin, {inside: spots}) +
    pen.form(blob("76,40 66,24 50,19 56,40"), fin, {inside: rays(fin, "M66 40L58 24")}) +
    pen.form(flank, body, {
      inside: pen.patch(blob("44,53 68,57 96,55 86,74 50,72"), lit(body, 0.7)),
    }) +
    smile(93, 55) +
    eye(82, 48, 6.2)
  );
}

export function koi({body, fin, mark}: Hue): string {
  const tail = blob("30,50 20,34 4,24 12,46 3,68 19,64");
  const flank = blob("96,54 86,41 64,34 40,39 22,50 40,62 64,70 86,66");
  // The mark patches begin above the back, at y 30 against the flank's 34, so that their colour
  // runs up to the outline. Instead of a smile, two short lines hang from the chin; they follow
  // the flank because they start on it.
  return (
    pen.form(tail, fin, {inside: rays(fin, "M28 48L9 32", "M28 52L9 62")}) +
    pen.form(blob("70,37 58,19 40,22 44,41"), fin, {inside: rays(fin, "M60 36L50 22")}) +
    pen.form(blob("50,66 40,82 30,78 36,60"), fin) +
    pen.form(flank, body, {
      inside:
        pen.patch(blob("72,30 64,47 46,51 38,30"), mark) +
        pen.patch(blob("96,32 80,35 75,42 84,46 98,44"), mark) +
        pen.patch(blob("34,44 32,64 18,58 18,42"), mark),
    }) +
    nearFin(68, 60, fin, 0.95) +
    pen.line(curve("92,60 94,67 90,73"), INK, 0.7) +
    pen.line(curve("86,64 86,71 81,75"), INK, 0.7) +
    eye(82, 51, 6)
  );
}

export function oscar({body, fin, mark}: Hue): string {
  const tail = blob("28,50 17,35 6,38 4,52 6,65 17,68");
  const flank = blob("95,55 87,36 63,25 39,31 22,50 39,70 63,77 87,70");
  // The eyespot near the tail is an orange disc of radius 8 under an ink disc of 4.6, which leaves
  // a ring 3.4 wide. The ink must therefore come second.
  return (
    pen.form(tail, fin, {inside: rays(fin, "M26 48L6 44", "M26 54L6 60")}) +
    pen.form(blob("76,30 58,12 32,14 19,32 36,42"), fin, {
      inside: rays(fin, "M60 28L54 10", "M44 32L36 14"),
    }) +
    pen.form(blob("62,74 50,91 28,86 21,68 40,60"), fin, {inside: rays(fin, "M46 72L40 88")}) +
    pen.form(flank, body, {
      inside:
        pen.patch(blob("70,20 62,42 52,42 50,20"), mark) +
        pen.patch(blob("54,62 48,84 36,80 42,62"), mark) +
        pen.patch(ellipse(34, 50, 8), ORANGE) +
        pen.patch(ellipse(34, 50, 4.6), INK),
    }) +
    nearFin(68, 57, fin, 0.9) +
    smile(92, 60) +
    eye(80, 46, 7)
  );
}

export function goldfish({body, fin, mark}: Hue): string {
  const upper = blob("38,48 30,28 12,10 4,20 8,42 24,54");
  const lower = blob("38,54 26,53 8,60 4,78 14,88 30,74");
  const flank = blob("95,53 86,35 64,26 43,34 31,51 43,69 64,77 86,71");
  // An arc 12 units tall that bulges 5 units towards the tail. The four calls form two columns, at
  // x 60 and 50, with the rear one set 5 or 6 units lower so that the scales look staggered.
  const scale = (x: number, y: number) =>
    pen.line(
      curve([
        [x, y - 6],
        [x - 5, y],
        [x, y + 6],
      ]),
      mark,
      0.6,
    );
  // The lower tail lobe comes first, so the upper one overlaps it where they meet, and the flank
  // then covers both bases.
  return (
    pen.form(lower, fin, {inside: rays(fin, "M36 56L12 80", "M34 54L8 68")}) +
    pen.form(upper, fin, {inside: rays(fin, "M34 46L8 26", "M36 44L17 16")}) +
    pen.form(blob("76,31 66,9 44,9 45,37"), fin, {inside: rays(fin, "M64 28L58 10", "M54 30L50 14")}) +
    pen.form(flank, body, {
      inside:
        pen.patch(blob("36,68 62,70 96,64 84,88 40,88"), lit(body, 0.55)) +
        scale(60, 40) +
        scale(60, 53) +
        scale(50, 46) +
        scale(50, 58),
    }) +
    nearFin(71, 61, fin, 0.85) +
    smile(93, 58) +
    eye(80, 46, 7)
  );
}

export function clownfish(): string {
  const coat = "#ff7a1f";
  const flank = blob("95,54 86,36 63,26 41,34 24,50 41,67 63,76 86,70");
  // Strokes the same curve twice, the ink first: white at 2.5 over ink at 3.9 leaves a dark rim of
  // 0.7 on either side.
  const band = (points: string) =>
    pen.line(curve(points), INK, 3.9) + pen.line(curve(points), "#ffffff", 2.5);
  // Darkens only the rear of the tail: the ellipse is centred at x 1 with a radius of 9, so it
  // ends at x 10.
  const tip = (path: string) => pen.patch(path, INK);
  return (
    pen.form(blob("28,50 17,35 5,39 4,51 5,62 17,66"), coat, {inside: tip(ellipse(1, 51, 9, 20))}) +
    pen.form(blob("78,32 64,12 50,21 36,15 26,40"), coat) +
    pen.form(blob("62,72 50,90 34,82 38,62"), coat) +
    pen.form(flank, coat, {
      inside:
        band("70,18 67,36 71,50 67,66 70,84") +
        band("45,18 43,50 45,84") +
        pen.line("M27 38L27 64", "#ffffff", 1.6),
    }) +
    nearFin(63, 56, coat, 0.8) +
    smile(93, 59) +
    eye(82, 47, 6.6)
  );
}

export function neonTetra(): string {
  const flank = blob("96,53 87,40 65,33 41,41 24,50 41,59 65,69 87,65");
  const glass = "#d5eef9";
  // The order inside the flank matters: pale belly, red patch over it, then the blue stripe, and
  // last the thin light line that runs along the blue as its shine.
  return (
    pen.form(blob("29,50 15,34 4,29 11,50 4,71 15,66"), glass) +
    pen.form(blob("67,37 58,19 46,22 50,41"), glass) +
    pen.form(blob("54,64 44,82 35,76 40,58"), glass) +
    pen.form(flank, "#35506f", {
      depth: 0,
      inside:
        pen.patch(blob("98,54 60,52 18,48 18,84 98,84", 0.4), "#fbfaf2") +
        pen.patch(blob("64,52 40,49 18,46 18,68 44,70 62,64"), "#ff2f45") +
        pen.line(curve("96,46 66,45 24,48"), "#12c8ff", 2.4) +
        pen.line(curve("88,44 66,42.5 40,45"), "#b8f6ff", 0.7),
    }) +
    smile(94, 57) +
    eye(83, 49, 6.6)
  );
}

export function sardine(): string {
  const flank = blob("97,52 85,41 61,36 37,42 20,50 37,58 61,65 85,62");
  // These follow the blue back patch, whose lower edge passes close to them, so that the patch
  // doesn't cut into their upper halves.
  const dots = [42, 52, 62].map(x => pen.patch(ellipse(x, 50.5, 2.3), "#27406e")).join("");
  const fin = "#a9c3d8";
  return (
    pen.form(blob("25,50 13,33 3,27 10,50 3,73 13,67"), fin) +
    pen.form(blob("63,39 54,23 44,27 47,42"), fin) +
    pen.form(blob("56,62 48,76 40,73 46,60"), fin) +
    pen.form(flank, "#e6eff4", {
      inside: pen.patch(blob("98,45 60,45 16,49 16,26 98,26", 0.4), "#4a7fc0") + dots,
    }) +
    pen.line(curve("74,43 71,52 74,60"), INK, 0.6) +
    eye(84, 50, 6)
  );
}

export function swordfish(): string {
  const coat = "#4f78c4";
  // Ends at x 78, well short of the other fish, to leave room for the bill that reaches 96. The
  // bill's base at 68 lies beneath the flank.
  const flank = blob("78,51 70,40 52,34 30,41 16,50 30,59 52,67 70,62");
  return (
    pen.form(polygon("68,44 96,49 96,52 68,57", 1.5), "#c9d8f5", {depth: 0.6}) +
    pen.form(blob("22,50 13,30 5,14 4,32 9,50 4,68 5,86 13,70", 0.9), coat) +
    pen.form(blob("64,38 54,8 42,10 42,24 32,44", 0.8), coat, {inside: rays(coat, "M54 36L50 14")}) +
    pen.form(blob("54,62 44,88 33,84 38,58", 0.9), coat) +
    pen.form(flank, coat, {
      inside: pen.patch(blob("82,53 50,54 12,51 12,80 82,80", 0.4), "#f4f6fc"),
    }) +
    eye(66, 47, 6)
  );
}

export function babyShark(): string {
  const coat = "#86a7cd";
  const flank = blob("96,49 86,34 62,27 37,36 20,48 38,62 62,73 88,66");
  // The back fin is drawn before the flank and the side fin after it, so one rises from behind the
  // body and the other lies across the belly. The tooth comes before the mouth line, which then
  // covers its upper edge.
  return (
    pen.form(blob("26,49 17,28 5,13 8,40 6,66 17,62", 0.9), coat) +
    pen.form(polygon("72,32 50,5 42,38", 8), coat) +
    pen.form(flank, coat, {
      inside: pen.patch(blob("100,54 74,56 44,56 16,51 18,90 100,90", 0.5), "#fbf8f0"),
    }) +
    pen.line("M60 44q-3 5 0 10", INK, 0.65) +
    pen.line("M53 45q-3 4.500 0 9", INK, 0.65) +
    pen.form(polygon("68,60 48,62 42,90", 7), coat, {depth: 0.8}) +
    pen.patch("M89 59.500l-2 5-3.500-3.500Z", "#ffffff") +
    pen.line(curve("93,56 85,62 75,62"), INK, 0.8) +
    eye(79, 45, 7)
  );
}
