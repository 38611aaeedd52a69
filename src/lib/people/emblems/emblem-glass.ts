import {EMBLEM_SCENE_SIZE} from "./emblem-data.ts";

/** The isometric cube's corners, in stage coordinates. */
const CORNERS = [
  [175, 2.5],
  [348.5, 102.5],
  [348.5, 297.5],
  [175, 397.5],
  [1.5, 297.5],
  [1.5, 102.5],
] as const;

/** The cube's outline scaled about the stage's centre, its corners rounded. */
export function roundedHexagonPath(scale: number, radius: number): string {
  const centreX = EMBLEM_SCENE_SIZE.width / 2;
  const centreY = EMBLEM_SCENE_SIZE.height / 2;
  const corners = CORNERS.map(([x, y]) => ({
    x: centreX + (x - centreX) * scale,
    y: centreY + (y - centreY) * scale,
  }));
  type Point = (typeof corners)[number];
  const text = ({x, y}: Point) => `${x.toFixed(1)} ${y.toFixed(1)}`;
  const towards = (corner: Point, other: Point): Point => {
    const share = radius / Math.hypot(other.x - corner.x, other.y - corner.y);
    return {x: corner.x + (other.x - corner.x) * share, y: corner.y + (other.y - corner.y) * share};
  };
  const pieces = corners.map((corner, index) => {
    const start = towards(corner, corners.at(index - 1) ?? corner);
    const end = towards(corner, corners[(index + 1) % corners.length] ?? corner);
    return `${index === 0 ? "M" : "L"}${text(start)}Q${text(corner)} ${text(end)}`;
  });
  return `${pieces.join("")}Z`;
}

export const EMBLEM_GLASS_PATH = roundedHexagonPath(0.985, 16);
