/*
 * Builds the man-made decor items as SVG strings, using the pen and shadow of the ground things so
 * that both sets share line weight and lighting. Parts are joined from back to front, and many
 * joints rely on this: a later part hides the raw end of an earlier one. Leaning objects are drawn
 * upright and then rotated as a group, while their shadow stays outside it and level. Sand, where
 * present, comes last to bury the foot. The table at the end runs each function at load time and
 * keeps the resulting strings.
 */
import {INK, lit, ORANGE, PAPER, shaded, YELLOW} from "../colors.ts";
import {glint} from "../pen.ts";
import {blob, box, curve, each, ellipse, polygon, starPoints} from "../shapes.ts";
import {pen, shadow} from "./ground-things.ts";

const STEEL = "#6f8fc9";
const WOOD = "#e3a765";
/**
 * Shared by the cap, the bottle's ribbon, the compass needle, the dice, the life saver and the
 * plunger, so a change recolours them all.
 */
const RED = "#f2504b";

/**
 * Positive turns are clockwise, as y points down. The default pivot is the foot, so a turn of 6
 * moves a point 93 units above it about 9.7 units to the right while the foot stays in place.
 */
const tilted = (drawing: string, turn: number, x = 40, y = 127) =>
  `<g transform="rotate(${turn} ${x} ${y})">${drawing}</g>`;

/** Sand heaped around a half-buried object. */
const heap = (x: number, width: number, color = "#f1d9a6") =>
  pen.form(
    blob([
      [x - width / 2, 131],
      [x - width / 4, 124],
      [x + width / 6, 123],
      [x + width / 2, 131],
      [x, 135],
    ]),
    color,
    {depth: 0.8},
  );

function anchor(): string {
  const arms =
    "M38 122C22 121 11 110 9 98L3 102L7 84L22 93L16 96C20 104 26 109 34 111L34 62L23 62L23 54L34 54L34 46L42 46L42 54L53 54L53 62L42 62L42 111C50 109 56 104 60 96L54 93L69 84L73 102L67 98C65 110 54 121 38 122Z";
  // The ring comes before the shank, which then overlaps its lower edge. The sand is left out of
  // the tilt so that it lies flat.
  return (
    shadow(56) +
    tilted(
      pen.tube(ellipse(38, 38, 8), STEEL, 1.5) +
        pen.form(arms, STEEL, {depth: 1.2}) +
        glint(pen, "M38 66L38 88"),
      6,
    ) +
    heap(38, 44)
  );
}

function beerCap(): string {
  const rim = polygon(starPoints(40, 102, 31, 27.5, 18), 2.5);
  // The dark copy is offset by (2, 4) and one unit smaller, so it shows only at the lower right,
  // as the thickness of the cap.
  return (
    shadow(56) +
    pen.form(polygon(starPoints(42, 106, 30, 26.5, 18), 2.5), "#b8263a", {depth: 0}) +
    pen.form(rim, RED, {depth: 1.4}) +
    pen.form(ellipse(40, 102, 19), PAPER, {
      depth: 0,
      inside: pen.patch(polygon(starPoints(40, 103, 13, 6, 5), 1.5), "#f5b21a"),
    }) +
    glint(pen, curve("17,96 21,87 28,81"))
  );
}

function bottle(): string {
  const glass = "#8fdcb4";
  // The cork reaches down behind the neck, which is painted over it. The letter is clipped to the
  // glass and turned by -14, so after the bottle's own tilt of 13 it stands almost upright at -1.
  return (
    shadow(44, 36) +
    tilted(
      pen.form(box(34, 35, 12, 13, 2), "#d99a5b") +
        pen.form(
          "M33 45L47 45L47 62C58 68 60 74 60 84L60 121Q60 129 52 129L28 129Q20 129 20 121L20 84C20 74 22 68 33 62Z",
          glass,
          {
            depth: 2,
            inside: `<g transform="rotate(-14 40 98)">${pen.form(box(31, 80, 19, 36, 3), "#fff1cf", {depth: 0.6})}${pen.form(box(29.5, 93, 22, 7, 2), RED, {depth: 0})}</g>`,
          },
        ) +
        glint(pen, curve("26,84 27,77 32,72")) +
        glint(pen, "M26 92L26 100"),
      13,
    )
  );
}

