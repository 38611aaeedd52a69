/** The shared palette: the application's colours and the nine emblem glass colours. */
export const INK = "#400000";
export const PAPER = "#fffdf6";
export const YELLOW = "#ffe233";
export const ORANGE = "#ff7533";

function channels(color: string): [number, number, number] {
  const value = Number.parseInt(color.slice(1), 16);
  return [value >> 16, (value >> 8) & 255, value & 255];
}

/** Interpolates linearly between two colours. */
export function mix(from: string, to: string, share: number): string {
  const target = channels(to);
  const mixed = channels(from).map((value, index) =>
    Math.round(value + ((target[index] ?? value) - value) * share)
      .toString(16)
      .padStart(2, "0"),
  );
  return `#${mixed.join("")}`;
}

/** A colour's shadow tone: warmer and darker, never grey. */
export const shaded = (color: string, share = 0.2) => mix(color, "#7a1f4d", share);

/** A colour's highlight tone. */
export const lit = (color: string, share = 0.45) => mix(color, "#fffbe0", share);

/** Euclidean RGB distance, from 0 to about 440. */
export function distance(one: string, other: string): number {
  const target = channels(other);
  return Math.hypot(...channels(one).map((value, index) => value - (target[index] ?? 0)));
}
