import DEFAULT_CURSOR_SVG from "#src/styles/cursor.svg?raw";
import {DEFAULT_PERSONAL_CUSTOMIZATION, normalizePersonalCustomization} from "./personal-customization.ts";

/** The stylesheet's default pointer; its outline uses the default colour. */
export {DEFAULT_CURSOR_SVG};

/** The chosen pointer as SVG; none for the system pointer. */
export function cursorSvgFor(customization: unknown, svg: string): string | undefined {
  const {cursorStyle, cursorColor, cursorSize} = normalizePersonalCustomization(customization);
  if (cursorStyle === "system") return undefined;
  if (cursorStyle === "arrow")
    return (
      `<svg xmlns="http://www.w3.org/2000/svg" width="${cursorSize}" height="${cursorSize}" viewBox="0 0 24 24">` +
      `<path d="M1 1L1 19L6 15L10 23L14 21L10 13L17 13Z" fill="${cursorColor}" stroke="white" stroke-width="1.5" stroke-linejoin="round"/></svg>`
    );
  return svg
    .replace(/<svg\b[^>]*>/, tag =>
      tag.replace(/(\swidth=")[^"]*/, `$1${cursorSize}px`).replace(/(\sheight=")[^"]*/, `$1${cursorSize}px`),
    )
    .replaceAll(DEFAULT_PERSONAL_CUSTOMIZATION.cursorColor, cursorColor);
}

export const svgCursorCss = (svg: string): string =>
  `url("data:image/svg+xml,${encodeURIComponent(svg)}") 0 0, auto`;

/** The CSS `cursor` value; none when the stylesheet's default already matches. */
export function personalCursorCss(customization: unknown, svg: string): string | undefined {
  const chosen = normalizePersonalCustomization(customization);
  if (chosen.cursorStyle === "system") return "auto";
  const {cursorStyle, cursorColor, cursorSize} = DEFAULT_PERSONAL_CUSTOMIZATION;
  if (
    chosen.cursorStyle === cursorStyle &&
    chosen.cursorColor === cursorColor &&
    chosen.cursorSize === cursorSize
  )
    return undefined;
  const drawn = cursorSvgFor(chosen, svg);
  return drawn && svgCursorCss(drawn);
}

export const personalCursorCssDefault = (customization: unknown) =>
  personalCursorCss(customization, DEFAULT_CURSOR_SVG);
