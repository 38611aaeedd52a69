import {INK, lit, shaded} from "./colors.ts";

export type FormOptions = {
  /** SVG drawn on the shape and clipped to its outline: patches, stripes, highlights. */
  inside?: string;
  /** Depth of the shading from the lower right, in line widths; 0 for none. */
  depth?: number;
  shade?: string;
};

export type Pen = {
  /** A filled, outlined shape, lit from the upper left. */
  form(path: string, color: string, options?: FormOptions): string;
  /** A line in ink, or in the colour given; width in line widths. */
  line(path: string, color?: string, width?: number): string;
  /** An outlined tube of constant thickness, in line widths: tentacles, stems, straps. Multiple paths merge. */
  tube(paths: string | readonly string[], color: string, width: number): string;
  /** A flat patch without an outline. */
  patch(path: string, color: string, opacity?: number): string;
};

/** Drawing primitives shared by all artwork, for a consistent style, lighting and line weight. */
export function createPen(width: number): Pen {
  const line: Pen["line"] = (path, color = INK, lines = 1) =>
    `<path d="${path}" fill="none" stroke="${color}" stroke-width="${round(width * lines)}" stroke-linecap="round" stroke-linejoin="round"/>`;
  const patch: Pen["patch"] = (path, color, opacity = 1) =>
    `<path d="${path}" fill="${color}"${opacity < 1 ? ` opacity="${opacity}"` : ""}/>`;
  return {
    line,
    patch,
    tube(paths, color, lines) {
      const together = typeof paths === "string" ? paths : paths.join("");
      return line(together, INK, lines + 2) + line(together, color, lines);
    },
    form(path, color, {inside = "", depth = 1.4, shade = shaded(color)} = {}) {
      const shift = `${round(-0.7 * depth * width)} ${round(-depth * width)}`;
      const body =
        depth > 0
          ? `${patch(path, shade)}<path d="${path}" transform="translate(${shift})" fill="${color}"/>`
          : patch(path, color);
      return clipped(path, body + inside) + line(path);
    },
  };
}

/** Clips a drawing to a path. */
export function clipped(path: string, drawing: string): string {
  const id = `c${hash(path)}`;
  return `<clipPath id="${id}"><path d="${path}"/></clipPath><g clip-path="url(#${id})">${drawing}</g>`;
}

/** A soft highlight along a path. */
export function glint(pen: Pen, path: string, color = "#ffffff", width = 0.9): string {
  return `<g opacity="0.75">${pen.line(path, lit(color, 0.9), width)}</g>`;
}

export function moved(
  drawing: string,
  x: number,
  y: number,
  {turn = 0, scale = 1, mirror = false} = {},
): string {
  return `<g transform="translate(${round(x)} ${round(y)}) rotate(${round(turn)}) scale(${round(mirror ? -scale : scale)} ${round(scale)})">${drawing}</g>`;
}

export function picture(width: number, height: number, drawing: string): string {
  return `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 ${width} ${height}" width="${width}" height="${height}">${drawing}</svg>`;
}

const round = (value: number) => Math.round(value * 1000) / 1000;

/** Clip ids are derived from the path, which keeps the output deterministic. */
function hash(text: string): string {
  let value = 0x811c9dc5;
  for (let index = 0; index < text.length; index++)
    value = Math.imul(value ^ text.charCodeAt(index), 0x01000193) >>> 0;
  return value.toString(36);
}
