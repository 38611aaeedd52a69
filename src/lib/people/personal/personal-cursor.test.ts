import {expect, it} from "vitest";
import {DEFAULT_CURSOR_SVG, personalCursorCssDefault} from "./personal-cursor.ts";

const svgOf = (css: string | undefined) => {
  const [, encoded] = /^url\("data:image\/svg\+xml,([^"]+)"\) 0 0, auto$/.exec(css ?? "") ?? [];
  return decodeURIComponent(encoded ?? "");
};

it("does not override the stylesheet for the default pointer", () => {
  for (const value of [undefined, {}, {cursorColor: "red"}, {cursorStyle: "tobble", cursorSize: 16}])
    expect(personalCursorCssDefault(value)).toBeUndefined();
  expect(personalCursorCssDefault({cursorStyle: "system", cursorSize: 32})).toBe("auto");
});

it("resizes and recolours the pointer", () => {
  expect(DEFAULT_CURSOR_SVG).toMatch(/^<svg [^>]*width="16px" height="16px"/);
  const svg = svgOf(personalCursorCssDefault({cursorSize: 24, cursorColor: "#3559B7"}));
  expect(svg).toMatch(/^<svg [^>]*width="24px" height="24px"/);
  expect(svg).toContain("#3559b7");
  expect(svg).not.toContain("#400000");
});

it("renders an arrow even in the default colour and size", () => {
  expect(svgOf(personalCursorCssDefault({cursorStyle: "arrow"}))).toMatch(
    /width="16" height="16".*fill="#400000"/,
  );
});
