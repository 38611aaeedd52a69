/*
 * Tests the update actions and the status dialog against two fake windows and fake updaters.
 * `setUp` wires them together and returns the mutable `states` and `active` holders, which the
 * fakes read on each call, so a test can change a status midway. Reloads are counted through each
 * window's `urls`: the first entry is the opening load and each reload adds one. Tests call
 * `settled` before counting, so that pending loads are done.
 */
import {expect, onTestFinished, test, vi} from "vitest";
import type {InterfaceUpdateState, NativeUpdateState} from "#shared/bridge/updates.ts";
import type {MessageBoxOptions} from "../electron-types.ts";
import type {ActiveInterfaceRoot} from "../windows/interface/interface-files.ts";
import {openFakeWindows, settled} from "../windows/testing/fake-windows.ts";
import {createUpdateActions} from "./update-actions.ts";
import {createUpdateDialog} from "./update-dialog.ts";
import type {InterfaceUpdater, NativeUpdater} from "./updaters.ts";

const root = (version: string): ActiveInterfaceRoot => ({version, dir: `/${version}`, files: new Set()});

/** Two windows, and fake updaters whose state the test controls. */
async function setUp({isAccountWindowChild = false} = {}) {
  const app = openFakeWindows();
  onTestFinished(app[Symbol.dispose]);
  const first = await app.open("a");
  const second = await app.open("b");
  const nativeState: NativeUpdateState = {
    status: "idle",
    version: "1.2.0",
    channel: "beta",
    message: "Native message",
  };
  const interfaceState: InterfaceUpdateState = {
    status: "staged",
    version: null,
    appVersion: "1.2.0",
    message: "Interface message",
  };
  // Tests replace these entries rather than the constants above, and the getters below look them
  // up each time.
  const states = {native: nativeState, interface: interfaceState};
  const active: {root: ActiveInterfaceRoot | null} = {root: null};
  const common = {start: async () => {}, stop: vi.fn()};
  const native = {
    ...common,
    check: async () => states.native,
    getState: () => states.native,
    install: vi.fn(() => true),
  } satisfies NativeUpdater;
  // Has its own `stop` spy in place of the shared one, so tests can tell whether the interface
  // updater in particular was stopped.
  const updater = {
    ...common,
    stop: vi.fn(),
    check: async () => states.interface,
    getState: () => states.interface,
    activeRoot: () => active.root,
    armHealthWindow: () => () => {},
    markFailed: async () => {},
    apply: vi.fn(async () => {
      // Moves the active root as a real apply would. The actions see it only when they pin the
      // root again.
      active.root = root("1.3.0");
      return true;
    }),
    useBuiltIn: vi.fn(async () => {
      active.root = null;
      return true;
    }),
  } satisfies InterfaceUpdater;
  const updaters = {native, interface: updater};
  const work = {stopDesktopWork: vi.fn(async () => {}), stopAccountWork: vi.fn(async () => {})};
  const accountWindows = {closeChildren: vi.fn(async () => {})};
  // The abort is forwarded to the fake windows, so a failed install really takes them out of the
  // quitting state.
  const quit = {
    commit: vi.fn(),
    abort: vi.fn((options?: {reload?: boolean}) => void app.windows.abortCommittedQuit(options)),
  };
  const actions = createUpdateActions({
    updaters,
    windows: app.windows,
    accountWindows,
    isAccountWindowChild,
    work,
    quit,
  });
  return {
    ...app,
    first,
    second,
    states,
    active,
    native,
    updater,
    updaters,
    work,
    accountWindows,
    quit,
    actions,
  };
}

test("an install commits the quit and leaves the windows to the installer", async () => {
  const {actions, states, windows, first, native, updater, work, quit} = await setUp();
  // The status is still "idle", so this returns false before any window is prepared.
  expect(await actions.installNativeUpdate()).toBe(false);
  states.native = {...states.native, status: "ready"};
  // Asserts the order from inside the call: the windows must already be quitting when the
  // installer starts. A failed expectation throws and rejects the action.
  native.install.mockImplementation(() => {
    expect(windows.isQuitting()).toBe(true);
    return true;
  });
  expect(await actions.installNativeUpdate()).toBe(true);
  expect(work.stopAccountWork).toHaveBeenCalledWith({install: true});
  expect(quit.commit).toHaveBeenCalled();
  expect(updater.stop).toHaveBeenCalled();
  // A single entry means that the window was not reloaded after its opening load.
  expect([windows.isQuitting(), first.urls]).toEqual([true, ["a"]]);
});

