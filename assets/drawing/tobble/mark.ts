import {INK, mix, ORANGE, YELLOW} from "../colors.ts";
import {createPen, glint, moved, picture} from "../pen.ts";
import {curve, ellipse} from "../shapes.ts";

const pen = createPen(5.6);
const fine = createPen(4);
const deep = mix(ORANGE, INK, 0.3);
const HEAD = "M12 14C12 9 16 7 21 8C28 9 40 8 50 8A41 41 0 1 1 9 49C9 38 12 26 12 14Z";

/** The logo: a head whose forelock forms the tip of a pointer. Uses a 96 × 96 viewBox. */
export function markDrawing(color = YELLOW, shade = "#f5b521"): string {
  const eye = (x: number) =>
    pen.patch(ellipse(x, 44, 6.2, 7), INK) + pen.patch(ellipse(x - 1.9, 41.2, 2.2), "#ffffff");
  return (
    pen.form(HEAD, color, {depth: 1.3, shade}) +
    glint(pen, curve("21,40 24,30 31,22"), "#ffffff", 0.8) +
    pen.patch(ellipse(24, 58, 5.4, 4), "#ff7b5e", 0.55) +
    pen.patch(ellipse(76, 58, 5.4, 4), "#ff7b5e", 0.55) +
    eye(33) +
    eye(67) +
    fine.form("M29 61C29 52 40 50 50 50C60 50 71 52 71 61C71 71 61 75 50 75C39 75 29 71 29 61Z", ORANGE, {
      depth: 1,
    }) +
    fine.line(curve("32,60 40,65.5 50,67 60,65.5 68,60"), INK, 0.7) +
    fine.patch(ellipse(46, 56.5, 1.4), deep) +
    fine.patch(ellipse(54, 56.5, 1.4), deep)
  );
}

/** The logo as a standalone SVG. */
export const markPicture = () => picture(96, 96, `<title>Lumora</title>${markDrawing()}`);

/** A generic placeholder for a tobble image that fails to load. */
export const fallbackPicture = () =>
  picture(
    128,
    128,
    `<title>Tobble</title><path d="M0 0H128V128H0Z" fill="#fff1b8"/>${moved(markDrawing("#ffe98a", "#f4cf6a"), 21, 22, {scale: 0.9})}`,
  );
