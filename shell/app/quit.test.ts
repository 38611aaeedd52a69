import {expect, onTestFinished, test, vi} from "vitest";
import {AccountWindowKeptError} from "../account/account-window-children.ts";
import {openFakeWindows, settled} from "../windows/testing/fake-windows.ts";
import {createQuit, type Quit} from "./quit.ts";

/** Simulates an application with two windows whose quit can be prevented, as in Electron. */
async function setUp({isAccountWindowChild = false} = {}) {
  const app = openFakeWindows();
  onTestFinished(app[Symbol.dispose]);
  const {windows, open, opened} = app;
  const memory = {reopen: vi.fn(() => true)};
  const tobble = {catchUpTobble: vi.fn(async () => {})};
  const state = {ended: false};
  const calls = {
    stopAccountWork: vi.fn(async () => {}),
    showErrorBox: vi.fn(),
    acceptWindows: vi.fn(),
    relaunch: vi.fn(),
    openLinks: vi.fn(),
  };
  const triggerQuit = () => {
    let held = false;
    quit.beforeQuit({
      preventDefault() {
        held = true;
      },
    });
    state.ended = !held;
  };
  const quit = createQuit({
    app: {quit: triggerQuit, isReady: () => true, isPackaged: true, relaunch: calls.relaunch},
    isAccountWindowChild,
    dialog: calls,
    windows,
    accountWindows: calls,
    features: {memory, tobble},
    stopAccountWork: calls.stopAccountWork,
    restoreWindows: windows.restore,
    openLinks: calls.openLinks,
  });
  const [first, second] = [await open("a"), await open("b")];
  return {windows, opened, first, second, quit, triggerQuit, state, calls, memory, tobble};
}

test("quits once every window is ready and the desktop work has stopped", async () => {
  const {quit, triggerQuit, state, calls, second} = await setUp();
  second.webContents.busy = true;
  triggerQuit();
  triggerQuit();
  await settled();
  expect([state.ended, quit.isRequested(), calls.stopAccountWork.mock.calls.length]).toEqual([
    false,
    true,
    0,
  ]);
  second.webContents.reply("ready");
  await settled();
  expect([state.ended, calls.stopAccountWork.mock.calls.length]).toEqual([true, 1]);
});

test("does not quit from a microtask of before-quit when no page needs to be asked", async () => {
  const {triggerQuit, state, first, second} = await setUp();
  for (const window of [first, second]) window.crash("killed");
  const endedInMicrotask = new Promise(resolve => setImmediate(() => resolve(state.ended)));
  triggerQuit();
  expect(await endedInMicrotask).toBe(false);
  await settled();
  expect(state.ended).toBe(true);
});

test("a quit during an install leaves exiting to the installer", async () => {
  const {quit, triggerQuit, state, calls} = await setUp();
  triggerQuit();
  quit.commit();
  await settled();
  expect([state.ended, calls.stopAccountWork.mock.calls.length]).toEqual([false, 0]);
  triggerQuit();
  expect(state.ended).toBe(true);
});

test("a window with unsaved edits cancels the quit, and a later quit succeeds", async () => {
  const {quit, triggerQuit, state, second} = await setUp();
  second.webContents.edits = "kept";
  triggerQuit();
  await settled();
  expect([state.ended, quit.isRequested(), second.visible]).toEqual([false, false, true]);
  second.webContents.edits = "none";
  triggerQuit();
  await settled();
  expect(state.ended).toBe(true);
});