function compass(): string {
  const brass = "#f0b63a";
  // Only the needle is turned, about the centre of the dial (40, 99), so the four marks stay
  // level. Its tips are 17 units from the centre, which keeps them within the face of radius 22 at
  // any angle.
  return (
    shadow(56) +
    pen.tube(ellipse(40, 62, 6), brass, 1.2) +
    pen.form(ellipse(40, 99, 31), brass, {depth: 2}) +
    pen.form(ellipse(40, 99, 22), PAPER, {depth: 0}) +
    each("40,81 58,99 40,117 22,99", (x, y) => pen.patch(ellipse(x, y, 1.7), INK)) +
    tilted(
      pen.patch("M40 82L46 99L34 99Z", RED) +
        pen.patch("M40 116L46 99L34 99Z", STEEL) +
        pen.line("M40 82L46 99L40 116L34 99Z", INK, 0.7),
      32,
      40,
      99,
    ) +
    pen.patch(ellipse(40, 99, 2.4), INK)
  );
}

function cone(): string {
  // The white bands are strokes about 12.6 units thick that overshoot the sides, and the clip
  // trims them to the slope. At y = 78 the cone spans roughly 28 to 52, while the band runs from
  // 22 to 58.
  return (
    shadow(68) +
    pen.form("M8 122L40 112L73 122L73 127L40 138L8 127Z", ORANGE, {depth: 1}) +
    pen.form("M34 50Q40 46 46 50L62 122Q40 132 18 122Z", ORANGE, {
      depth: 2.4,
      inside:
        pen.line("M22 78Q40 86 58 78", "#ffffff", 4.5) + pen.line("M14 101Q40 112 66 101", "#ffffff", 4.5),
    })
  );
}

function cottonSwab(): string {
  // One end of the swab, from 16 units above y to 13 below. Both ends are painted over the stick
  // to hide where it stops.
  const tuft = (y: number) =>
    pen.form(
      blob([
        [40, y - 16],
        [49, y - 10],
        [50, y + 3],
        [45, y + 13],
        [35, y + 13],
        [30, y + 3],
        [31, y - 10],
      ]),
      "#ffffff",
      {depth: 1.4},
    );
  return (
    shadow(36, 34) +
    tilted(pen.form(box(37, 50, 6, 70, 2), "#81d8ff", {depth: 0.6}) + tuft(44) + tuft(117), 20, 40, 118)
  );
}

function dice(): string {
  // Written as a raw ellipse because each pip is turned about its own centre, to follow the slant
  // of its face.
  const pip = (x: number, y: number, rx: number, ry: number, turn: number) =>
    `<ellipse cx="${x}" cy="${y}" rx="${rx}" ry="${ry}" transform="rotate(${turn} ${x} ${y})" fill="${INK}"/>`;
  // The hexagon's own colour serves as the top face, and two patches darken the sides. Patches
  // have no outline, so the three edges meeting at (40, 102) are inked afterwards. The single top
  // pip is flattened, and the side pips are taller than wide.
  return (
    shadow(62) +
    pen.form(polygon("40,74 68,88 68,118 40,134 12,118 12,88", 5), "#fffdf8", {
      depth: 0,
      inside:
        pen.patch("M40 102L68 88L68 118L40 134Z", "#e2c6d2") +
        pen.patch("M12 88L40 102L40 134L12 118Z", "#f7e6e6"),
    }) +
    pen.line("M13 88.500L40 102L67 88.500M40 102L40 133", INK, 0.8) +
    `<ellipse cx="40" cy="88" rx="6" ry="3.400" fill="${RED}"/>` +
    pip(20, 98, 2.7, 3.6, -8) +
    pip(32, 122, 2.7, 3.6, -8) +
    pip(26, 110, 2.7, 3.6, -8) +
    pip(48, 104, 2.7, 3.6, 8) +
    pip(60, 98, 2.7, 3.6, 8) +
    pip(48, 122, 2.7, 3.6, 8) +
    pip(60, 116, 2.7, 3.6, 8)
  );
}

