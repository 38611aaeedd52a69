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
import type {FileHandle} from "node:fs/promises";
import {tmpdir} from "node:os";
import {join} from "node:path";
import {afterEach, beforeEach, expect, test, vi} from "vitest";
import {boundedRead, registry} from "./bounded-read.ts";

/** Hooks that simulate a concurrent change just before the file is opened, and just before the first read. */
const raceHooks: {opening?: () => void; reading?: () => void} = {};

vi.mock(import("#shared/files/plain-files.ts"), async original => {
  const plainFiles = await original();
  return {
    ...plainFiles,
    async openPlainFile(path: string): Promise<FileHandle> {
      raceHooks.opening?.();
      const file = await plainFiles.openPlainFile(path);
      const read = file.read.bind(file);
      Object.assign(file, {
        read: (...args: Parameters<typeof read>) => {
          raceHooks.reading?.();
          raceHooks.reading = undefined;
          return read(...args);
        },
      });
      return file;
    },
  };
});

let root: string;
let file: string;
beforeEach(() => {
  root = realpathSync(mkdtempSync(join(tmpdir(), "lumora-read-")));
  mkdirSync(join(root, "a/b"), {recursive: true});
  file = join(root, "a/b/file");
  writeFileSync(file, "hello");
});
afterEach(() => {
  raceHooks.opening = undefined;
  raceHooks.reading = undefined;
  rmSync(root, {recursive: true, force: true});
});

const LINK = "File changed or is a symbolic link. Refresh the preview.";

test("reads a file up to the size limit and rejects a larger one", async () => {
  expect((await boundedRead(file, 5, root)).toString()).toBe("hello");
  await expect(boundedRead(file, 4, root)).rejects.toThrow("File is unavailable or exceeds the size limit.");
  writeFileSync(file, "");
  expect(await boundedRead(file, 4)).toHaveLength(0);
});

test("rejects symlinks, FIFOs and folders before opening them", async () => {
  raceHooks.opening = () => expect.fail("Something was opened.");
  const link = join(root, "link");
  symlinkSync(file, link);
  execFileSync("mkfifo", [join(root, "pipe")]);
  for (const name of ["link", "pipe", "a"])
    await expect(boundedRead(join(root, name), 9)).rejects.toThrow(LINK);
  await expect(boundedRead(file, 9, join(root, "a/b/fi"))).rejects.toThrow(LINK);
  await expect(boundedRead(join(root, "none"), 9)).rejects.toMatchObject({code: "ENOENT"});
});

test("allows a symlinked parent only when no root is given", async () => {
  symlinkSync(join(root, "a"), join(root, "to-a"));
  const through = join(root, "to-a/b/file");
  expect((await boundedRead(through, 9)).toString()).toBe("hello");
  await expect(boundedRead(through, 9, root)).rejects.toThrow(LINK);
});

/** Moves a folder away and creates a new one at its path. */
const replaceFolder = (name: string) => {
  renameSync(join(root, name), join(root, "moved"));
  mkdirSync(join(root, name));
};
test.each([
  ["opening", "File changed while being opened.", () => appendFileSync(file, "!")],
  ["opening", "File changed while being opened.", () => replaceFolder("a/b/file")],
  ["reading", "File changed while being read.", () => appendFileSync(file, "!")],
  ["reading", "File changed while being read.", () => writeFileSync(file, "HELLO")],
  [
    "reading",
    "File path changed while being read.",
    () => {
      replaceFolder("a/b");
      writeFileSync(file, "hello");
    },
  ],
  [
    "reading",
    "File parent changed while being read.",
    () => {
      replaceFolder("a");
      renameSync(join(root, "moved/b"), join(root, "a/b"));
    },
  ],
] as const)("a change before %s throws: %s", async (moment, refusal, change) => {
  raceHooks[moment] = change;
  await expect(boundedRead(file, 9, root)).rejects.toThrow(`${refusal} Refresh the preview.`);
});

test("registry returns the data, or not-found, unsupported or unavailable", async () => {
  writeFileSync(file, '{"a": 1}');
  expect(await registry(file)).toEqual({data: {a: 1}});
  expect(await registry(join(root, "none"))).toEqual({error: "not-found"});
  expect(await registry(join(root, "a"))).toEqual({error: "unavailable"});
  symlinkSync(file, join(root, "link"));
  expect(await registry(join(root, "link"))).toEqual({error: "unavailable"});
  writeFileSync(file, "{");
  expect(await registry(file)).toEqual({error: "unsupported"});
  writeFileSync(file, `{}${" ".repeat(8_388_607)}`);
  expect(await registry(file)).toEqual({error: "unavailable"});
});
