/*
 * Runs a primary process and its account windows inside one test process, joined by fake IPC
 * channels. `setUp` builds a controller for the primary; when that controller starts a child,
 * `startProcess` builds another controller at the far end of a new channel. Requests therefore
 * cross the channel in both directions, while `startable` decides how children start and quit. The
 * last two tests need no processes and check the environment and profile functions directly.
 */
import {EventEmitter} from "node:events";
import {mkdirSync, readFileSync, rmSync, writeFileSync} from "node:fs";
import {join} from "node:path";
import {expect, test, vi} from "vitest";
import {type AccountWindowState, OTHER_WINDOW_EDITS} from "#shared/bridge/windows.ts";
import {testFolder} from "../files/testing/temporary-folder.ts";
import {PROFILE_LOCKED_EXIT_CODE} from "./account-window-children.ts";
import {accountWindowEnvironment, resolveAccountWindowProfile} from "./account-window-profile.ts";
import {type AccountWindows, type AccountWindowsOptions, createAccountWindows} from "./account-windows.ts";
import {TEST_ERRORS} from "./process-channel.ts";

const requestId = (letter: string) => letter.repeat(43);
/**
 * Only the request id differs between links, since that is what routing depends on.
 */
const link = (letter: string) => `orbelle://auth?request=${requestId(letter)}&code=${requestId("c")}`;
const session = {token: "test-identity-token", user: {id: "test-user"}};

/** One end of a fake IPC channel; messages reach the other end after a JSON round trip. */
class Peer extends EventEmitter {
  connected = true;
  other: Peer | undefined;

  send(message: object, _handle: undefined, _options: undefined, callback: (error: Error | null) => void) {
    // Copied at the time of the call, so later changes to the object do not reach the receiver. As
    // in JSON, undefined properties are lost.
    const copy = JSON.parse(JSON.stringify(message));
    // Delivered in a microtask, so the receiver does not run inside the sender's call.
    queueMicrotask(() => this.other?.emit("message", copy));
    callback(null);
    return true;
  }

  end(exitCode = 0) {
    for (const peer of [this, this.other]) {
      // Skips an end that is missing or already disconnected, so "disconnect" is emitted once per
      // peer.
      if (!peer?.connected) continue;
      peer.connected = false;
      peer.emit("disconnect");
    }
    // Emitted on this end only. The controller that started the child listens here, so `end` must
    // be called on the parent's peer.
    this.emit("exit", exitCode);
  }
}

interface Process {
  readonly id: string;
  readonly windows: AccountWindows;
  readonly states: AccountWindowState[];
  readonly delivered: string[];
  readonly applied: object[];
  readonly focused: () => number;
  /**
   * Request id of the sign-in this process is waiting for. Tests assign it directly, and the
   * controller reads it through `getPendingMagicLink`.
   */
  pending: string | null;
  readonly end: () => void;
}

