import {expect, test} from "vitest";
import {compareUtf8, decodeStrictUtf8, utf8Length} from "./strict-text.ts";

test("rejects invalid UTF-8 and keeps a byte-order mark", () => {
  expect(decodeStrictUtf8(Uint8Array.of(0xef, 0xbb, 0xbf, 0x61))).toBe("\uFEFFa");
  for (const bytes of [[0xc0, 0x80], [0xed, 0xa0, 0x80], [0xe2, 0x82], [0xff]])
    expect(decodeStrictUtf8(Uint8Array.from(bytes))).toBeUndefined();
});

test("compares and measures strings by UTF-8 bytes, not code units", () => {
  const belowSurrogates = "\uFF21";
  const aboveSurrogates = "😀";
  expect(belowSurrogates > aboveSurrogates).toBe(true);
  expect(compareUtf8(belowSurrogates, aboveSurrogates)).toBeLessThan(0);
  const ordered = [
    "",
    "a",
    "a.b",
    "a/b",
    "aa",
    "z",
    "é",
    "\uD7FF",
    "\uE000",
    belowSurrogates,
    "\uFFFD",
    aboveSurrogates,
    "😁",
  ];
  expect([...ordered].reverse().sort(compareUtf8)).toEqual(ordered);
  expect([...ordered].sort((a, b) => Buffer.compare(Buffer.from(a), Buffer.from(b)))).toEqual(ordered);
  for (const text of ["", "é", "漢字", "a😀b", "\uD800", "\uDC00x"])
    expect(utf8Length(text)).toBe(Buffer.byteLength(text));
});