test("an install that fails to start restores every window to its project", async () => {
  const {actions, states, windows, first, second, native, updater, work, quit} = await setUp();
  states.native = {...states.native, status: "ready"};
  // Two different failures follow: first the installer returns false, then stopping the account
  // work rejects before the installer is reached.
  native.install.mockReturnValueOnce(false);
  expect(await actions.installNativeUpdate()).toBe(false);
  work.stopAccountWork.mockRejectedValueOnce(new Error("still stopping"));
  await expect(actions.installNativeUpdate()).rejects.toThrow("still stopping");
  await settled();
  // Three loads each: the opening one and one reload per failed attempt.
  expect([windows.isQuitting(), first.urls, second.urls]).toEqual([false, ["a", "a", "a"], ["b", "b", "b"]]);
  expect(quit.abort).toHaveBeenCalledTimes(2);
  expect(updater.stop).not.toHaveBeenCalled();

  // The unsaved edits make the reload preparation reject, so the install steps never start.
  second.webContents.edits = "kept";
  await expect(actions.installNativeUpdate()).rejects.toThrow("Finish or discard your unsaved edits");
  // Only the first attempt got as far as the installer.
  expect(native.install).toHaveBeenCalledTimes(1);
});

test("only the primary process installs updates", async () => {
  const {actions, states, native} = await setUp({isAccountWindowChild: true});
  states.native = {...states.native, status: "ready"};
  await expect(actions.installNativeUpdate()).rejects.toThrow("Install the desktop update from your main");
  expect(native.install).not.toHaveBeenCalled();
});

test("all windows switch interface together", async () => {
  const {actions, first, second, states, updater, work} = await setUp();
  // Nothing is pinned yet, so there is no update to leave and no window reloads.
  expect(await actions.useBuiltInRenderer()).toBe(false);
  expect(await actions.applyRendererUpdate()).toBe(true);
  expect(actions.pinnedRoot()?.version).toBe("1.3.0");
  expect(await actions.useBuiltInRenderer()).toBe(true);
  expect(actions.pinnedRoot()).toBeNull();
  await settled();
  // The opening load, one reload for the update and one for the return to the built-in interface.
  expect([first.urls, second.urls]).toEqual([
    ["a", "a", "a"],
    ["b", "b", "b"],
  ]);

  work.stopDesktopWork.mockRejectedValueOnce(new Error("Desktop operation cleanup could not be confirmed."));
  // The work is stopped before the change, so this rejection keeps `apply` from being called.
  await expect(actions.applyRendererUpdate()).rejects.toThrow("cleanup could not be confirmed");
  states.native = {...states.native, status: "ready"};
  // A downloaded native update takes precedence, so the interface switch is refused. With the
  // rejected attempt above, `apply` still has just its first call.
  expect(await actions.applyRendererUpdate()).toBe(false);
  expect(updater.apply).toHaveBeenCalledTimes(1);
});

test("windows never keep using files that a failed update removed", async () => {
  const {actions, active, updater} = await setUp();
  await actions.applyRendererUpdate();
  // Clears the root and then throws, as when the change took effect but could not be saved. The
  // root must be pinned again despite the error.
  updater.useBuiltIn.mockImplementation(async () => {
    active.root = null;
    throw new Error("the disk is full");
  });
  await expect(actions.useBuiltInRenderer()).rejects.toThrow("the disk is full");
  expect(actions.pinnedRoot()).toBeNull();
});

