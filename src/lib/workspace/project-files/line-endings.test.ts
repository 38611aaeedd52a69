import {expect, test} from "vitest";
import {lineEndingOf, spliceEdit, toTextAreaValue} from "./line-endings.ts";

// "|" marks the caret after the edit.
test.for([
  ["typing keeps every CRLF", "a\r\nb\r\n", "a\nbx|\n", "a\r\nbx\r\n"],
  ["a new break takes the file's ending", "a\r\nb", "a\nb\n|", "a\r\nb\r\n"],
  ["a paste is converted", "a\r\n", "1\n2\n|a\n", "1\r\n2\r\na\r\n"],
  ["deleting a break removes both characters", "a\r\nb\r\n", "a|b\n", "ab\r\n"],
  ["the caret picks the first of two different breaks", "a\r\n\nb", "a|\nb", "a\nb"],
  ["the caret picks the second of two different breaks", "a\r\n\nb", "a\n|b", "a\r\nb"],
  ["a caret beyond the edit rewrites nothing", "a\r\nb\nc\r", "xa\nb\nc\n|", "xa\r\nb\nc\r"],
  ["a CR and an LF that meet stay two breaks", "a\rx\nb", "a\n|\nb", "a\r\n\nb"],
  ["a byte-order mark stays", "\ufeffa\r\n", "\ufeffab|\n", "\ufeffab\r\n"],
])("%s", ([, raw = "", edited = "", expected]) => {
  const value = edited.replace("|", "");
  const result = spliceEdit(raw, value, edited.indexOf("|"), lineEndingOf(raw));
  expect(result).toBe(expected);
  expect(toTextAreaValue(result)).toBe(value);
});
