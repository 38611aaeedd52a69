/** Helpers that build SVG path data. Points are [x, y], with y pointing down. */
export type Point = readonly [number, number];

/** A list of points, or a string in SVG syntax: "66,32 54,16 30,6". */
export type Points = string | readonly Point[];

/** Parses a points string. A point may have a third number, such as a width. */
function written(text: string): (readonly [number, number, number])[] {
  return text.split(" ").map(point => {
    const [x = 0, y = 0, more = 0] = point.split(",").map(Number);
    return [x, y, more];
  });
}

export const pointsOf = (points: Points): readonly Point[] =>
  typeof points === "string" ? written(points).map(([x, y]) => [x, y]) : points;

/** Concatenates one drawing per point. */
export function each(
  points: string,
  draw: (x: number, y: number, more: number, index: number) => string,
): string {
  return written(points)
    .map(([x, y, more], index) => draw(x, y, more, index))
    .join("");
}

const number = (value: number) => String(Math.round(value * 100) / 100);
const at = ([x, y]: Point) => `${number(x)} ${number(y)}`;

export function ellipse(x: number, y: number, rx: number, ry = rx): string {
  return `M${at([x - rx, y])}a${number(rx)} ${number(ry)} 0 1 1 ${number(2 * rx)} 0a${number(rx)} ${number(ry)} 0 1 1 ${number(-2 * rx)} 0Z`;
}

/** A smooth curve through the points, closed or open. */
export function curve(line: Points, closed = false, tension = 1): string {
  const points = pointsOf(line);
  const count = points.length;
  const point = (index: number): Point => {
    const wrapped = closed ? (index + count) % count : Math.min(count - 1, Math.max(0, index));
    return points[wrapped] ?? [0, 0];
  };
  const pieces = [`M${at(point(0))}`];
  for (let index = 0; index < (closed ? count : count - 1); index++) {
    const [before, start, end, after] = [point(index - 1), point(index), point(index + 1), point(index + 2)];
    const leave: Point = [
      start[0] + ((end[0] - before[0]) * tension) / 6,
      start[1] + ((end[1] - before[1]) * tension) / 6,
    ];
    const arrive: Point = [
      end[0] - ((after[0] - start[0]) * tension) / 6,
      end[1] - ((after[1] - start[1]) * tension) / 6,
    ];
    pieces.push(`C${at(leave)} ${at(arrive)} ${at(end)}`);
  }
  return closed ? `${pieces.join("")}Z` : pieces.join("");
}

export const blob = (points: Points, tension = 1) => curve(points, true, tension);

/** A polygon whose corners are rounded off. */
export function polygon(corners: Points, radius = 0): string {
  const points = pointsOf(corners);
  const count = points.length;
  const pieces = points.map((corner, index) => {
    const towards = (other: Point): Point => {
      const length = Math.hypot(other[0] - corner[0], other[1] - corner[1]) || 1;
      const share = Math.min(radius / length, 0.5);
      return [corner[0] + (other[0] - corner[0]) * share, corner[1] + (other[1] - corner[1]) * share];
    };
    const start = towards(points[(index - 1 + count) % count] ?? corner);
    const end = towards(points[(index + 1) % count] ?? corner);
    return `${index === 0 ? "M" : "L"}${at(start)}Q${at(corner)} ${at(end)}`;
  });
  return `${pieces.join("")}Z`;
}

export function box(x: number, y: number, width: number, height: number, radius = 0): string {
  return polygon(
    [
      [x, y],
      [x + width, y],
      [x + width, y + height],
      [x, y + height],
    ],
    radius,
  );
}

/** A line with a width at every point: "40,130,4 24,96,13". */
export type Spine = string | readonly (readonly [number, number, number])[];

export const spineOf = (line: Spine) => (typeof line === "string" ? written(line) : line);

/** A band along a smooth curve, whose width at each point is the third number: stems, leaves, tentacles. */
export function ribbon(line: Spine): string {
  const spine = spineOf(line);
  const left: Point[] = [];
  const right: Point[] = [];
  spine.forEach(([x, y, width], index) => {
    const before = spine[Math.max(0, index - 1)] ?? [x, y];
    const after = spine[Math.min(spine.length - 1, index + 1)] ?? [x, y];
    const length = Math.hypot(after[0] - before[0], after[1] - before[1]) || 1;
    const across: Point = [
      (-(after[1] - before[1]) / length) * (width / 2),
      ((after[0] - before[0]) / length) * (width / 2),
    ];
    left.push([x + across[0], y + across[1]]);
    right.unshift([x - across[0], y - across[1]]);
  });
  return blob([...left, ...right]);
}

/** Points of a regular star or, with an inner radius near the outer one, of a scalloped disc. */
export function starPoints(
  x: number,
  y: number,
  outer: number,
  inner: number,
  tips: number,
  turn = -90,
): Point[] {
  return Array.from({length: tips * 2}, (_, index) => {
    const angle = ((turn + (index * 180) / tips) * Math.PI) / 180;
    const radius = index % 2 === 0 ? outer : inner;
    return [x + Math.cos(angle) * radius, y + Math.sin(angle) * radius] as const;
  });
}