test("a quarantined interface is unloaded immediately, without prompting", async () => {
  const {actions, active, first, second, work} = await setUp();
  await actions.applyRendererUpdate();
  // Stands for the updater having dropped 1.3.0 and fallen back to an older version.
  active.root = root("1.2.5");
  second.webContents.edits = "kept";
  // Neither this failure nor the unsaved edits above may hold up the reload: both windows still
  // reach three loads.
  work.stopDesktopWork.mockRejectedValueOnce(new Error("still stopping"));
  await actions.revertRendererAfterQuarantine({reason: "timeout"});
  await settled();
  expect(actions.pinnedRoot()?.version).toBe("1.2.5");
  expect([first.urls.length, second.urls.length]).toEqual([3, 3]);
});

test("a crashed window that hangs on the removed version again is terminated", async () => {
  const {actions, first} = await setUp();
  const page = first.webContents;
  // Spied on without a replacement, so the fake page's own behaviour still runs.
  const terminate = vi.spyOn(page, "forcefullyCrashRenderer");
  // The entry script never returns, so the document starts but does not finish loading.
  first.loadURL = async () => void page.emit("did-navigate");
  first.crash();
  await actions.revertRendererAfterQuarantine({reason: "render-process-gone:crashed"});
  expect(terminate, "no renderer has started yet").not.toHaveBeenCalled();
  await settled();
  // By now the reload has started a document that hangs, so this time there is a renderer to
  // terminate.
  await actions.revertRendererAfterQuarantine({reason: "render-process-gone:crashed"});
  expect(terminate).toHaveBeenCalledOnce();
});

test("the status dialog shows the versions and the available actions", async () => {
  const {actions, states, updaters, second} = await setUp();
  const shown: MessageBoxOptions[] = [];
  // One index per dialog shown: OK, "Reload now", OK, then "Restart and install".
  const clicks = [0, 1, 0, 1];
  const dialog = createUpdateDialog({
    updaters,
    actions,
    showMessageBox: async message => {
      shown.push(message);
      return clicks.shift() ?? 0;
    },
  });
  // The second call returns at once because the first dialog is open, so one box appears and one
  // click is used up.
  await Promise.all([dialog.showUpdateStatus(), dialog.showUpdateStatus()]);
  expect(shown).toEqual([
    {
      type: "info",
      title: "Lumora updates",
      message: "Interface message",
      detail: [
        "Installed version: 1.2.0",
        "Interface: 1.2.0 (built-in)",
        "Reloading the interface temporarily disconnects the desktop. Hosted runs continue. Your account, invitations and saved projects stay in place.",
        "Update channel: Beta",
      ].join("\n"),
      buttons: ["OK", "Reload now"],
      defaultId: 0,
      cancelId: 0,
      noLink: true,
    },
  ]);
  // The dialog can reopen while a window is still prompting about the reload.
  second.webContents.edits = "asking";
  // Presses "Reload now", which stays pending on the second window's prompt. The dialog itself has
  // closed, so the next call can show a third box.
  const reload = dialog.showUpdateStatus();
  await settled();
  await dialog.showUpdateStatus();
  expect(shown).toHaveLength(3);
  second.webContents.reply("guarded");
  await reload;
  expect(actions.pinnedRoot()?.version).toBe("1.3.0");

  states.native = {...states.native, status: "ready"};
  states.interface = {...states.interface, status: "error"};
  await dialog.showUpdateStatus();
  // A ready native update takes over the headline and removes the reload offer, while the
  // interface error still makes the box a warning.
  expect(shown[3]).toMatchObject({
    type: "warning",
    message: "Native message",
    buttons: ["OK", "Restart and install", "Use built-in interface"],
  });
  // The interface message moves into the details because the headline now belongs to the native
  // update.
  expect(shown[3]?.detail?.split("\n")).toEqual([
    "Installed version: 1.2.0",
    "Interface: 1.3.0 (update)",
    "Interface message",
    "Restarting installs the update and temporarily disconnects the desktop. Hosted runs continue. Your account, invitations and saved projects stay in place.",
    "Reloading the interface temporarily disconnects the desktop. Hosted runs continue. Your account, invitations and saved projects stay in place.",
    "Update channel: Beta",
  ]);
});
