/*
 * Checks the saved list of chosen folders against a real file in a temporary folder: what is
 * written, what is accepted back, what gets evicted and what survives a failed save. `reload` acts
 * like an application start, as its new set can only be filled from the file. A save evicts from
 * the set in memory before it writes, so set and file can be compared afterwards.
 */
import {lstatSync, mkdtempSync, readdirSync, readFileSync, rmSync, symlinkSync, writeFileSync} from "node:fs";
import {tmpdir} from "node:os";
import {dirname, join} from "node:path";
import {afterEach, beforeEach, expect, test} from "vitest";
import {CHOSEN_FOLDERS_BYTES, createChosenFolders} from "./chosen-folders.ts";

let file: string;
beforeEach(() => {
  file = join(mkdtempSync(join(tmpdir(), "lumora-chosen-")), "data/chosen.json");
});
afterEach(() => rmSync(dirname(dirname(file)), {recursive: true, force: true}));

const reload = async () => {
  const chosen = createChosenFolders(file);
  await chosen.loadChosen();
  return chosen;
};

test("persists choices in order, in an owner-only file", async () => {
  const {folders, saveChosen} = await reload();
  folders.add("/b");
  const first = saveChosen();
  folders.add("/ä");
  // The second save is queued behind the first, so the file ends up with both folders.
  await Promise.all([first, saveChosen()]);
  expect(readFileSync(file, "utf8")).toBe('{"version":1,"folders":["/b","/ä"]}\n');
  expect(lstatSync(file).mode & 0o777).toBe(0o600);
  expect(lstatSync(dirname(file)).mode & 0o777).toBe(0o700);
  expect([...(await reload()).folders]).toEqual(["/b", "/ä"]);
});

test("loads only valid paths, and only the newest 200", async () => {
  // Saving the empty set creates the `data` folder, which `writeFileSync` needs.
  await (await reload()).saveChosen();
  const paths = Array.from({length: 250}, (_, index) => `/${index}`);
  writeFileSync(file, JSON.stringify({version: 1, folders: paths}));
  expect([...(await reload()).folders]).toEqual(paths.slice(50));
  writeFileSync(
    file,
    JSON.stringify({version: 1, folders: ["a", `/${"a".repeat(4096)}`, "/a\n", 7, "/a", "/a"]}),
  );
  expect([...(await reload()).folders]).toEqual(["/a"]);
  for (const content of [
    JSON.stringify({version: 2, folders: ["/a"]}),
    '{"version":1,"folders":"/a"}',
    "{",
  ]) {
    writeFileSync(file, content);
    expect((await reload()).folders.size).toBe(0);
  }
});

test("evicts the oldest choices when the count or size limit is exceeded", async () => {
  const {folders, saveChosen} = await reload();
  for (let index = 0; index < 201; index++) folders.add(`/${index}`);
  await saveChosen();
  expect([...folders].slice(0, 1)).toEqual(["/1"]);
  // Each "é" takes two bytes in UTF-8, so 100 such paths need about 400,000 bytes. Counted in
  // characters, they would seem to fit.
  for (let index = 0; index < 100; index++) folders.add(`/${index}/${"é".repeat(2000)}`);
  await saveChosen();
  const written = readFileSync(file);
  expect(written.length).toBeLessThanOrEqual(CHOSEN_FOLDERS_BYTES);
  // Eviction stops once the rest fits, so the unused space is less than one entry of about 4,007
  // bytes.
  expect(written.length).toBeGreaterThan(CHOSEN_FOLDERS_BYTES - 5000);
  expect([...(await reload()).folders]).toEqual([...folders]);
});

test("ignores a symlinked file, replaces it on the next save and leaves no temporary files", async () => {
  await (await reload()).saveChosen();
  const target = join(dirname(file), "target");
  writeFileSync(target, '{"version":1,"folders":["/a"]}');
  rmSync(file);
  symlinkSync(target, file);
  // A save uses this same temporary name, so it has to clear the leftover first.
  writeFileSync(`${file}.${process.pid}.tmp`, "left over");
  const {folders, saveChosen} = await reload();
  expect(folders.size).toBe(0);
  folders.add("/b");
  await saveChosen();
  expect(lstatSync(file).isFile()).toBe(true);
  expect(readdirSync(dirname(file)).sort()).toEqual(["chosen.json", "target"]);
});

test("keeps a choice in memory when saving fails, and accepts later ones", async () => {
  // A name of 300 characters is too long for common file systems, so both saves fail.
  const {folders, saveChosen} = createChosenFolders(join(tmpdir(), "x".repeat(300)));
  folders.add("/a");
  await saveChosen();
  await saveChosen();
  expect([...folders]).toEqual(["/a"]);
  const memoryOnly = createChosenFolders("relative.json");
  memoryOnly.folders.add("/a");
  await memoryOnly.saveChosen();
  expect([...memoryOnly.folders]).toEqual(["/a"]);
});
