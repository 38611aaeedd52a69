import {readFileSync} from "node:fs";
import {join} from "node:path";
import {expect, test, vi} from "vitest";
import type {AppWindowsOptions} from "../app-windows.ts";
import {openFakeWindows, settled} from "../testing/fake-windows.ts";

async function openTwo(options: Partial<AppWindowsOptions> = {}) {
  const app = openFakeWindows(options);
  const first = await app.open("a");
  const second = await app.open("b");
  const layout = (): (string | null)[] =>
    JSON.parse(readFileSync(join(app.folder, "app-windows.json"), "utf8")).windows.map(
      (entry: {projectId: string | null}) => entry.projectId,
    );
  return {app, windows: app.windows, first, second, layout, [Symbol.dispose]: app[Symbol.dispose]};
}

test("a quit prepares every window, allows each to close and saves them for the next start", async () => {
  using two = await openTwo();
  const {windows, first, second, layout} = two;
  second.webContents.busy = true;
  const quit = windows.quit();
  expect(windows.quit()).toBe(quit);
  await settled();
  expect([first.visible, second.visible, windows.isQuitting()]).toEqual([false, false, true]);
  await expect(windows.open("c")).rejects.toThrow("Lumora is quitting.");
  await expect(windows.changeAccount(first.webContents, () => true)).rejects.toThrow("Lumora is quitting.");
  expect(await windows.prepareReload(() => true)).toBe(false);
  first.close();
  expect(first.destroyed).toBe(false);

  second.webContents.reply("ready");
  expect(await quit).toBe(true);
  expect(await windows.quit()).toBe(true);
  first.close();
  second.close();
  await two.app.clock.advance(1000);
  expect(windows.all()).toEqual([]);
  expect(layout()).toEqual(["b", "a"]);
});

test("a quit that is faster than the start leaves no window that could not be closed", async () => {
  using app = openFakeWindows();
  expect(await app.windows.quit()).toBe(true);
  expect(await app.windows.restore()).toEqual([]);
  app.windows.abortCommittedQuit();
  expect(await app.windows.restore()).toHaveLength(1);
});

test("a renderer with unsaved edits cancels the quit and nothing changes", async () => {
  using two = await openTwo();
  const {windows, first, second, layout} = two;
  second.webContents.edits = "asking";
  const quit = windows.quit();
  await settled();
  first.crash();
  second.webContents.reply("cancelled");
  expect(await quit).toBe(false);
  await settled();
  expect([first.visible, second.visible, windows.isQuitting()]).toEqual([true, true, false]);
  // The renderer that crashed meanwhile is reloaded too.
  expect([first.urls, second.urls]).toEqual([["a", "a"], ["b"]]);
  expect(await windows.open("c")).toBe("opened");
  windows.flush();
  expect(layout()).toEqual(["c", "b", "a"]);

  second.webContents.edits = "none";
  expect(await windows.quit()).toBe(true);
});

test("a quit or close that arrived during another question is repeated once that is answered", async () => {
  for (const [requested, isQuit] of [
    [["close"], false],
    [["close", "quit"], true],
    // On macOS, closing the last window alone would leave the application running.
    [["quit", "close"], true],
    [["quit", "quit"], true],
  ] as const) {
    const requestQuit = vi.fn(() => void windows.quit());
    using two = await openTwo({requestQuit});
    const {windows, second} = two;
    const page = second.webContents;
    page.edits = "kept";
    for (const reason of requested) {
      if (reason === "quit") await windows.quit();
      else second.close();
      await settled();
    }
    const refused = page.requests.filter(({phase}) => phase === "guard");
    expect(refused.map(({reason}) => reason)).toEqual(requested);
    page.edits = "none";
    for (const {id} of refused) page.reply("retry", id);
    await settled();
    expect([requestQuit.mock.calls.length, windows.isQuitting(), second.destroyed]).toEqual(
      isQuit ? [1, true, false] : [0, false, true],
    );
  }
});

test("a cancelled quit releases held windows and resumes a queued close", async () => {
  using two = await openTwo();
  const {app, windows, first, second} = two;
  const third = await app.open("c");
  second.webContents.edits = "asking";
  const reload = windows.prepareReload(() => true);
  await settled();
  third.close();
  const quit = windows.quit();
  await settled();
  // The quit waits for the open prompt, then guards only the windows that have not agreed yet.
  expect(third.webContents.phases()).toEqual([]);
  second.webContents.reply("cancelled");
  await expect(reload).rejects.toThrow();
  await settled();
  expect(first.webContents.phases()).toEqual(["reload guard", "reload cancelled", "quit guard"]);
  second.webContents.reply("cancelled");
  expect(await quit).toBe(false);
  await settled();
  expect([first.destroyed, second.destroyed, third.destroyed]).toEqual([false, false, true]);

  second.webContents.edits = "none";
  await windows.prepareAccountChange(first.webContents);
  first.webContents.edits = "kept";
  expect(await windows.quit()).toBe(false);
  await settled();
  expect([windows.accountHeld(), second.urls]).toEqual([false, ["b", "b"]]);
});

