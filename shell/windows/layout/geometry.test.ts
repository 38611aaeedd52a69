import {mkdirSync, readFileSync, writeFileSync} from "node:fs";
import {join} from "node:path";
import {afterEach, beforeEach, expect, test} from "vitest";
import {makePrivateFolder, removePrivateFolder} from "#shared/files/plain-files.ts";
import {readSaved} from "#shell/files/saved-settings.ts";
import {createFakeClock, DISPLAY, FakeWindow} from "../testing/fake-windows.ts";
import {createWindowState, fitBounds} from "./geometry.ts";

let folder: string;
beforeEach(async () => {
  folder = await makePrivateFolder("lumora-test-");
});
afterEach(() => removePrivateFolder(folder));

const primary = {workArea: {x: 0, y: 25, width: 1280, height: 720}};
const second = {workArea: {x: 1280, y: 0, width: 800, height: 500}};
const screen = {getAllDisplays: () => [second, primary], getPrimaryDisplay: () => primary};
const smallest = {minWidth: 850, minHeight: 600};

test.each([
  ["nothing saved", undefined, {...smallest, width: 1265, height: 720}],
  ["implausibly small", {x: 5, y: 5, width: 50, height: 50}, {...smallest, width: 1265, height: 720}],
  ["a field missing", {x: 5, y: 5, width: 900}, {...smallest, width: 1265, height: 720}],
  ["out of range", {x: 1e6, y: 5, width: 900, height: 700}, {...smallest, width: 1265, height: 720}],
  [
    "wider than the display",
    {x: 40, y: 40, width: 3000, height: 650},
    {...smallest, x: 0, y: 40, width: 1280, height: 650},
  ],
  [
    "on a disconnected display",
    {x: -2000, y: 900, width: 900, height: 650},
    {...smallest, x: 0, y: 95, width: 900, height: 650},
  ],
  [
    "mostly on the small display",
    {x: 1200, y: 10, width: 900, height: 650},
    {minWidth: 800, minHeight: 500, x: 1280, y: 0, width: 800, height: 500},
  ],
])("fits a window to the displays: %s", (_case, saved, placement) => {
  expect(fitBounds(saved, screen)).toEqual(placement);
});

test("a settings file that is corrupt, oversized or not a regular file reads as empty", () => {
  const file = join(folder, "window-state.json");
  const record = {x: 1, text: "y".repeat(100)};
  writeFileSync(file, JSON.stringify(record));
  const size = readFileSync(file).length;
  expect(readSaved(file, size)).toEqual(record);
  expect(readSaved(file, size - 1)).toEqual({});
  for (const text of ["[1]", "null", '{"x":']) {
    writeFileSync(file, text);
    expect(readSaved(file)).toEqual({});
  }
  mkdirSync(join(folder, "folder"));
  expect(readSaved(join(folder, "folder"))).toEqual({});
  expect(readSaved(join(folder, "missing"))).toEqual({});
});

test("saves geometry after a debounce and on close", async () => {
  const file = join(folder, "new", "window-state.json");
  const clock = createFakeClock();
  const displays = {getAllDisplays: () => [DISPLAY], getPrimaryDisplay: () => DISPLAY};
  const keep = () => createWindowState({file, screen: displays, schedule: clock.schedule});
  const first = keep();
  const window = new FakeWindow(1, first.options);
  first.attach(window);

  window.bounds = {x: 100, y: 80, width: 1000, height: 700};
  window.emit("move");
  await clock.advance(149);
  expect(readSaved(file)).toEqual({});
  await clock.advance(1);
  expect(readSaved(file)).toEqual({...window.bounds, maximized: false, fullScreen: false});

  window.maximized = true;
  window.close();
  const next = keep();
  expect(next.options).toMatchObject(window.bounds);
  const reopened = new FakeWindow(2, next.options);
  next.attach(reopened);
  reopened.emit("ready-to-show");
  expect([reopened.maximized, reopened.fullScreen]).toEqual([true, false]);
});
