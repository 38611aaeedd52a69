import {readFileSync, statSync, writeFileSync} from "node:fs";
import {join} from "node:path";
import {expect, test} from "vitest";
import {DISPLAY, type FakeWindow, openFakeWindows, settled} from "./testing/fake-windows.ts";

const projectsOf = (file: string) =>
  JSON.parse(readFileSync(file, "utf8")).windows.map((entry: {projectId: string | null}) => entry.projectId);

test("opening or claiming a project that is already open focuses its window", async () => {
  using app = openFakeWindows();
  const {windows} = app;
  const notes = await app.open("notes");
  const games = await app.open("games");

  expect(await windows.open("notes", games.webContents)).toBe("shown");
  expect(windows.lead()?.window).toBe(notes);
  expect(await windows.open("games", games.webContents)).toBe("shown");
  expect(await windows.claim(games.webContents, "notes")).toEqual({ok: false});
  expect(windows.lead()?.window).toBe(notes);

  // Releasing a project frees it immediately.
  expect(await windows.claim(notes.webContents, null)).toEqual({ok: true});
  expect(await windows.claim(games.webContents, "notes")).toEqual({ok: true});
  expect(windows.windowsState(notes.webContents)).toEqual({
    count: 1,
    claims: [{projectId: "notes", visible: true}],
  });
  games.minimized = true;
  expect(windows.windowsState(notes.webContents).claims).toEqual([{projectId: "notes", visible: false}]);

  for (const wrong of ["", "a/b", 7, undefined, "x".repeat(129)]) {
    await expect(windows.claim(notes.webContents, wrong)).rejects.toThrow("Invalid project.");
    await expect(windows.open(wrong)).rejects.toThrow("Invalid project.");
  }
});

test("concurrent requests for a project open one window, and only one claim wins", async () => {
  using app = openFakeWindows();
  const {windows} = app;
  expect(await Promise.all([windows.open("notes"), windows.open("notes")])).toEqual(["opened", "shown"]);
  const first = await app.open("a");
  const second = await app.open("b");
  const claims = [windows.claim(first.webContents, "games"), windows.claim(second.webContents, "games")];
  expect(await Promise.all(claims)).toEqual([{ok: true}, {ok: false}]);
});

test("a claim waits up to five seconds for a closing window to release the project", async () => {
  using app = openFakeWindows();
  const {windows, clock} = app;
  const notes = await app.open("notes");
  const games = await app.open("games");
  notes.webContents.busy = true;
  notes.close();
  await settled();

  const claimed = windows.claim(games.webContents, "notes");
  const early = await Promise.race([claimed, clock.advance(4999).then(() => "waiting")]);
  expect(early).toBe("waiting");
  await clock.advance(1);
  expect(await claimed).toEqual({ok: true});

  // A renderer can release its claim before it has finished preparing.
  games.webContents.busy = true;
  games.close();
  await settled();
  const opened = windows.open("notes");
  games.webContents.reply("released");
  expect(await opened).toBe("opened");
});

test("windows with the same title are numbered, ignoring crashed ones", async () => {
  using app = openFakeWindows();
  const first = await app.open("a");
  const second = await app.open("b");
  const prevented: string[] = [];
  const setTitle = (window: FakeWindow, title: string) =>
    window.emit("page-title-updated", {preventDefault: () => prevented.push(title)}, title);
  setTitle(first, "Notes");
  setTitle(second, "Notes");
  expect([first.title, second.title]).toEqual(["Notes", "Notes 2"]);
  expect(prevented).toHaveLength(2);

  first.crash("killed");
  expect(second.title).toBe("Notes");
});

test("a new window cascades from its opener, within the work area", async () => {
  using app = openFakeWindows();
  const {windows} = app;
  const first = await app.open("a");
  first.bounds = {x: 100, y: 50, width: 900, height: 700};
  const second = await app.open("b");
  expect(second.bounds).toEqual({x: 124, y: 74, width: 900, height: 700});

  second.bounds = {x: 1010, y: 370, width: 900, height: 700};
  const third = await app.open("c");
  expect(third.bounds).toEqual({x: 1020, y: 380, width: 900, height: 700});

  first.setFullScreen(true);
  await windows.open("d", first.webContents);
  await settled();
  const fourth = app.opened.at(-1);
  expect([fourth?.bounds, fourth?.fullScreen]).toEqual([first.bounds, true]);
});

