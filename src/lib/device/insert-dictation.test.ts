import {expect, test} from "vitest";
import {insertDictation} from "./insert-dictation.ts";

const at = (value: string, selectionStart: number, selectionEnd = selectionStart) => ({
  value,
  selectionStart,
  selectionEnd,
});

test.each([
  [at("Hello", 5), "Hello", "Hello world"],
  [at("Hello", 0, 5), "Hello", "world"],
  [at("Hi, there", 2), "Hi, there", "Hi world, there"],
  [at("there", 0), "there", "world there"],
  [at("a\n b", 2), "a\n b", "a\nworld b"],
  [at("Hello", 99, -1), "Hello", "Hello world"],
  [at("Hello", 0, 5), "Hello again", "Hello again world"],
])("inserts at %j into %j", (snapshot, draft, value) => {
  expect(insertDictation(snapshot, draft, " world ")).toEqual({value, inserted: true, reason: null});
});

test("leaves the draft unchanged for silence, and when the joining space exceeds the limit", () => {
  const insert = (text: string, limit: number) => insertDictation(at("Hello", 5), "Hello", text, limit);
  expect(insert("world", 11).inserted).toBe(true);
  expect(insert("world", 10)).toEqual({
    value: "Hello",
    inserted: false,
    reason: expect.stringContaining("exceed"),
  });
  expect(insert(" \n", 10)).toEqual({
    value: "Hello",
    inserted: false,
    reason: expect.stringContaining("No speech"),
  });
});
