import {mkdir, readdir, readFile, stat} from "node:fs/promises";
import {join} from "node:path";
import {afterEach, beforeEach, expect, test} from "vitest";
import {makePrivateFolder, removePrivateFolder} from "#shared/files/plain-files.ts";
import {replacePrivateFile, replacePrivateFileSync} from "./private-files.ts";

let folder: string;
beforeEach(async () => {
  folder = await makePrivateFolder("lumora-test-");
});
afterEach(() => removePrivateFolder(folder));

const variants = [
  ["asynchronously", replacePrivateFile],
  ["synchronously", async (path: string, data: string) => replacePrivateFileSync(path, data)],
] as const;

test.each(variants)(
  "a file is replaced atomically %s, with owner-only permissions, creating its folder",
  async (_, replace) => {
    const file = join(folder, "new", "layout.json");
    await replace(file, "first");
    await replace(file, "second");

    expect(await readFile(file, "utf8")).toBe("second");
    expect((await stat(file)).mode & 0o777).toBe(0o600);
    expect((await stat(join(folder, "new"))).mode & 0o777).toBe(0o700);
    expect(await readdir(join(folder, "new"))).toEqual(["layout.json"]);
  },
);

test.each(variants)("a write that fails %s leaves nothing behind", async (_, replace) => {
  const occupied = join(folder, "occupied");
  await mkdir(join(occupied, "child"), {recursive: true});
  await expect(replace(occupied, "text")).rejects.toThrow();
  expect(await readdir(folder)).toEqual(["occupied"]);
});
