import {expect, test} from "vitest";
import {OTHER_WINDOW_EDITS} from "#shared/bridge/windows.ts";
import {openFakeWindows, settled} from "../testing/fake-windows.ts";

async function openThree() {
  const app = openFakeWindows();
  const other = await app.open("b");
  const third = await app.open("c");
  const initiator = await app.open("a");
  return {app, windows: app.windows, initiator, other, third, [Symbol.dispose]: app[Symbol.dispose]};
}

test("an account change prepares the other windows, closes them and drops them from the layout", async () => {
  using three = await openThree();
  const {windows, initiator, other, third, app} = three;
  const value = await windows.changeAccount(initiator.webContents, async () => {
    expect(other.webContents.phases()).toEqual(["account guard", "account finish"]);
    expect([other.visible, third.destroyed]).toEqual([true, false]);
    await app.open("d");
    return {status: "pending"};
  });
  expect(value).toEqual({status: "pending"});
  expect(windows.all().map(({window}) => window)).toEqual([initiator]);
  expect(initiator.webContents.phases()).toEqual([]);

  initiator.close();
  await settled();
  await windows.restore();
  expect(app.opened.slice(4).map(({urls}) => urls)).toEqual([["a"]]);
});

test("a failed account change reloads the other windows on their projects", async () => {
  using three = await openThree();
  const {windows, initiator, other, third} = three;
  const fail = () => Promise.reject(new Error("Invalid account session"));
  await expect(windows.changeAccount(initiator.webContents, fail)).rejects.toThrow("Invalid account session");
  await settled();
  expect([other.urls, third.urls]).toEqual([
    ["b", "b"],
    ["c", "c"],
  ]);

  third.webContents.edits = "kept";
  expect(await windows.prepareAccountChange(initiator.webContents)).toEqual({ok: false});
  await expect(windows.changeAccount(initiator.webContents, () => true)).rejects.toThrow(OTHER_WINDOW_EDITS);
  expect(windows.accountHeld()).toBe(false);
  expect(windows.all()).toHaveLength(3);
});

test("an account change during a quit succeeds if a window refuses the quit", async () => {
  using three = await openThree();
  const {windows, initiator, other} = three;
  initiator.webContents.edits = "asking";
  const quit = windows.quit();
  await settled();
  const change = windows.changeAccount(initiator.webContents, () => "signed out");
  await settled();
  initiator.webContents.reply("cancelled");
  expect([await quit, await change]).toEqual([false, "signed out"]);
  expect([initiator.destroyed, other.destroyed]).toEqual([false, true]);
});

test("prepared windows wait for the change and are not prompted again", async () => {
  using three = await openThree();
  const {windows, initiator, other, app} = three;
  const page = initiator.webContents;
  expect(await windows.prepareAccountChange(page)).toEqual({ok: true});
  expect(await windows.prepareAccountChange(page)).toEqual({ok: true});
  expect(other.webContents.phases()).toEqual(["account guard", "account finish"]);
  expect(windows.all().map(windows.participating)).toEqual([true, true, false]);
  const held = windows.bySender(other.webContents);
  if (held) windows.requestReload(held);
  await settled();
  expect(other.urls).toEqual(["b"]);

  // The hold does not time out while the change is running.
  const change = windows.changeAccount(page, async () => {
    await app.clock.advance(120_000);
    page.emit("did-navigate");
    expect(windows.cancelAccountChange(page)).toBe(false);
    await settled();
    expect(other.urls).toEqual(["b"]);
  });
  await change;
  expect([other.destroyed, windows.accountHeld()]).toEqual([true, false]);
});

test("when two windows change the account concurrently, the first wins and includes the other", async () => {
  using three = await openThree();
  const {windows, initiator, other} = three;
  const both = [initiator, other].map(window => windows.prepareAccountChange(window.webContents));
  expect(await Promise.all(both)).toEqual([{ok: true}, {ok: false}]);
  expect(initiator.webContents.phases()).toEqual([]);
  await expect(windows.changeAccount(other.webContents, () => true)).rejects.toThrow(OTHER_WINDOW_EDITS);
  await windows.changeAccount(initiator.webContents, () => true);
  expect(windows.all().map(({window}) => window)).toEqual([initiator]);
});

