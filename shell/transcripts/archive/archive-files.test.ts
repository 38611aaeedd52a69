import {execFileSync} from "node:child_process";
import {
  appendFileSync,
  mkdirSync,
  mkdtempSync,
  realpathSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import {tmpdir} from "node:os";
import {join} from "node:path";
import {afterEach, beforeEach, expect, test} from "vitest";
import {readBytes, withFile} from "./archive-files.ts";
import {createLineReader, parseLine} from "./archive-lines.ts";
import {insideCheckout, sameCwd} from "./archive-scope.ts";

let folder: string;
let file: string;
beforeEach(() => {
  folder = realpathSync(mkdtempSync(join(tmpdir(), "archive-files-")));
  file = join(folder, "session.jsonl");
});
afterEach(() => rmSync(folder, {recursive: true}));

const refused = (code: string) => expect.objectContaining({code});

test("rejects a file that changes or is replaced during a read", () => {
  const interferences = {
    grows: () => appendFileSync(file, "more"),
    "is replaced": () => {
      writeFileSync(join(folder, "other"), "text");
      renameSync(join(folder, "other"), file);
    },
    "becomes a link": () => {
      renameSync(file, join(folder, "moved"));
      symlinkSync(join(folder, "moved"), file);
    },
  };
  for (const interfere of Object.values(interferences)) {
    rmSync(file, {force: true});
    writeFileSync(file, "text");
    const read = () =>
      withFile(file, undefined, descriptor => {
        interfere();
        return readBytes(descriptor, 0, 4).toString();
      });
    expect(read).toThrow(refused("SOURCE_CHANGED"));
  }
});

test("rejects a FIFO without blocking", () => {
  execFileSync("mkfifo", [file]);
  expect(() => withFile(file, undefined, () => "read")).toThrow(refused("UNSAFE_SOURCE"));
});

test("reads lines at any offset, up to the length limit", () => {
  const long = "x".repeat(99_999);
  const text = `a\n${long}\n\nlast`;
  writeFileSync(file, text);
  withFile(file, undefined, (descriptor, {size}) => {
    const lineAt = createLineReader(descriptor, size);
    const read = (offset: number, max = 100_000) => {
      const {bytes, end, newline} = lineAt(offset, max);
      return [Buffer.from(bytes).toString(), end, newline];
    };
    expect(read(0)).toEqual(["a\n", 2, true]);
    expect(read(2)).toEqual([`${long}\n`, 100_002, true]);
    expect(() => read(2, 99_999)).toThrow(refused("RECORD_TOO_LARGE"));
    expect(read(100_002)).toEqual(["\n", 100_003, true]);
    expect(read(100_003)).toEqual(["last", size, false]);
    expect(read(0)).toEqual(["a\n", 2, true]);
  });
});

test("accepts only complete JSON objects in valid UTF-8", () => {
  const parse = (text: string | Buffer) => {
    const bytes = Buffer.from(text);
    const newline = bytes.at(-1) === 0x0a;
    try {
      return parseLine({bytes, end: bytes.length, newline}, 7);
    } catch (error) {
      return [Object(error).code, Object(error).byteOffset];
    }
  };
  expect(parse("\ufeff{}\n")).toEqual({});
  expect(parse('{"a":1}')).toEqual({a: 1});
  expect(parse(" \t\n")).toEqual({type: "archive-empty-line"});
  expect(parse('{"a":')).toEqual(["INCOMPLETE_RECORD", 7]);
  for (const text of ['{"a":\n', "[]\n", '"a"\n', "null", Buffer.from('{"a":"\xff', "latin1")])
    expect(parse(text)).toEqual(["MALFORMED_RECORD", 7]);
});

test("matches the checkout by path text and its subfolders on disk", () => {
  expect(sameCwd(`${folder}//a/..`, folder)).toBe(true);
  for (const other of [`${folder}/`, "engine", undefined]) expect(sameCwd(other, folder)).toBe(false);

  mkdirSync(join(folder, "src/deep"), {recursive: true});
  symlinkSync(join(folder, "src"), join(folder, "link"));
  writeFileSync(join(folder, "file"), "");
  const isInside = (path: unknown) => insideCheckout(path, folder, new Map());
  for (const path of ["src", "src/deep", "gone/since", Array(64).fill("a").join("/")])
    expect(isInside(`${folder}/${path}`), path).toBe(true);
  for (const path of ["", "link/deep", "file", "src/../src", "a\tb", "a\\b", Array(65).fill("a").join("/")])
    expect(isInside(`${folder}/${path}`), path).toBe(false);
  expect(isInside(`${folder}2/src`)).toBe(false);
  expect(isInside(7)).toBe(false);
});
