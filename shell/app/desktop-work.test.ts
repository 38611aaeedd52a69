import {expect, test, vi} from "vitest";
import type {StoppableWork} from "../windows/stoppable-work.ts";
import {FakePage} from "../windows/testing/fake-windows.ts";
import {createDesktopWork} from "./desktop-work.ts";
import {createLocalFileScopes} from "./features/local-file-scopes.ts";
import {createCallLog} from "./testing/call-log.ts";

function setUp() {
  const {record, recorder, failing, taken} = createCallLog();
  const stoppable = (name: string): StoppableWork => ({
    invalidate: recorder(`${name} invalidate`),
    invalidateSender: recorder(`${name} invalidateSender`),
    shutdown: recorder(`${name} shutdown`),
  });
  const closeChildren = vi.fn(async () => {});
  const updater = {check: vi.fn(), getState: vi.fn(), start: vi.fn(), stop: vi.fn(), install: vi.fn()};
  const scopes = createLocalFileScopes(({threadId}) => record(`files release ${threadId}`));
  const work = createDesktopWork({
    features: {
      projectUpload: {shutdown: () => record("copies shutdown")},
      archive: {invalidate: page => record(page ? "archive invalidate one" : "archive invalidate")},
      tobble: {sync: {stop: () => record("refresh stop")}, connect: stoppable("connect")},
      github: {desktop: stoppable("github"), handlers: stoppable("github handlers")},
      memory: {invalidate: recorder("memory invalidate"), close: recorder("memory close")},
      dictation: {
        cancelAll: recorder("dictation cancelAll"),
        cancelSender: recorder("dictation cancelSender"),
      },
      localFiles: {invalidate: () => record("files invalidate"), releaseLocalFiles: scopes.releaseLocalFiles},
    },
    accountWindows: {closeChildren, dispose: vi.fn()},
    updaters: {native: updater, interface: null},
  });
  return {work, scopes, closeChildren, updater, failing, taken};
}

test("an account change stops everything and reports a failure to stop", async () => {
  const {work, taken, failing} = setUp();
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

test("a quit stops the updaters only after everything else has stopped", async () => {
  const {work, taken, failing, closeChildren, updater} = setUp();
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

test("shutdown persists uploads first, and one failure does not skip the other steps", () => {
  const {work, taken, failing} = setUp();
  failing.add("copies shutdown").add("github shutdown");
  work.shutdown();
  expect(taken()).toEqual([
    "copies shutdown",
    "connect shutdown",
    "github handlers shutdown",
    "github shutdown",
    "refresh stop",
  ]);
});

test("a session keeps file access until the last window that showed it closes", () => {
  const {work, scopes, taken, failing} = setUp();
  const [first, second] = [new FakePage(), new FakePage()];
  const session = (threadId: string) => ({roomId: "room", threadId});
  scopes.rememberLocalFiles(first, session("shared"));
  scopes.rememberLocalFiles(first, session("own"));
  scopes.rememberLocalFiles(first, session("own"));
  scopes.rememberLocalFiles(second, session("shared"));
  for (const scope of [null, "room", {roomId: "room"}, {roomId: 1, threadId: "x"}])
    scopes.rememberLocalFiles(first, scope);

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