test.each([
  ["is cancelled", three => three.windows.cancelAccountChange(three.initiator.webContents)],
  ["takes longer than a minute", three => three.app.clock.advance(60_000)],
  ["has its window closed", three => three.initiator.close()],
  ["has its renderer crash", three => three.initiator.crash("killed")],
  ["has its window navigate", three => three.initiator.loadURL("a")],
] satisfies [string, (three: Awaited<ReturnType<typeof openThree>>) => unknown][])(
  "held windows resume when the change %s",
  async (_case, end) => {
    using three = await openThree();
    const {windows, initiator, other, third} = three;
    await windows.prepareAccountChange(initiator.webContents);
    expect(windows.cancelAccountChange(other.webContents)).toBe(false);
    await end(three);
    await settled();
    expect([other.urls, third.urls, windows.accountHeld()]).toEqual([["b", "b"], ["c", "c"], false]);
  },
);

test("the other windows are not held for a renderer that left while they were prompting", async () => {
  using three = await openThree();
  const {windows, initiator, other, third} = three;
  third.webContents.edits = "asking";
  const prepared = windows.prepareAccountChange(initiator.webContents);
  await settled();
  initiator.crash("killed");
  third.webContents.reply("guarded");
  expect(await prepared).toEqual({ok: false});
  await settled();
  expect([other.urls, third.urls, windows.accountHeld()]).toEqual([["b", "b"], ["c", "c"], false]);
});

test("each change gets its own one-minute hold", async () => {
  using three = await openThree();
  const {app, windows, initiator} = three;
  await windows.prepareAccountChange(initiator.webContents);
  await app.clock.advance(30_000);
  windows.cancelAccountChange(initiator.webContents);
  await settled();
  await windows.prepareAccountChange(initiator.webContents);
  await app.clock.advance(59_999);
  expect(windows.accountHeld()).toBe(true);
  await app.clock.advance(1);
  expect(windows.accountHeld()).toBe(false);
});

test("an expired token is cleared once, by a window that still uses it", async () => {
  using three = await openThree();
  const {windows, initiator, other, third} = three;
  let token: string | null = "newer";
  const vault = {
    current: () => token,
    async clear() {
      token = null;
    },
  };
  third.webContents.edits = "kept";
  expect(await windows.expire(initiator.webContents, "older", vault)).toBe(false);
  expect(windows.all()).toHaveLength(3);

  const both = [
    windows.expire(initiator.webContents, "newer", vault),
    windows.expire(other.webContents, "newer", vault),
  ];
  expect(await Promise.all(both)).toEqual([true, false]);
  expect(windows.all().map(({window}) => window)).toEqual([initiator]);
  expect(third.webContents.phases()).toEqual([]);
});

test("expiry from a held window is ignored", async () => {
  using three = await openThree();
  const {windows, initiator, other} = three;
  await windows.prepareAccountChange(initiator.webContents);
  const vault = {current: () => "token", clear: () => Promise.reject(new Error("cleared"))};
  expect(await windows.expire(other.webContents, "token", vault)).toBe(false);
  // An update includes the held windows without prompting again, and releases them if it is declined.
  expect(await windows.prepareReload(() => true)).toBe(true);
  await settled();
  expect([other.urls, other.webContents.phases()]).toEqual([
    ["b", "b"],
    ["account guard", "account finish"],
  ]);

  await windows.prepareAccountChange(initiator.webContents);
  initiator.webContents.edits = "kept";
  await expect(windows.prepareReload(() => true)).rejects.toThrow(OTHER_WINDOW_EDITS);
  await settled();
  expect([initiator.urls, other.urls]).toEqual([
    ["a", "a"],
    ["b", "b", "b"],
  ]);
});