function toiletPaper(color: string, core: string, glitter = ""): string {
  // The loose sheet is painted first so that it hangs from behind the roll. The top ellipse spans
  // x 12 to 66, exactly the width of the body, and must change with it. Glitter goes last and is
  // not clipped.
  return (
    shadow(62) +
    pen.form("M60 90L74 94L74 129Q66 133 60 129Z", color) +
    pen.form("M12 84C12 70 66 70 66 84L66 122C66 138 12 138 12 122Z", color, {
      depth: 2.6,
      inside: pen.line("M12 108Q39 122 66 108", shaded(color, 0.25), 0.6),
    }) +
    pen.form(ellipse(39, 84, 27, 12), lit(color, 0.35), {depth: 0}) +
    pen.form(ellipse(39, 84, 10, 4.8), core, {depth: 0}) +
    glitter
  );
}

function lifeSaver(): string {
  // Two circles in one path. They make a ring only under the even-odd rule, which the group below
  // sets.
  const ring = `${ellipse(40, 98, 33)}${ellipse(40, 98, 14)}`;
  // The wedges start at the centre and reach 43 units out, beyond the outer radius of 33. Clipping
  // to the ring turns them into bands.
  const bands = [45, 135, 225, 315]
    .map(
      turn =>
        `<path d="M40 98L${40 + 14} 55L${40 - 14} 55Z" transform="rotate(${turn} 40 98)" fill="${RED}"/>`,
    )
    .join("");
  // Both rules are needed: `fill-rule` keeps the hole out of the fill and `clip-rule` out of the
  // clip path, which inherits it from this group. The ordinary shading is off, so a faint ink arc
  // at the lower right replaces it.
  return (
    shadow(58) +
    `<g fill-rule="evenodd" clip-rule="evenodd">${pen.form(ring, "#fffdf8", {depth: 0, inside: `${bands}<path d="M40 131A33 33 0 0 0 73 98L66 92A28 28 0 0 1 34 126Z" fill="${INK}" opacity="0.13"/>`})}</g>` +
    glint(pen, curve("15,88 20,78 28,71"))
  );
}

function lock(): string {
  // The shackle ends at y = 92, behind the body that starts at 88, so its round line ends stay
  // hidden.
  return (
    shadow(58) +
    pen.tube("M25 92L25 76C25 56 55 56 55 76L55 92", "#c3cfe2", 2.6) +
    pen.form(box(12, 88, 56, 44, 10), "#ffc93c", {depth: 2}) +
    pen.patch(ellipse(40, 106, 5.5), INK) +
    pen.patch("M37.500 106L42.500 106L45 120L35 120Z", INK) +
    glint(pen, "M19 98L19 106")
  );
}

function mug(): string {
  const color = "#8081ff";
  // The handle begins inside the body's right edge and is painted first, so the body covers its
  // ends. The drink sits 4 units lower than the opening and is clipped to it, which leaves the
  // inner wall visible at the back.
  return (
    shadow(58, 38) +
    pen.tube("M56 94C76 88 76 118 56 116", color, 2.2) +
    pen.form("M10 82L58 82L57 120C57 136 11 136 11 120Z", color, {depth: 2.4}) +
    pen.form(ellipse(34, 82, 24, 8), "#f3f2ff", {
      depth: 0,
      inside: pen.patch(ellipse(34, 86, 20, 7), "#7a4630"),
    }) +
    pen.patch(
      "M34 122C20 112 22 100 29 100C32 100 34 103 34 105C34 103 36 100 39 100C46 100 48 112 34 122Z",
      YELLOW,
    )
  );
}

function pencil(): string {
  // Rubber, ferrule, shaft and tip each cover the end of the part before. The shaft has depth 0
  // because its strips supply the light and dark sides. The lead is a wider triangle that the clip
  // cuts to the slope of the tip.
  return (
    shadow(36, 34) +
    tilted(
      pen.form(box(30, 108, 20, 16, 5), "#ff8fa8") +
        pen.form(box(30, 98, 20, 13, 1), "#cfd8e6", {
          depth: 0.6,
          inside: pen.line("M28 104.500L52 104.500", INK, 0.5),
        }) +
        pen.form("M30 100L30 50L50 50L50 100Z", "#ffcf33", {
          depth: 0,
          inside:
            pen.patch("M43.500 40L52 40L52 102L43.500 102Z", "#f0a418") +
            pen.patch("M28 40L36 40L36 102L28 102Z", "#ffe37d"),
        }) +
        pen.form("M30 51L40 24L50 51Q45 47 40 51Q35 47 30 51Z", "#ffe2b8", {
          depth: 0.6,
          inside: pen.patch("M34 36L40 20L46 36Z", INK),
        }),
      17,
      40,
      122,
    )
  );
}

