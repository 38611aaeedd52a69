import {readFileSync} from "node:fs";
import {join} from "node:path";
import {expect, test} from "vitest";
import {openFakeWindows, settled} from "../testing/fake-windows.ts";

async function openTwo() {
  const app = openFakeWindows();
  const first = await app.open("a");
  const second = await app.open("b");
  const layout = (): (string | null)[] =>
    JSON.parse(readFileSync(join(app.folder, "app-windows.json"), "utf8")).windows.map(
      (entry: {projectId: string | null}) => entry.projectId,
    );
  return {app, windows: app.windows, first, second, layout, [Symbol.dispose]: app[Symbol.dispose]};
}

test("a quit winds every window down, lets each close pass and leaves them for the next start", async () => {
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

test("a page that keeps its edits stops the quit, and everything goes on as it was", async () => {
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
  // The page that crashed meanwhile comes back too.
  expect([first.urls, second.urls]).toEqual([["a", "a"], ["b"]]);
  expect(await windows.open("c")).toBe("opened");
  windows.flush();
  expect(layout()).toEqual(["c", "b", "a"]);

  second.webContents.edits = "none";
  expect(await windows.quit()).toBe(true);
});

test("a refused quit frees held windows and lets a close that was waiting go on", async () => {
  using two = await openTwo();
  const {app, windows, first, second} = two;
  const third = await app.open("c");
  second.webContents.edits = "asking";
  const reload = windows.prepareReload(() => true);
  await settled();
  third.close();
  const quit = windows.quit();
  await settled();
  // The quit waits for the question that is open, and then asks only who did not agree yet.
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

test("the next start does not open a window that its user was closing when the program quit", async () => {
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

  // Taken back, the quit leaves that window closed and the other one open.
  expect(windows.abortCommittedQuit()).toBe(true);
  expect([first.destroyed, second.destroyed]).toEqual([true, false]);
});

test("a quit that could not be completed is taken back: windows show, load anew and can be quit again", async () => {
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
  // Each page takes its project again, and holds it against the others.
  expect(await windows.claim(first.webContents, "a")).toEqual({ok: true});
  expect(await windows.claim(second.webContents, "a")).toEqual({ok: false});

  // The layout follows the windows again.
  expect(await windows.open("c")).toBe("opened");
  await two.app.clock.advance(500);
  expect(layout()).toEqual(["c", "a", "b"]);

  // The next quit asks afresh.
  first.webContents.edits = "kept";
  expect(await windows.quit()).toBe(false);
  first.webContents.edits = "none";
  expect(await windows.quit()).toBe(true);
});

test("a quit without windows can be taken back too", async () => {
  using app = openFakeWindows();
  expect(await app.windows.quit()).toBe(true);
  expect(app.windows.abortCommittedQuit()).toBe(true);
  expect(await app.windows.open("a")).toBe("opened");
});

test("an installer may close every window; when it fails, the windows or their record are there", async () => {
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
  "a quit waits for an install (which starts: %s) and can be taken back",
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

test("a crashed page comes back onto its project, once, and into the Lobby when the project was taken", async () => {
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

  // Its project is free for others while it is down.
  expect(await windows.claim(second.webContents, "a")).toEqual({ok: true});
  await app.clock.advance(1);
  first.crash();
  await settled();
  expect(first.urls).toEqual(["a", "a", "lobby"]);

  second.crash("killed");
  second.crash("clean-exit");
  await settled();
  expect(second.urls).toEqual(["b"]);

  // Its user may reload it, when another window has its project already.
  expect(await windows.claim(first.webContents, "a")).toEqual({ok: true});
  await second.loadURL("b");
  expect(windows.windowsState(first.webContents)).toEqual({count: 1, claims: []});
});
