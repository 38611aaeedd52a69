/*
 * Pins the edge cases of turning raw transcript values into bounded text, plausible times and
 * unique ids, and of matching session folders and session ids. The functions are called directly,
 * without session files.
 */
import {expect, test} from "vitest";
import {isSessionFolderOf, SESSION_ID} from "#shell/local-projects/tool-folders.ts";
import {blockText, clean, isoTime, oneLine, thread, toolIds} from "./history-text.ts";

test("truncates after redaction and never splits a surrogate pair", () => {
  expect(clean("token=abcdefgh", 9)).toBe("token=[re");
  expect(clean(undefined)).toBe("");
  // The fish takes two code units, so a cut at 3 would keep half of it; `cut` steps back to 2.
  expect(clean("ab\u{1f41f}", 3)).toBe("ab");
  expect(oneLine(" a \n\t b\u2028c ", 4)).toBe("a b ");
});

test("accepts only plausible timestamps", () => {
  const now = Date.parse("2026-03-01T12:00:00.000Z");
  const fallback = "2026-01-01T00:00:00.000Z";
  const time = (value: unknown) => isoTime(value, fallback, now);
  expect(time("2026-02-28T10:00:00+02:00")).toBe("2026-02-28T08:00:00.000Z");
  expect(time(now + 300_000)).toBe("2026-03-01T12:05:00.000Z");
  // One millisecond past the five-minute slack fails. "2026" fails although `Date.parse` accepts
  // it, because the pattern wants a date and a time.
  for (const value of [now + 300_001, Date.parse("2019-12-31T23:59:59Z"), "2026", "soon", Number.NaN, null])
    expect(time(value)).toBe(fallback);
});

test("gives every tool step of a thread a unique id", () => {
  const next = toolIds();
  expect(next("call-1")).toBe("call-1");
  const others = [next("call-1"), next(" "), next(7)];
  expect(new Set(others).size).toBe(3);
  for (const id of others) expect(id).toMatch(/^[\da-f-]{36}$/);
});

test("extracts only text blocks from message content", () => {
  const content = [
    {type: "text", text: "One"},
    {type: "thinking", text: "Hm"},
    {type: "tool_result", text: "Output"},
    {text: "<context>"},
    "bare",
    {type: "input_text", text: "Two"},
  ];
  // `input_text` passes because block types are excluded by name, not allowed by name. The untyped
  // block falls to `accept`, and "bare" is not an object.
  expect(blockText(content, text => !text.startsWith("<"))).toBe("One\nTwo");
  expect(blockText("<context>", text => !text.startsWith("<"))).toBe("");
  expect(blockText({text: "One"})).toBe("");
});

test("dates a thread by its last message, falling back to the file time", () => {
  const message = {role: "user", content: "Hi", createdAt: "2026-02-01T00:00:00.000Z"} as const;
  expect(thread("codex", "1", " \n", [message], "2026-01-01T00:00:00.000Z")).toMatchObject({
    title: "Codex",
    createdAt: "2026-02-01T00:00:00.000Z",
    updatedAt: "2026-02-01T00:00:00.000Z",
  });
  expect(thread("codex", "1", "Name", [], "2026-03-01T00:00:00.000Z").updatedAt).toBe(
    "2026-03-01T00:00:00.000Z",
  );
});

test("matches a checkout to its session folder name", () => {
  // Replacement works per UTF-16 unit: slash, ä, the two halves of the fish and slash give five
  // dashes.
  expect(isSessionFolderOf("/home/ä\u{1f41f}/x.y_z", "-home-----x-y-z")).toBe(true);
  expect(isSessionFolderOf("/home/a", "-home-ab")).toBe(false);
  const long = `/${"a".repeat(250)}`;
  // The path has 251 characters, so the folder name keeps the first 200 and needs a suffix after
  // them; a path of exactly 200 needs none.
  expect(isSessionFolderOf(long, `-${"a".repeat(199)}-1f3c`)).toBe(true);
  expect(isSessionFolderOf(long, `-${"a".repeat(199)}`)).toBe(false);
  expect(isSessionFolderOf(`/${"a".repeat(199)}`, `-${"a".repeat(199)}`)).toBe(true);
  expect(SESSION_ID.test(`a${"b".repeat(127)}`) && !SESSION_ID.test(`a${"b".repeat(128)}`)).toBe(true);
});