/** Simulates the primary process and its children, each with its own controller. */
function setUp(options: Partial<AccountWindowsOptions> = {}) {
  const baseDirectory = testFolder();
  // Held in an object so that a test can change the token after the controllers exist. Null makes
  // test accounts unavailable.
  const owner = {token: "regular-token" as string | null};
  const children: Process[] = [];
  // Read when a child starts or is asked to quit, so a change also affects children that are
  // already running. `locked` holds the ids whose process exits at once with the lock code.
  const startable = {opens: true, quits: true, keepsEdits: false, locked: new Set<string>()};

  // The defaults are for the primary, which has no parent: its peer is connected to nothing and
  // ending it does nothing.
  function open(environment: NodeJS.ProcessEnv, toParent = new Peer(), end = () => {}): Process {
    const profile = resolveAccountWindowProfile({app: {getPath: () => baseDirectory}, environment});
    const states: AccountWindowState[] = [];
    const delivered: string[] = [];
    const applied: object[] = [];
    const focusWindow = vi.fn();
    const process: Process = {
      id: profile.windowId,
      states,
      delivered,
      applied,
      focused: () => focusWindow.mock.calls.length,
      pending: null,
      end,
      windows: createAccountWindows({
        app: {isPackaged: true, getAppPath: () => "/app"},
        quit: () => {
          // Checked before `quits`, so a child with unsaved edits answers false and stays open
          // even if it could quit.
          if (startable.keepsEdits) return Promise.resolve(false);
          if (startable.quits) end();
          // Gives no answer, as from a process that exits first. The parent then has to rely on
          // the exit event, or on its timeout if `quits` is false.
          return new Promise(() => {});
        },
        profile,
        environment,
        parent: toParent,
        startProcess: (_args, childEnvironment) => {
          const here = new Peer();
          const there = new Peer();
          here.other = there;
          there.other = here;
          const child = open(childEnvironment, there, () => here.end());
          children.push(child);
          // Delayed by a microtask because the parent attaches its exit listener only after
          // `startProcess` has returned.
          if (startable.locked.has(child.id)) queueMicrotask(() => here.end(PROFILE_LOCKED_EXIT_CODE));
          else if (startable.opens) queueMicrotask(() => child.windows.markReady());
          return here;
        },
        focusWindow,
        canIssueTestSession: () => owner.token !== null,
        issueTestSession: async () => session,
        applyTestSession: async issued => {
          applied.push(issued);
        },
        getPendingMagicLink: () => (process.pending ? {requestId: process.pending} : null),
        deliverMagicLink: url => delivered.push(url),
        onState: state => states.push(state),
        ...options,
      }),
    };
    return process;
  }

  // A further call acts like a restart on the same folder: a new controller that shares only the
  // files on disk.
  const openPrimary = () => open({KIVO_USER_DATA_DIR: baseDirectory});
  const primary = openPrimary();
  const child = (id: string) => {
    // Finds the first process started with this id. Ended ones stay in the list, so a window that
    // was reopened under the same number is not the one returned.
    const found = children.find(process => process.id === id);
    if (!found) throw new Error(`${id} was never started.`);
    return found;
  };
  return {primary, openPrimary, child, owner, startable, baseDirectory};
}

test("new windows take the lowest free number, including those requested by a child", async () => {
  const {primary, child} = setUp();
  // Neither window is ready when the second request arrives. It still gets number 2, because a
  // child is registered as soon as it is spawned.
  expect(await Promise.all([primary.windows.newWindow(), primary.windows.newWindow()])).toEqual([
    {windowId: "window-1"},
    {windowId: "window-2"},
  ]);
  expect(await child("window-1").windows.newWindow()).toEqual({windowId: "window-3"});
  child("window-2").end();
  // The exit removed window-2 from the running children, which makes 2 the lowest free number
  // again.
  expect(await primary.windows.newWindow()).toEqual({windowId: "window-2"});
});

test("skips a number for as long as another process has its folder locked", async () => {
  const {primary, startable} = setUp();
  startable.locked.add("window-1").add("window-3");
  // The first request tries 1 and the second takes 2. When 1 turns out to be locked, the first
  // passes over 2, finds 3 locked as well and ends at 4.
  expect(await Promise.all([primary.windows.newWindow(), primary.windows.newWindow()])).toEqual([
    {windowId: "window-4"},
    {windowId: "window-2"},
  ]);
  startable.locked.clear();
  // Locked numbers are not remembered; each request searches again from 1.
  expect(await primary.windows.newWindow()).toEqual({windowId: "window-1"});
});

test("children are notified whether test accounts are available", async () => {
  const {primary, child, owner} = setUp();
  owner.token = null;
  await primary.windows.newWindow();
  const {windows, end} = child("window-1");
  // The child knows this as soon as `newWindow` resolves, because the owner state is sent before
  // the window counts as open.
  expect(windows.getState()).toEqual({
    windowId: "window-1",
    isPrimaryWindow: false,
    developmentMode: false,
    canUseTestAccounts: false,
  });
  owner.token = "regular-token";
  primary.windows.refreshOwnerState();
  // Polled because the new state reaches the child asynchronously.
  await expect.poll(() => windows.getState().canUseTestAccounts).toBe(true);
  end();
  // Without its channel the child cannot obtain a test session, so it withdraws the option.
  expect(child("window-1").states.at(-1)?.canUseTestAccounts).toBe(false);
});

