import {expect, test, vi} from "vitest";
import {createFakeBridge} from "../bridge/testing/fake-bridge.ts";
import {FakePage} from "../windows/testing/fake-windows.ts";
import {startDesktopAreas} from "./desktop-areas.ts";
import {createDesktopWork} from "./desktop-work.ts";
import {createLocalFileScopes} from "./local-file-scopes.ts";
import {createFakeServices} from "./testing/fake-services.ts";

function setUp({serviceUrl = "https://a.example", isChild = false, isPackaged = false} = {}) {
  const fake = createFakeServices();
  const leaving = {quit: false, account: false};
  const {handlers} = createFakeBridge();
  const areas = startDesktopAreas({
    services: fake.services,
    runtime: {
      app: {isPackaged, getAppPath: () => "/application", getVersion: () => "1.0.0"},
      dialog: {showOpenDialog: vi.fn()},
      net: {isOnline: () => true},
      powerSaveBlocker: {start: vi.fn(), stop: vi.fn()},
      shell: {openExternal: vi.fn(), showItemInFolder: vi.fn()},
    },
    profile: {windowId: "main", isChild, baseDirectory: "/data", userDataDirectory: "/data"},
    serviceUrl,
    handlers,
    trusted: () => true,
    transition: {getOwner: () => "owner", hasPending: () => leaving.account},
    broadcast: () => {},
    getWindow: () => null,
    isQuitRequested: () => leaving.quit,
  });
  const closeChildren = vi.fn(async () => {});
  const updater = {
    check: vi.fn(),
    getState: vi.fn(),
    start: vi.fn(),
    stop: vi.fn(),
    install: vi.fn(),
  };
  const scopes = createLocalFileScopes(scope => areas.localFiles?.release(scope));
  const work = createDesktopWork({
    areas,
    accountWindows: {closeChildren, dispose: vi.fn()},
    updaters: {native: updater, interface: null},
    releaseLocalFiles: scopes.releaseLocalFiles,
  });
  return {...fake, areas, work, scopes, leaving, closeChildren, updater};
}

test("Git and project knowledge are served only by the main process, for an encrypted service", () => {
  const running = (options: Parameters<typeof setUp>[0]) => {
    const {memory, github, connect} = setUp(options).areas;
    return [memory, github, connect].map(area => area !== undefined);
  };
  expect(running({})).toEqual([true, true, true]);
  expect(running({serviceUrl: "http://localhost:3001"})).toEqual([false, false, true]);
  expect(running({isChild: true})).toEqual([false, false, false]);
});

test("an account change stops everything, and says when something did not stop", async () => {
  const {work, taken, failing} = setUp();
  taken();
  const stops = [
    "files invalidate",
    "archive invalidate",
    "dictation cancelAll",
    "connect invalidate",
    "github handlers invalidate",
    "github invalidate",
    "memory invalidate",
  ];
  await work.stopDesktopWork();
  expect(taken()).toEqual(stops);
  failing.add("files invalidate").add("connect invalidate");
  await expect(work.stopDesktopWork()).rejects.toThrow("Desktop operation cleanup could not be confirmed.");
  expect(taken()).toEqual(stops);
});

test("a quit ends the updaters only once everything else has stopped", async () => {
  const {work, taken, failing, closeChildren, updater} = setUp();
  taken();
  closeChildren.mockRejectedValueOnce(new Error("An account window is still stopping."));
  await expect(work.stopAccountWork()).rejects.toThrow("An account window is still stopping.");
  failing.add("memory close");
  await expect(work.stopAccountWork()).rejects.toThrow("memory close failed");
  failing.clear();
  await work.stopAccountWork({install: true});
  expect(updater.stop).not.toHaveBeenCalled();
  taken();
  await work.stopAccountWork();
  expect(updater.stop).toHaveBeenCalledTimes(1);
  expect(taken()).toEqual([
    "dictation cancelAll",
    "connect invalidate",
    "github handlers invalidate",
    "github invalidate",
    "memory close",
  ]);
});

test("at the very end, copies are written down first and one failure stops no other", () => {
  const {work, taken, failing} = setUp();
  taken();
  failing.add("copies shutdown").add("github shutdown");
  work.endForGood();
  expect(taken()).toEqual([
    "copies shutdown",
    "connect shutdown",
    "github handlers shutdown",
    "github shutdown",
    "refresh stop",
  ]);
});

test("a session keeps its files until the last window that showed it is gone", () => {
  const {work, scopes, taken, failing} = setUp();
  const [first, second] = [new FakePage(), new FakePage()];
  const session = (threadId: string) => ({roomId: "room", threadId});
  scopes.rememberLocalFiles(first, session("shared"));
  scopes.rememberLocalFiles(first, session("own"));
  scopes.rememberLocalFiles(first, session("own"));
  scopes.rememberLocalFiles(second, session("shared"));
  for (const scope of [null, "room", {roomId: "room"}, {roomId: 1, threadId: "x"}])
    scopes.rememberLocalFiles(first, scope);

  taken();
  failing.add("files release own").add("dictation cancelSender");
  work.stopWindowWork(first);
  expect(taken()).toEqual([
    "files release own",
    "archive invalidate one",
    "dictation cancelSender",
    "connect invalidateSender",
    "github handlers invalidateSender",
  ]);
  work.stopWindowWork(second);
  expect(taken()[0]).toBe("files release shared");
});

test("catching up serves the connected folders until the program or the account leaves", async () => {
  const {areas, leaving, folders, failing, taken} = setUp();
  folders.push({path: "/a", project: "a"}, {path: "/b", project: "b"}, {path: "/c", project: "c"});
  failing.add("memory register /a").add("github resumeCredentials");
  taken();
  await areas.tobble?.catchUpTobble();
  const steps = ["github resumeCredentials", "refresh catchUp"];
  expect(taken()).toEqual([...steps, ...folders.map(({path}) => `memory register ${path}`)]);

  const run = areas.tobble?.catchUpTobble();
  await vi.waitFor(() => expect(taken()).toContain("memory register /a"));
  leaving.quit = true;
  await run;
  expect(taken()).not.toContain("memory register /c");
  leaving.quit = false;
  leaving.account = true;
  await areas.tobble?.catchUpTobble();
  expect(taken()).toEqual([]);
});

test("Connect puts the Tobble tool in its place first, in the installed program", async () => {
  const installed = setUp({isPackaged: true});
  installed.taken();
  expect((await installed.areas.tobble?.tobbleRunner())?.file).toBe("/application");
  expect((await installed.areas.tobble?.tobbleRunner({install: true}))?.file).toBe("/bin/tobble");
  await installed.areas.tobble?.tobbleRunner({install: true});
  expect(installed.taken()).toEqual(["launcher install"]);
  const development = setUp();
  expect((await development.areas.tobble?.tobbleRunner({install: true}))?.file).toBe("/application");
});
