/*
 * Builds the natural decor items as SVG strings and supplies the pen and contact shadow that the
 * lost things and plants also use. A drawing is a plain concatenation from back to front, shadow
 * first, because later SVG elements cover earlier ones. Everything is drawn once while the module
 * loads, so a lookup in the table at the end just returns a finished string. The pen and colour
 * constants must therefore be initialised above the first drawing that uses them.
 */
import {INK, lit, mix, shaded} from "../colors.ts";
import {createPen, glint} from "../pen.ts";
import {blob, curve, each, ellipse, polygon} from "../shapes.ts";

/**
 * Line widths and shading depths are multiples of this, so a line of 0.8 is 2.24 units wide. It is
 * a constant of its own because the moss divides it by its scale.
 */
const LINE_WIDTH = 2.8;

/** Decor items are drawn on 80 × 150 units, with their foot at (40, 127). */
export const pen = createPen(LINE_WIDTH);

/** A contact shadow. */
export const shadow = (width: number, x = 42, y = 128) =>
  pen.patch(ellipse(x, y, width / 2, width * 0.13 + 1.5), INK, 0.2);

const STONE = "#b3a6bd";

/**
 * The facet goes through `inside`, so it is clipped to the outline and may touch the edge. With
 * depth 3.4 the lit body shifts about 6.7 units left and 9.5 up, leaving a broad band of shade at
 * the lower right.
 */
function rock(outline: string, facet: string, color = STONE): string {
  return pen.form(blob(outline, 0.75), color, {
    depth: 3.4,
    shade: shaded(color, 0.3),
    inside: pen.patch(blob(facet, 0.6), lit(color, 0.4)),
  });
}

const mossCap = (outline: string) => pen.form(blob(outline), "#8fcf5a", {depth: 1});

const smallRock =
  shadow(52) + rock("15,124 19,107 34,98 50,102 62,118 58,131 38,135 20,132", "25,110 35,102 47,106 38,111");

/**
 * The paler second stone comes last, so it overlaps the right flank of the first.
 */
const mediumRock =
  shadow(60) +
  rock("12,124 14,106 26,92 42,90 58,99 67,116 64,130 40,135 18,132", "22,106 30,96 43,94 40,102 28,108") +
  rock("52,126 56,117 66,116 73,124 68,132 57,132", "59,121 65,119 63,123", "#cfc3d6");

const bigRock =
  shadow(72) +
  rock("6,124 7,98 20,76 38,68 56,76 70,94 75,118 70,131 40,137 12,133", "18,96 26,80 40,73 42,84 28,98") +
  pen.line(curve("54,92 50,102 56,110"), shaded(STONE, 0.45), 0.8);

/**
 * The moss follows the rock and its cracks, because it rises above the rock's top edge and would
 * be clipped if it were passed as `inside`.
 */
const hugeRock =
  shadow(76) +
  rock(
    "4,126 6,104 14,88 18,66 32,48 48,44 60,56 62,78 72,92 77,114 72,131 40,138 10,134",
    "24,72 32,56 46,50 47,60 34,76",
  ) +
  pen.line(curve("20,96 34,98 42,108"), shaded(STONE, 0.45), 0.8) +
  pen.line(curve("58,88 54,98 60,106"), shaded(STONE, 0.45), 0.8) +
  mossCap("20,62 30,46 48,40 62,53 60,62 52,56 46,64 38,57 31,66");

function shell(color: string): string {
  const fan =
    "M40 130C22 130 8 116 9 99C9 92 16 88 21 92C22 83 32 79 37 85C40 78 51 79 54 86C60 81 69 86 68 94C74 96 74 104 71 110C67 122 54 130 40 130Z";
  // The foot is painted before the fan, which hides its upper edge. The ribs all start at the
  // hinge (40, 130), and the growth line runs under them.
  return (
    shadow(60) +
    pen.form("M28 126L52 126L55 135Q40 139 25 135Z", shaded(color, 0.12)) +
    pen.form(fan, color, {
      depth: 2.2,
      inside:
        pen.line(curve("4,112 24,100 44,97 76,106"), lit(color, 0.55), 1.8) +
        each("13,96 27,86 45,83 62,90", (x, y) => pen.line(`M40 130L${x} ${y}`, shaded(color, 0.4), 0.8)),
    })
  );
}

/**
 * The heart is any SVG to show within the pearl, or an empty string for none. It is clipped to the
 * circle and lies below the reflected light at the bottom, while the two white highlights go over
 * the finished form.
 */
function pearl(color: string, heart: string): string {
  return (
    shadow(54) +
    pen.form(ellipse(40, 105, 27), color, {
      depth: 3.4,
      inside: heart + pen.patch(ellipse(49, 122, 13, 5), lit(color, 0.6), 0.7),
    }) +
    pen.patch(ellipse(29, 93, 7.5, 5.2), "#ffffff", 0.95) +
    pen.patch(ellipse(22, 104, 2.5), "#ffffff", 0.9)
  );
}

