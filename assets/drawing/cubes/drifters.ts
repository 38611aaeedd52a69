/*
 * Draws the jellyfish and the seahorse in the colours of a Hue, sharing the pen and the 100 by 100
 * space of the fish. Both join their parts back to front.
 */
import {INK, lit} from "../colors.ts";
import {glint} from "../pen.ts";
import {blob, curve, ellipse, polygon, ribbon} from "../shapes.ts";
import {eye, pen, rays} from "./fish.ts";
import type {Hue} from "./hues.ts";

export function jellyfish({body, fin, mark}: Hue): string {
  // Arms start at y 50, above the bell's hem, and come before the bell, which hides their tops. A
  // length of 35 ends at y 91.
  const arm = (x: number, length: number) =>
    pen.tube(
      curve([
        [x, 50],
        [x + 3, 56 + length * 0.3],
        [x - 3, 56 + length * 0.7],
        [x + 1, 56 + length],
      ]),
      fin,
      1.4,
    );
  const bell =
    "M10 50C10 2 90 2 90 50C90 60 81 63 76 56C70 63 62 63 57 56C53 62 47 62 43 56C38 63 30 63 24 56C19 63 10 60 10 50Z";
  return (
    arm(24, 22) +
    arm(41, 35) +
    arm(59, 35) +
    arm(76, 22) +
    pen.form(bell, body, {
      depth: 2,
      inside:
        pen.patch(ellipse(62, 23, 5), fin) +
        pen.patch(ellipse(75, 33, 3.6), fin) +
        pen.patch(ellipse(48, 16, 3), fin),
    }) +
    glint(pen, curve("20,40 24,28 33,20")) +
    pen.patch(ellipse(40, 41, 4.2), INK) +
    pen.patch(ellipse(66, 41, 4.2), INK) +
    pen.line("M48 44q5 5 10 0", INK, 0.8) +
    pen.patch(ellipse(33, 48, 4), mark, 0.5) +
    pen.patch(ellipse(73, 48, 4), mark, 0.5)
  );
}

export function seahorse({body, fin, mark}: Hue): string {
  // The third number of each point is the trunk's width: it swells to 30 at the belly and shrinks
  // to 4 at the tip of the curled tail.
  const trunk = ribbon(
    "60,22,22 50,34,20 46,48,30 51,62,27 53,74,17 47,86,12 35,90,9.5 27,83,8.5 31,75,7.5 38,78,4",
  );
  const head = blob("89,39 91,30 78,27 73,14 58,9 45,17 46,33 60,41 76,36");
  const crest = polygon("48,28 36,22 44,16 41,5 53,9 60,1.5 66,12", 4);
  const ridge = (y: number, x: number, width: number) =>
    pen.line(`M${x} ${y}q${width / 2} 5 ${width} 0`, mark, 0.7);
  // The back fin and crest come first so that trunk and head cover their bases; the head then
  // covers the top of the trunk.
  return (
    pen.form(blob("40,44 24,35 14,48 21,64 40,62"), fin, {
      inside: rays(fin, "M40 50L18 43", "M40 54L17 55"),
    }) +
    pen.form(crest, fin) +
    pen.form(trunk, body, {
      inside:
        pen.patch(blob("64,34 56,48 60,64 58,78 76,70 74,40"), lit(body, 0.6)) +
        ridge(45, 34, 26) +
        ridge(55, 36, 26) +
        ridge(65, 40, 22),
    }) +
    pen.form(head, body) +
    eye(64, 23, 6.6) +
    pen.patch(ellipse(62, 34, 3.6), mark, 0.5)
  );
}