test("restores everything the quit closed if the desktop work fails to stop", async () => {
  const {windows, first, second, quit, triggerQuit, state, calls, memory, tobble} = await setUp();
  calls.stopAccountWork.mockRejectedValueOnce(new Error("An account window is still stopping."));
  triggerQuit();
  await settled();
  expect([state.ended, quit.isRequested(), windows.isQuitting()]).toEqual([false, false, false]);
  expect([first.visible, second.visible, first.urls, second.urls]).toEqual([
    true,
    true,
    ["a", "a"],
    ["b", "b"],
  ]);
  expect(calls.acceptWindows).toHaveBeenCalled();
  expect(memory.reopen).toHaveBeenCalled();
  expect(tobble.catchUpTobble).toHaveBeenCalled();
  expect(calls.showErrorBox).toHaveBeenCalledWith(
    "Desktop operations are still stopping",
    "Lumora could not confirm that desktop operations stopped. Try again before quitting or installing an update.",
  );

  second.webContents.edits = "kept";
  triggerQuit();
  await settled();
  expect(state.ended).toBe(false);
  second.webContents.edits = "none";
  triggerQuit();
  await settled();
  expect(state.ended).toBe(true);
});

test("a failed quit after the last window closed reopens that window", async () => {
  const {windows, first, second, opened, triggerQuit, calls} = await setUp();
  for (const window of [first, second]) {
    window.close();
    await settled();
  }
  expect(windows.all()).toEqual([]);
  calls.stopAccountWork.mockRejectedValueOnce(new Error("An account window is still stopping."));
  triggerQuit();
  await settled();
  expect(opened.slice(2).map(({urls}) => urls)).toEqual([["b"]]);
});

test("a window of another account that keeps its edits cancels the quit without an error", async () => {
  const {first, triggerQuit, state, calls} = await setUp();
  calls.stopAccountWork.mockRejectedValueOnce(new AccountWindowKeptError());
  triggerQuit();
  await settled();
  expect([state.ended, first.visible, calls.showErrorBox.mock.calls]).toEqual([false, true, []]);
});

test("a requested quit reports that the application keeps running", async () => {
  const {quit, second} = await setUp();
  second.webContents.edits = "kept";
  expect(await quit.request()).toBe(false);
});

test("a launch during a quit starts the application again, or reaches the windows if the quit fails", async () => {
  const {quit, triggerQuit, state, first, second, calls} = await setUp();
  expect(quit.restart(), "not quitting").toBe(false);
  second.webContents.edits = "asking";
  triggerQuit();
  await settled();
  expect(quit.restart(), "a window is prompting").toBe(false);
  second.webContents.edits = "none";
  first.webContents.busy = true;
  second.webContents.reply("guarded");
  await settled();
  expect(quit.restart(["orbelle://open"])).toBe(true);
  calls.stopAccountWork.mockRejectedValueOnce(new Error("still stopping"));
  first.webContents.reply("ready");
  await settled();
  first.webContents.busy = false;
  quit.willQuit();
  expect(calls.openLinks).toHaveBeenCalledExactlyOnceWith(["orbelle://open"]);
  expect(calls.relaunch).not.toHaveBeenCalled();

  triggerQuit();
  await settled();
  expect([state.ended, quit.restart(["orbelle://join/a"]), quit.restart()]).toEqual([true, true, true]);
  quit.willQuit();
  expect(calls.relaunch).toHaveBeenCalledExactlyOnceWith({
    args: [...process.argv.slice(1), "orbelle://join/a"],
  });
});

test("does not start again if the user quits once more", async () => {
  const {quit, triggerQuit, state, first, calls} = await setUp();
  first.webContents.busy = true;
  triggerQuit();
  await settled();
  expect(quit.restart()).toBe(true);
  triggerQuit();
  first.webContents.reply("ready");
  await settled();
  quit.willQuit();
  expect([state.ended, calls.relaunch.mock.calls]).toEqual([true, []]);
});

test.each([
  ["an installer starts the application itself", {}, (quit: Quit) => quit.commit()],
  ["the user is logging out", {}, (quit: Quit) => quit.sessionEnds()],
  ["only the primary process is started by the user", {isAccountWindowChild: true}, () => {}],
])("does not start again when %s", async (_reason, options, interrupt) => {
  const {quit, triggerQuit, calls} = await setUp(options);
  triggerQuit();
  interrupt(quit);
  await settled();
  quit.restart();
  quit.willQuit();
  expect(calls.relaunch).not.toHaveBeenCalled();
});