function plunger(): string {
  // The stick runs to about y = 100 and the cup starts at 94, so the cup must follow it.
  return (
    shadow(60) +
    pen.form(box(35.5, 34, 9, 66, 4), WOOD, {depth: 0.8}) +
    pen.form("M30 94Q40 88 50 94C52 104 66 106 67 122C67 134 13 134 13 122C14 106 28 104 30 94Z", RED, {
      depth: 2.4,
    }) +
    pen.line("M14 122Q40 132 66 122", INK, 0.7) +
    glint(pen, curve("23,115 26,109 31,105"))
  );
}

function poolBall(): string {
  // The shade is given explicitly for this very dark ball. The two loops of the 8 are 0.6 units
  // apart, less than the stroke of about 3.1, so they join.
  return (
    shadow(56) +
    pen.form(ellipse(40, 104, 28), "#40303f", {depth: 3, shade: "#241624"}) +
    pen.patch(ellipse(43, 102, 13), "#ffffff") +
    pen.line(`${ellipse(43, 97.5, 3.2)}${ellipse(43, 105.5, 4.2)}`, INK, 1.1) +
    pen.patch(ellipse(27, 89, 5, 3.6), "#ffffff", 0.85)
  );
}

function surfboard(): string {
  const board = "M40 14C56 30 60 62 57 92C55 110 50 122 46 130L34 130C30 122 25 110 23 92C20 62 24 30 40 14Z";
  // Stripes and centre line run past the outline on purpose and are clipped to the board. The sand
  // then covers the tail.
  return (
    shadow(40) +
    tilted(
      pen.form(board, "#5edbc4", {
        depth: 1.4,
        inside:
          pen.patch("M10 58L70 40L70 56L10 74Z", YELLOW) +
          pen.patch("M10 78L70 60L70 70L10 88Z", "#ff7b99") +
          pen.line("M40 10L40 132", "#fffdf6", 0.8),
      }),
      7,
    ) +
    heap(39, 40)
  );
}

function toothbrush(): string {
  // The bristles start at x = 46, just behind the handle's edge at 47, and are painted first so
  // that no gap shows.
  return (
    shadow(32, 36) +
    tilted(
      pen.form("M46 34L59 34Q62 34 62 37L62 64Q62 67 59 67L46 67Z", "#ffffff", {
        depth: 0.8,
        inside: pen.line("M44 42L64 42M44 50.500L64 50.500M44 59L64 59", "#81d8ff", 1),
      }) +
        pen.form(
          "M35 34Q35 26 41 26Q47 26 47 34L47 68C47 76 44 80 45 90L47 120Q47 128 40 128Q33 128 33 120L36 90C37 80 35 76 35 68Z",
          "#ff7b99",
          {depth: 0.9},
        ) +
        pen.line("M39.500 96L39.500 114", "#ffffff", 1),
      8,
    ) +
    heap(42, 28)
  );
}

/**
 * A four-pointed star. It has to be defined above the table, which calls it while the module
 * loads.
 */
const gleam = (x: number, y: number, size: number) =>
  pen.patch(polygon(starPoints(x, y, size, size * 0.28, 4)), "#ffffff");

/** Man-made ground objects. */
export const LOST_DRAWINGS: Readonly<Record<string, string>> = {
  anchor: anchor(),
  "beer-cap": beerCap(),
  bottle: bottle(),
  compass: compass(),
  cone: cone(),
  "cotton-swab": cottonSwab(),
  dice: dice(),
  "gold-toilet-paper": toiletPaper("#ffcb2f", "#a8620f", gleam(24, 102, 8) + gleam(54, 116, 5)),
  "toilet-paper": toiletPaper("#fffaf4", "#c99a6b"),
  "life-saver": lifeSaver(),
  lock: lock(),
  mug: mug(),
  pencil: pencil(),
  plunger: plunger(),
  "pool-ball": poolBall(),
  surfboard: surfboard(),
  toothbrush: toothbrush(),
};
