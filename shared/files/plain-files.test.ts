import {execFileSync} from "node:child_process";
import {symlink, writeFile} from "node:fs/promises";
import {join} from "node:path";
import {afterEach, beforeEach, expect, test} from "vitest";
import {makePrivateFolder, openPlainFile, removePrivateFolder, within} from "./plain-files.ts";

let folder: string;
beforeEach(async () => {
  folder = await makePrivateFolder("lumora-test-");
});
afterEach(() => removePrivateFolder(folder));

test("a link at the end is refused and a pipe without a writer does not hold the reader up", async () => {
  await writeFile(join(folder, "real"), "text");
  await symlink("real", join(folder, "link"));
  execFileSync("mkfifo", [join(folder, "pipe")]);

  await expect(openPlainFile(join(folder, "link"))).rejects.toMatchObject({code: "ELOOP"});
  await using pipe = await openPlainFile(join(folder, "pipe"));
  expect((await pipe.stat()).isFile()).toBe(false);
});

test("only a folder itself and what lies below it is within it", () => {
  expect(within("/a/b", "/a/b")).toBe(true);
  expect(within("/a/b", "/a/b/..c")).toBe(true);
  expect(within("/a/b", "/a/bc")).toBe(false);
  expect(within("/a/b", "/a")).toBe(false);
  expect(within("/", "/a")).toBe(true);
});
