import {expect, test} from "vitest";
import {cleanLine, cleanText, clipText, countLines, firstLine, shortLine} from "./text-limits.ts";

test("truncation never splits a surrogate pair", () => {
  expect(clipText("abcde", 5)).toBe("abcde");
  expect(clipText("abc def", 5)).toBe("abc…");
  expect(clipText("abc😀de", 5)).toBe("abc…");
  expect(shortLine(" a\n\tb😀cd ", 5)).toBe("a b…");
  expect(clipText("ab😀de", 5)).toBe("ab😀…");
});

test("cleaning removes control characters and lone surrogates", () => {
  const hostile = " a\u0000\u001b\u009b\ud83d😀\r\nb\rc ";
  expect(cleanLine(hostile, 20)).toBe("a😀 b c");
  expect(cleanText(hostile, 20)).toBe("a😀\nb\nc");
  expect(firstLine(" \n  first \r\nsecond")).toBe("first");
});

test("counts empty lines, including the one after a final line break", () => {
  expect(["", "a", "a\n", "\n\na", "a\r\nb"].map(countLines)).toEqual([1, 1, 2, 3, 2]);
});
