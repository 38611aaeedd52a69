/*
 * Draws a round, bare-headed figure without clothes or glasses, using the same code as the
 * numbered tobbles, then shrinks it and sets it on a faint shadow.
 */
import {INK} from "../colors.ts";
import {moved} from "../pen.ts";
import {ellipse} from "../shapes.ts";
import {BUILDS, lightBelly, pen, YELLOW_COAT} from "./body.ts";
import {laughingBill, plainEyes} from "./face.ts";
import {bare} from "./hats.ts";
import {tobbleFigure} from "./tobble.ts";

const SCALE = 0.72;

/** The waving mascot for emblems. Uses an 80 × 150 viewBox, anchored at (40, 127). */
export function standingTobble(): string {
  const figure = tobbleFigure({
    hat: bare,
    build: BUILDS.round,
    coat: YELLOW_COAT,
    pattern: lightBelly,
    eyes: plainEyes,
    bill: laughingBill,
    held: () => "",
    glasses: eyes => eyes,
    outfit: body => body,
    color: YELLOW_COAT.color,
    trim: YELLOW_COAT.color,
  });
  // The shifts subtract the scaled anchor, so that (64, 114) lands on (40, 128): across, 40 − 64 ×
  // 0.72 = −6.08.
  return (
    pen.patch(ellipse(41, 129, 27, 5), INK, 0.2) +
    moved(figure, 40 - 64 * SCALE, 128 - 114 * SCALE, {scale: SCALE})
  );
}