test("a test identity opens in its own window and reuses it", async () => {
  const {primary, child} = setUp();
  await expect(primary.windows.signInTestIdentity(1)).rejects.toThrow(
    "Enable development mode in this window first.",
  );
  await primary.windows.setDevelopmentMode(true);
  // Development mode is on by now, so this rejection is about the slot alone.
  await expect(primary.windows.signInTestIdentity(3)).rejects.toThrow("Choose test account 1 or 2.");
  expect(await primary.windows.signInTestIdentity(1)).toEqual({openedWindow: true});
  expect(await primary.windows.signInTestIdentity(1)).toEqual({openedWindow: true});
  // Both sessions reached the same process, which shows that the second call started no new one.
  expect(child("test-1").applied).toEqual([session, session]);
  // The mode was switched on only in the primary, yet the window opened for the test identity has
  // it too.
  expect(child("test-1").windows.getState().developmentMode).toBe(true);
  expect(child("test-1").focused()).toBeGreaterThan(0);
  expect(primary.applied).toEqual([]);
});

test("only known errors cross the process boundary", async () => {
  // The rejection reads `text` when it is created, so the test can swap the message after `setUp`.
  const failure = {text: TEST_ERRORS.disabled as string};
  const {primary, child} = setUp({
    issueTestSession: () => Promise.reject(new Error(failure.text)),
  });
  await primary.windows.newWindow();
  const {windows} = child("window-1");
  await windows.setDevelopmentMode(true);
  await expect(windows.signInTestIdentity(2)).rejects.toThrow(TEST_ERRORS.disabled);
  // Stands for an internal error whose details must stay in the primary. The child sees a general
  // message instead.
  failure.text = "connect ECONNREFUSED 10.0.0.1 with token regular-token";
  await expect(windows.signInTestIdentity(2)).rejects.toThrow(
    "The account window action could not be completed. Open the original signed-in window and try again.",
  );
});

test("a sign-in link is routed only to the process that requested it", async () => {
  const {primary, child} = setUp();
  await primary.windows.newWindow();
  await primary.windows.newWindow();
  const [first, second] = [child("window-1"), child("window-2")];
  first.pending = requestId("a");
  second.pending = requestId("b");
  primary.pending = requestId("p");
  // The link enters at the primary and goes down to the child that is waiting for "b".
  expect(await primary.windows.routeMagicLink(link("b"))).toBe(true);
  // Here a child receives the link and hands it to the primary, which is waiting for "p".
  expect(await first.windows.routeMagicLink(link("p"))).toBe(true);
  expect(await first.windows.routeMagicLink(link("x"))).toBe(false);
  expect(await primary.windows.routeMagicLink("orbelle://open")).toBe(false);
  // The first window passed a link on but received none, since its own request "a" was not in any
  // of them.
  expect([primary.delivered, first.delivered, second.delivered]).toEqual([[link("p")], [], [link("b")]]);
});

test("quit closes the children, or reports one that keeps running and allows new windows again", async () => {
  const {primary, startable} = setUp({closeTimeoutMs: 20});
  await primary.windows.newWindow();
  startable.quits = false;
  await expect(primary.windows.closeChildren()).rejects.toThrow("An account window is still stopping.");
  // Window-1 did not quit and keeps its number. The timeout also lifted the block on new windows,
  // or this call would be rejected.
  expect(await primary.windows.newWindow()).toEqual({windowId: "window-2"});

  startable.quits = true;
  startable.keepsEdits = true;
  // The children answer false, so this fails with the message about edits instead of waiting for
  // the timeout.
  await expect(primary.windows.closeChildren()).rejects.toThrow(OTHER_WINDOW_EDITS);
  startable.keepsEdits = false;
  // The failed attempt was discarded, so this call asks both children to quit again.
  await primary.windows.closeChildren();
  expect(primary.windows.hasChildren()).toBe(false);
  // After a successful close the block stays until `acceptWindows` is called, so no window can
  // appear during a quit.
  await expect(primary.windows.newWindow()).rejects.toThrow("Lumora is closing its account windows.");
  primary.windows.acceptWindows();
  expect(await primary.windows.newWindow()).toEqual({windowId: "window-1"});
});

test("a window that never becomes ready is closed", async () => {
  const {primary, startable} = setUp({requestTimeoutMs: 20});
  // The child starts but does not report that it is ready, so opening fails after 20 ms. It is
  // then asked to quit, which still works and removes it.
  startable.opens = false;
  await expect(primary.windows.newWindow()).rejects.toThrow(
    "The new account window did not finish opening. Try again.",
  );
  expect(primary.windows.hasChildren()).toBe(false);
});

