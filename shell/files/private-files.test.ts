import {mkdir, readdir, readFile, stat} from "node:fs/promises";
import {join} from "node:path";
import {afterEach, beforeEach, expect, test} from "vitest";
import {makePrivateFolder, removePrivateFolder} from "../../shared/files/plain-files.ts";
import {replacePrivateFile} from "./private-files.ts";

let folder: string;
beforeEach(async () => {
  folder = await makePrivateFolder("lumora-test-");
});
afterEach(() => removePrivateFolder(folder));

test("a file is replaced whole, for this user alone, in a folder made for it", async () => {
  const file = join(folder, "new", "layout.json");
  await replacePrivateFile(file, "first");
  await replacePrivateFile(file, "second");

  expect(await readFile(file, "utf8")).toBe("second");
  expect((await stat(file)).mode & 0o777).toBe(0o600);
  expect((await stat(join(folder, "new"))).mode & 0o777).toBe(0o700);
  expect(await readdir(join(folder, "new"))).toEqual(["layout.json"]);
});

test("a write that fails leaves nothing behind", async () => {
  const occupied = join(folder, "occupied");
  await mkdir(join(occupied, "child"), {recursive: true});
  await expect(replacePrivateFile(occupied, "text")).rejects.toThrow();
  expect(await readdir(folder)).toEqual(["occupied"]);
});