function starfish(): string {
  const color = "#ff9a62";
  // Tips and notches alternate, starting with the top tip. The dots below follow the same order,
  // one per arm, so moving an arm means moving its dot.
  const arms = "40,66 49,88 72,88 56,106 63,130 40,118 17,130 24,106 8,88 31,88";
  const dots = each("40,78 60,93 55,120 25,120 20,93", (x, y) => pen.patch(ellipse(x, y, 2.4), "#ffe1b8"));
  return (
    shadow(58) +
    pen.form(polygon(arms, 8), color, {depth: 1.8, inside: dots}) +
    pen.patch(ellipse(34, 99, 2.4), INK) +
    pen.patch(ellipse(46, 99, 2.4), INK) +
    pen.line("M37 103.500q3 3 6 0", INK, 0.8)
  );
}

function bone(): string {
  const color = "#fff6e3";
  const knuckles =
    "M-8 -30C-20 -32 -20 -46 -9 -46C-9 -56 9 -56 9 -46C20 -46 20 -32 8 -30L7 28C20 30 20 44 9 44C8 54 -8 54 -9 44C-20 44 -20 30 -7 28Z";
  // The bone is outlined around the origin, so it turns about its own middle before it is moved to
  // (40, 84). The shadow stays outside the group to remain level.
  return (
    shadow(40, 36) +
    `<g transform="translate(40 84) rotate(24)">${pen.form(knuckles, color, {depth: 1.6})}${glint(pen, "M-3.500 -24L-3 8")}</g>`
  );
}

function log(): string {
  const bark = "#a8693f";
  // The cut end is centred at (20, 114) with a half-height of 20, so it spans 94 to 134 and covers
  // the open left end of the trunk. Its rings have depth 0 to look flat.
  return (
    shadow(76, 42, 129) +
    pen.form("M20 94L60 88C74 88 78 100 78 110C78 122 72 129 62 130L22 134Z", bark, {
      depth: 3,
      inside:
        pen.line(curve("30,100 48,99 70,95"), shaded(bark, 0.35), 0.8) +
        pen.line(curve("34,112 52,113 76,108"), shaded(bark, 0.35), 0.8),
    }) +
    pen.form("M50 91L52 76L61 74L62 89Z", bark) +
    pen.form(ellipse(20, 114, 15, 20), "#f0c38c", {depth: 0}) +
    pen.form(ellipse(20, 114, 9, 13), "#6b3a2a", {depth: 0}) +
    pen.form(blob("30,96 36,86 48,84 60,88 56,96 48,94 42,101"), "#8fcf5a", {depth: 1})
  );
}

function moss(scale: number): string {
  const color = "#7cc456";
  const tufts = each("28,108 44,100 56,114 36,122 20,120 48,124", (x, y) =>
    pen.line(`M${x - 3.5} ${y}q3.500 -5 7 0`, mix(color, "#1f5f3f", 0.55), 0.9),
  );
  const blossoms = each("34,95 60,106 18,110", (x, y) => pen.patch(ellipse(x, y, 2.8), "#fff6b0"));
  const cushion = blob("6,126 8,112 18,104 26,92 42,88 56,95 64,104 74,114 74,128 56,134 24,134");
  // Scaling is about (40, 130), so the cushion shrinks towards its foot. Its pen is widened to
  // compensate: at 0.6 the outline is 2.8 / 0.6 = 4.67 units, which scales back to 2.8. The tufts
  // use the ordinary pen and do get thinner. The shadow is outside the group, so its width is
  // scaled separately.
  return (
    shadow(72 * scale) +
    `<g transform="translate(40 130) scale(${scale}) translate(-40 -130)">${createPen(LINE_WIDTH / scale).form(cushion, color, {depth: 2.4, shade: mix(color, "#1f5f3f", 0.4), inside: tufts + blossoms})}</g>`
  );
}

/** Natural ground objects. */
export const FOUND_DRAWINGS: Readonly<Record<string, string>> = {
  "small-rock": smallRock,
  "medium-rock": mediumRock,
  "big-rock": bigRock,
  "huge-rock": hugeRock,
  "orange-shell": shell("#ffa04d"),
  "red-shell": shell("#f4645f"),
  "white-shell": shell("#fff3ea"),
  "glass-pearl": pearl(
    "#c9f0ff",
    pen.line(curve("24,118 34,108 44,110 54,96"), "#ff7b99", 2.2) +
      pen.line(curve("28,123 38,114 48,115 58,102"), "#8081ff", 2),
  ),
  "teal-pearl": pearl("#4fd3c2", ""),
  "yellow-pearl": pearl("#ffd84a", ""),
  starfish: starfish(),
  bone: bone(),
  log: log(),
  moss: moss(1),
  "mini-moss": moss(0.6),
};
