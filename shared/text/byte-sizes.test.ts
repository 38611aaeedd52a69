/*
 * Checks `formatBytes` against a table of sizes, many of them next to a rounding or unit boundary.
 */
import {expect, test} from "vitest";
import {formatBytes} from "./byte-sizes.ts";

test("formats with the largest unit that fits, rounding first", () => {
  // 1049 and 1050 straddle a rounding step, 999_949 and 999_950 the step to MB. Beyond PB only the
  // number grows.
  const texts: [number, string][] = [
    [Number.NaN, "0 bytes"],
    [-5, "0 bytes"],
    [0.4, "0 bytes"],
    [1.4, "1 byte"],
    [999, "999 bytes"],
    [1049, "1 KB"],
    [1050, "1.1 KB"],
    [999_949, "999.9 KB"],
    [999_950, "1 MB"],
    [67_108_864, "67.1 MB"],
    [8_000_000_000, "8 GB"],
    [2e18, "2,000 PB"],
  ];
  for (const [bytes, text] of texts) expect(formatBytes(bytes)).toBe(text);
});
