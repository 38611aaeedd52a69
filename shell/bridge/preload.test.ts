import {EventEmitter} from "node:events";
import {afterEach, beforeEach, expect, test, vi} from "vitest";
import {GATED_OPERATIONS, type OrbelleBridge} from "#shared/bridge/contract.ts";

const shell = new EventEmitter();
const invoke = vi.fn();
const ipcRenderer = Object.assign(shell, {invoke});
const push = (channel: string, payload: unknown) => shell.emit(channel, {}, payload);
const startArguments = process.argv;

beforeEach(() => {
  invoke.mockReset().mockResolvedValue(null);
  shell.removeAllListeners();
});
afterEach(() => {
  process.argv = startArguments;
});

/** Returns the bridge that the preload script exposes for these command-line switches. */
async function openPage(...switches: string[]): Promise<OrbelleBridge> {
  const exposed = Promise.withResolvers<OrbelleBridge>();
  const contextBridge = {
    exposeInMainWorld: (name: string, bridge: OrbelleBridge) => name === "orbelle" && exposed.resolve(bridge),
  };
  vi.resetModules();
  vi.doMock("electron", () => ({contextBridge, ipcRenderer}));
  process.argv = ["lumora", ...switches];
  await import("./preload.ts");
  return await exposed.promise;
}

test("command-line switches determine the values and the gated methods", async () => {
  const plain = await openPage("--kivo-server=", "--kivo-tobble=0");
  expect(plain).toMatchObject({
    platform: process.platform,
    serverUrl: "http://127.0.0.1:3001",
    collaborationUrl: "ws://127.0.0.1:1234",
    isAccountWindowChild: false,
  });
  const gated = Object.values(GATED_OPERATIONS).flatMap(table => Object.keys(table));
  for (const member of gated) expect(plain).not.toHaveProperty(member);

  const full = await openPage(
    "--kivo-server=https://one.example/?a=b",
    "--kivo-server=https://two.example",
    "--kivo-account-child=1",
    "--kivo-tobble=1",
    "--kivo-tobble-github=1",
  );
  expect(full).toMatchObject({serverUrl: "https://one.example/?a=b", isAccountWindowChild: true});
  for (const member of gated) expect(full).toHaveProperty(member);
  await full.connectTobbleProject?.("checkout", "project");
  expect(invoke).toHaveBeenLastCalledWith("kivo:tobble:connect", "checkout", "project");
});

test("a subscription passes only the payload, until unsubscribed", async () => {
  const page = await openPage();
  const listener = vi.fn();
  const end = page.onPrepare(listener);
  push("kivo:window:prepare", {id: "1", reason: "quit", phase: "guard", secret: true});
  expect(listener.mock.lastCall).toEqual([{id: "1", reason: "quit", phase: "guard"}]);
  end();
  push("kivo:window:prepare", {id: "2", reason: "quit", phase: "guard"});
  expect(listener).toHaveBeenCalledOnce();

  page.onDemoPlayerCommand(listener);
  for (const command of ["add", "remove", "clear", undefined]) push("kivo:demo-players", command);
  expect(listener.mock.calls.slice(1)).toEqual([["add"], ["clear"]]);

  Reflect.apply(page.onTobbleState, page, [undefined])();
  expect(shell.listenerCount("kivo:tobble:state")).toBe(0);
});

test("an invitation that arrived before the renderer subscribed is delivered once", async () => {
  const page = await openPage();
  const listener = vi.fn();
  page.onInvite(listener);
  invoke.mockRejectedValue(new Error("The window closed."));
  page.onInvite(listener);
  invoke.mockResolvedValue("project_waiting");
  page.onInvite(listener);
  await expect.poll(() => listener.mock.calls).toEqual([["project_waiting"]]);
  expect(invoke).toHaveBeenLastCalledWith("kivo:pending-invite");
});
