import {expect, test} from "vitest";
import {createTextAreaMapping} from "./line-endings.ts";

// "|" marks the caret after the edit.
test.for([
  ["typing keeps every CRLF", "a\r\nb\r\n", "a\nbx|\n", "a\r\nbx\r\n"],
  ["a new break takes the prevailing ending", "a\nb\r\nc\r\nd", "a\nb\nc\nd\n|", "a\nb\r\nc\r\nd\r\n"],
  ["a paste is converted", "a\r\n", "1\n2\n|a\n", "1\r\n2\r\na\r\n"],
  ["deleting a break removes both characters", "a\r\nb\r\n", "a|b\n", "ab\r\n"],
  ["the caret picks the first of two different breaks", "a\r\n\nb", "a|\nb", "a\nb"],
  ["the caret picks the second of two different breaks", "a\r\n\nb", "a\n|b", "a\r\nb"],
  ["a caret beyond the edit rewrites nothing", "a\r\nb\nc\r", "xa\nb\nc\n|", "xa\r\nb\nc\r"],
  ["a CR and an LF that meet stay two breaks", "a\rx\nb", "a\n|\nb", "a\r\n\nb"],
  ["typing at the start leaves the byte-order mark first", "\ufeffa\r\n", "x|a\n", "\ufeffxa\r\n"],
])("%s", ([, original = "", edited = "", expected = ""]) => {
  const mapping = createTextAreaMapping(original);
  const value = edited.replace("|", "");
  const content = mapping.update(original, value, edited.indexOf("|"), false);
  expect(content).toBe(expected);
  expect(mapping.toValue(content)).toBe(value);
});

test("undo brings back every ending, also when it covers several edits", () => {
  const original = "a\r\nb\nc\r\n\r\nd\n";
  const mapping = createTextAreaMapping(original);
  const contents = [original];
  // Types "x", deletes two breaks as one undo step, and replaces everything.
  for (const [value, caret] of [
    ["ax\nb\nc\n\nd\n", 2],
    ["axb\nc\n\nd\n", 2],
    ["axbc\n\nd\n", 3],
    ["1\n2", 3],
  ] as const)
    contents.push(mapping.update(contents.at(-1) ?? "", value, caret, false));
  expect(contents.at(-1)).toBe("1\r\n2");

  const undo = (content: string, to: number) => {
    const value = mapping.toValue(contents[to] ?? "");
    const undone = mapping.update(content, value, value.length, true);
    expect(undone).toBe(contents[to]);
    return undone;
  };
  undo(undo(undo("1\r\n2", 3), 1), 0);
});

test("a text that was cut and pasted back is the original", () => {
  const original = "\ufeffa\r\nb\nc";
  const mapping = createTextAreaMapping(original);
  const emptied = mapping.update(original, "", 0, false);
  expect(emptied).toBe("\ufeff");
  expect(mapping.update(emptied, "a\nb\nc", 5, false)).toBe(original);
});
