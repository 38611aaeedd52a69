import {mkdirSync, mkdtempSync, realpathSync, rmSync, symlinkSync, writeFileSync} from "node:fs";
import {tmpdir} from "node:os";
import {join} from "node:path";
import {afterEach, beforeEach, expect, test} from "vitest";
import {readHead, readWhole, type StreamOptions, streamLines} from "./session-file-reads.ts";

let folder: string;
let file: string;
beforeEach(() => {
  folder = realpathSync(mkdtempSync(join(tmpdir(), "session-files-")));
  file = join(folder, "session.jsonl");
});
afterEach(() => rmSync(folder, {recursive: true}));

function linesOf(text: string | Buffer, options?: StreamOptions): string[] {
  writeFileSync(file, text);
  const lines: string[] = [];
  streamLines(file, line => lines.push(line), options);
  return lines;
}

test("streams lines within the line and byte limits", () => {
  expect(linesOf("")).toEqual([]);
  expect(linesOf("a\r\n\nb\n")).toEqual(["a\r", "", "b"]);
  expect(linesOf("a\nb")).toEqual(["a", "b"]);
  expect(linesOf("abcd\nabcde\nf", {maxLineBytes: 4})).toEqual(["abcd", "f"]);
  expect(linesOf("ab\ncdef\n", {budget: 5})).toEqual(["ab", "cd"]);
  expect(linesOf("a\nb\nc\n", {shouldStop: () => true})).toEqual(["a"]);
  // Characters and lines that span chunk boundaries.
  const long = `x${"é".repeat(300_000)}`;
  expect(linesOf(`${long}\n${"y".repeat(1_048_577)}\n${long}`)).toEqual([long, long]);
});

test("limits head and whole-file reads and never follows symlinks", () => {
  writeFileSync(file, "first\nsecond");
  expect(readHead(file, 6).line).toBe("first");
  expect(readHead(file, 5).line).toBe(null);
  expect(readWhole(file, 12)).toBe("first\nsecond");
  expect(() => readWhole(file, 11)).toThrow();
  writeFileSync(file, "only");
  expect(readHead(file, 100).line).toBe("only");
  writeFileSync(file, "");
  expect(readHead(file, 100).line).toBe(null);

  mkdirSync(join(folder, "real"));
  writeFileSync(join(folder, "real/file"), "text");
  symlinkSync(join(folder, "real"), join(folder, "linked"));
  symlinkSync(join(folder, "real/file"), join(folder, "link"));
  for (const path of ["linked/file", "link", "real"]) {
    expect(() => readHead(join(folder, path), 10)).toThrow();
    expect(() => streamLines(join(folder, path), () => {})).toThrow();
  }
});