test("development mode is persisted per profile and is off if the file is corrupt", async () => {
  const {primary, openPrimary, baseDirectory} = setUp();
  await expect(primary.windows.setDevelopmentMode("yes")).rejects.toThrow("Choose whether development mode");
  await primary.windows.setDevelopmentMode(true);
  // A second controller on the same folder sees the mode, so it was read from disk.
  expect(openPrimary().windows.getState().developmentMode).toBe(true);

  const file = join(baseDirectory, "account-window.json");
  expect(JSON.parse(readFileSync(file, "utf8"))).toEqual({version: 1, developmentMode: true});
  writeFileSync(file, "{");
  expect(openPrimary().windows.getState().developmentMode).toBe(false);

  rmSync(file);
  // A folder in place of the file makes the write fail.
  mkdirSync(file);
  const failure = await primary.windows.setDevelopmentMode(false).catch(error => error.message);
  expect(failure).toBe("Developer mode could not be updated.");
  // The mode in memory must still match the last one that was saved, so a failed write leaves it
  // on.
  expect(primary.windows.getState().developmentMode).toBe(true);
});

test("a child inherits neither secrets nor runtime options", () => {
  // `NODE_EXTRA_CA_CERTS` stays because only certain `NODE_` names are withheld, not the whole
  // prefix.
  const kept = {PATH: "/bin", LANG: "C", KIVO_API_URL: "https://a.example", NODE_EXTRA_CA_CERTS: "/ca.pem"};
  const withheld = {
    Some_ApiKey: "1",
    GITHUB_TOKEN: "1",
    client_secret: "1",
    REDIS_URL: "1",
    DATABASE_URL: "1",
    DEBUG: "1",
    NODE_OPTIONS: "--inspect",
    NODE_CHANNEL_FD: "3",
    ELECTRON_RUN_AS_NODE: "1",
    PLAYWRIGHT_BROWSERS_PATH: "/x",
    KIVO_MULTIPLE_INSTANCES: "1",
    TOBBLE_ACCOUNT_OTHER: "1",
    KIVO_USER_DATA_DIR: "/mine",
  };
  const environment = {...kept, ...withheld};
  // The parent's "/mine" is replaced by the child's own folder, so the two do not share user data.
  expect(accountWindowEnvironment(environment, {baseDirectory: "/base"}, "window-7")).toEqual({
    ...kept,
    TOBBLE_ACCOUNT_WINDOW_ID: "window-7",
    TOBBLE_ACCOUNT_BASE_DIR: "/base",
    KIVO_USER_DATA_DIR: "/base/account-windows/window-7",
  });
  // Each id lies just outside what is allowed: zero, five digits, a third test slot and a path
  // that leaves the folder.
  for (const id of ["window-0", "window-10000", "test-3", "../main"])
    expect(() => accountWindowEnvironment({}, {baseDirectory: "/base"}, id)).toThrow(
      "Invalid account window.",
    );
});

test("the profile is resolved from the environment", () => {
  const app = {getPath: () => "/app-data"};
  const resolve = (environment: NodeJS.ProcessEnv) => resolveAccountWindowProfile({app, environment});
  expect(resolve({})).toEqual({
    windowId: "main",
    isChild: false,
    baseDirectory: "/app-data/Orbelle",
    userDataDirectory: "/app-data/Orbelle",
  });
  expect(resolve({TOBBLE_ACCOUNT_WINDOW_ID: "test-2", TOBBLE_ACCOUNT_BASE_DIR: "/base"})).toEqual({
    windowId: "test-2",
    isChild: true,
    baseDirectory: "/base",
    userDataDirectory: "/base/account-windows/test-2",
  });
  // "main" is the id of the primary, which is selected by leaving the variable unset, so it is not
  // a valid child id.
  expect(() => resolve({TOBBLE_ACCOUNT_WINDOW_ID: "main"})).toThrow("Invalid account window.");
  expect(() => resolve({TOBBLE_ACCOUNT_WINDOW_ID: "test-1"})).toThrow("Missing account window location.");
});