test("a window that was closing during the quit is not restored", async () => {
  using two = await openTwo();
  const {windows, first, second, layout} = two;
  first.webContents.busy = true;
  first.close();
  await settled();
  const quit = windows.quit();
  await settled();
  expect(first.webContents.phases()).toEqual(["close guard", "close finish"]);
  first.webContents.reply("ready");
  expect(await quit).toBe(true);
  expect(layout()).toEqual(["b"]);

  // Aborting the quit leaves that window closed and the other one open.
  expect(windows.abortCommittedQuit()).toBe(true);
  expect([first.destroyed, second.destroyed]).toEqual([true, false]);
});

test("an aborted quit shows and reloads the windows, and a later quit works", async () => {
  using two = await openTwo();
  const {windows, first, second, layout} = two;
  expect(await windows.quit()).toBe(true);
  expect(windows.lead()).toBeUndefined();
  expect(windows.abortCommittedQuit()).toBe(true);
  expect(windows.abortCommittedQuit()).toBe(false);
  await settled();
  expect([first.visible, second.visible]).toEqual([true, true]);
  expect([first.urls, second.urls]).toEqual([
    ["a", "a"],
    ["b", "b"],
  ]);
  expect(windows.lead()?.window).toBe(second);
  // Each renderer claims its project again.
  expect(await windows.claim(first.webContents, "a")).toEqual({ok: true});
  expect(await windows.claim(second.webContents, "a")).toEqual({ok: false});

  // The layout is updated again.
  expect(await windows.open("c")).toBe("opened");
  await two.app.clock.advance(500);
  expect(layout()).toEqual(["c", "a", "b"]);

  // The next quit prompts again.
  first.webContents.edits = "kept";
  expect(await windows.quit()).toBe(false);
  first.webContents.edits = "none";
  expect(await windows.quit()).toBe(true);
});

test("a quit without windows can be aborted too", async () => {
  using app = openFakeWindows();
  expect(await app.windows.quit()).toBe(true);
  expect(app.windows.abortCommittedQuit()).toBe(true);
  expect(await app.windows.open("a")).toBe("opened");
});

test("an installer may close every window; if it fails, the windows or their layout remain", async () => {
  using two = await openTwo();
  const {app, windows, first, second, layout} = two;
  const failed = await windows.prepareReload(
    () => {
      windows.commitQuit();
      expect(windows.abortCommittedQuit({reload: false})).toBe(true);
      return false;
    },
    {reload: "on-failure"},
  );
  await settled();
  expect([failed, first.urls]).toEqual([false, ["a", "a"]]);

  await windows.prepareReload(
    () => {
      windows.commitQuit();
      return true;
    },
    {reload: "on-failure"},
  );
  first.close();
  second.close();
  expect(windows.all()).toEqual([]);
  expect(windows.abortCommittedQuit()).toBe(true);
  await app.clock.advance(1000);
  expect(layout()).toEqual(["b", "a"]);
  await windows.restore();
  expect(windows.all().map(({projectId}) => projectId)).toEqual(["b", "a"]);
});

test.each([true, false])(
  "a quit waits for an install (which starts: %s) and can be aborted",
  async starts => {
    using two = await openTwo();
    const {windows, first, second} = two;
    const workStopped = Promise.withResolvers<void>();
    const install = windows.prepareReload(
      async () => {
        await workStopped.promise;
        windows.commitQuit();
        await settled();
        if (!starts) windows.abortCommittedQuit({reload: false});
        return starts;
      },
      {reload: "on-failure"},
    );
    await settled();
    const quit = windows.quit();
    await settled();
    workStopped.resolve();
    expect([await install, await quit, windows.isQuitting()]).toEqual([starts, true, true]);

    windows.abortCommittedQuit();
    await settled();
    expect([first.visible, second.visible, first.urls]).toEqual([true, true, ["a", "a"]]);
    first.webContents.edits = "kept";
    first.close();
    await settled();
    expect(first.destroyed).toBe(false);
  },
);

test("a crashed renderer reloads its project once, or the Lobby if the project was claimed", async () => {
  using two = await openTwo();
  const {app, windows, first, second} = two;
  first.crash();
  await settled();
  expect(first.urls).toEqual(["a", "a"]);
  await app.clock.advance(9_999);
  first.crash();
  await settled();
  expect(first.urls).toHaveLength(2);
  expect(windows.lead()?.window).toBe(second);

  // Its claim is released while it is down.
  expect(await windows.claim(second.webContents, "a")).toEqual({ok: true});
  await app.clock.advance(1);
  first.crash();
  await settled();
  expect(first.urls).toEqual(["a", "a", "lobby"]);

  second.crash("killed");
  second.crash("clean-exit");
  await settled();
  expect(second.urls).toEqual(["b"]);

  // The user may reload it after another window has claimed its project.
  expect(await windows.claim(first.webContents, "a")).toEqual({ok: true});
  await second.loadURL("b");
  expect(windows.windowsState(first.webContents)).toEqual({count: 1, claims: []});
});