test("restores the same windows and bounds on the next start, lead first", async () => {
  using before = openFakeWindows();
  const old = await before.open("old");
  const games = await before.open("games");
  const notes = await before.open("notes");
  games.bounds = {x: 300, y: 200, width: 1000, height: 700};
  games.emit("move");
  notes.setFullScreen(true);
  old.close();
  games.focus();
  await settled();
  await before.clock.advance(500);
  const file = join(before.folder, "app-windows.json");
  expect(statSync(file).mode & 0o777).toBe(0o600);

  using after = openFakeWindows({file});
  await after.windows.restore();
  expect(after.opened.map(({urls}) => urls)).toEqual([["games"], ["notes"]]);
  expect(after.opened.map(({fullScreen}) => fullScreen)).toEqual([false, true]);
  expect(after.opened[0]?.bounds).toEqual(games.bounds);
  expect(after.windows.lead()?.projectId).toBe("games");

  // The last window to close is saved for the next start, even before the debounced write.
  after.opened[0]?.close();
  await settled();
  after.opened[1]?.close();
  await settled();
  expect(after.windows.all()).toEqual([]);
  await after.windows.restore();
  expect(after.windows.all().map(({projectId}) => projectId)).toEqual(["notes"]);
});

test("keeps the valid entries of a partly invalid layout file", async () => {
  const entry = (projectId?: unknown) => ({projectId, bounds: {x: 0, y: 0, width: 900, height: 700}});
  const many = Array.from({length: 40}, (_, index) => entry(`p${index}`));
  const cases: [string, unknown, string[]][] = [
    [
      "at most 32 windows",
      {version: 1, windows: many},
      many.slice(0, 32).map(item => String(item.projectId)),
    ],
    ["each project only once", {version: 1, windows: [entry("a"), entry("a"), entry("b")]}, ["a", "b"]],
    ["malformed entries", {version: 1, windows: [null, [], entry(7), entry("a/b"), entry("a")]}, ["a"]],
    ["one window without a project", {version: 1, windows: [entry()]}, ["last project"]],
    [
      "several without a project",
      {version: 1, windows: [entry(), entry(null), entry("a")]},
      ["lobby", "lobby", "a"],
    ],
    ["bad bounds", {version: 1, windows: [{projectId: "a", bounds: {x: "0"}}]}, ["a"]],
    ["another version", {version: 2, windows: [entry("a")]}, ["last project"]],
    ["no windows", {version: 1, windows: []}, ["last project"]],
    ["too large", {version: 1, windows: [entry("a")], padding: "x".repeat(65_536)}, ["last project"]],
  ];
  for (const [name, layout, urls] of cases) {
    using app = openFakeWindows();
    writeFileSync(join(app.folder, "app-windows.json"), JSON.stringify(layout));
    await app.windows.restore();
    expect(
      app.opened.flatMap(window => window.urls),
      name,
    ).toEqual(urls);
  }
});

test("falls back to the legacy file when there is no layout", async () => {
  using app = openFakeWindows();
  const bounds = {x: 60, y: 70, width: 1000, height: 700};
  writeFileSync(join(app.folder, "window-state.json"), JSON.stringify({...bounds, maximized: true}));
  await app.windows.restore();
  const [window] = app.opened;
  expect([window?.bounds, window?.maximized, window?.fullScreen]).toEqual([bounds, true, false]);
});

test("the layout file stays complete whenever the process is killed", async () => {
  using app = openFakeWindows();
  const file = join(app.folder, "app-windows.json");
  await app.open("a");
  await app.clock.advance(500);
  expect(projectsOf(file)).toEqual(["a"]);
  await app.open("b");
  expect(projectsOf(file)).toEqual(["a"]);
  await app.clock.advance(500);
  expect(projectsOf(file)).toEqual(["b", "a"]);

  // A failed write is invisible to the user.
  using stuck = openFakeWindows({file: "/dev/null/app-windows.json"});
  await stuck.open("a");
  stuck.windows.flush();
  expect(stuck.windows.all()).toHaveLength(1);
});

test("a throwing listener or renderer does not affect the windows", async () => {
  using app = openFakeWindows({
    onChange() {
      throw new Error("listener");
    },
    stopWindowWork() {
      throw new Error("stop");
    },
    screen: {getAllDisplays: () => [], getPrimaryDisplay: () => DISPLAY},
  });
  const first = await app.open("a");
  const second = await app.open("b");
  first.webContents.send = () => {
    throw new Error("Object has been destroyed");
  };
  app.windows.broadcast("kivo:invite", "code");
  second.close();
  await settled();
  expect(app.windows.all()).toHaveLength(1);
});
