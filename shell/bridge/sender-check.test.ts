import {expect, onTestFinished, test, vi} from "vitest";
import {openFakeWindows} from "../windows/testing/fake-windows.ts";
import {registerDeviceHandlers} from "./device-handlers.ts";
import {createTrusted} from "./sender-check.ts";
import {createFakeBridge} from "./testing/fake-bridge.ts";
import {registerWindowHandlers} from "./window-handlers.ts";

async function setUp(devUrl: string | null = null) {
  const app = openFakeWindows();
  onTestFinished(app[Symbol.dispose]);
  const {handlers, invoke} = createFakeBridge();
  const trusted = createTrusted({registry: app.windows, devUrl});
  const clipboard = {writeText: vi.fn(async () => {}), read: async () => []};
  const configuration = {
    platform: "linux",
    serverUrl: "https://a.example",
    collaborationUrl: "wss://a.example",
  };
  registerDeviceHandlers({handlers, trusted, configuration, clipboard});
  registerWindowHandlers({
    handlers,
    trusted,
    windows: app.windows,
    links: {pendingInvite: () => "invitation", clearInvite: vi.fn()},
  });
  const open = async (project: string) => {
    const window = await app.open(project);
    window.webContents.mainFrame.url = "kivoapp://app/index.html?project=a";
    return window.webContents;
  };
  return {open, invoke, configuration, clipboard};
}

test("accepts IPC only from the main frame of a registered window that shows the interface", async () => {
  const {open, invoke, configuration} = await setUp();
  const page = await open("a");
  expect(await invoke(page, "kivo:config")).toEqual(configuration);

  const embedded = {url: "kivoapp://app/index.html"};
  await expect(invoke(page, "kivo:config", [], embedded)).rejects.toThrow("Untrusted window");
  await expect(invoke(page, "kivo:config", [], null)).rejects.toThrow("Untrusted window");
  const stranger = await (await setUp()).open("a");
  await expect(invoke(stranger, "kivo:config")).rejects.toThrow("Untrusted window");
  for (const url of ["https://app/", "kivoapp://other/", "kivoapp:app", ""]) {
    page.mainFrame.url = url;
    await expect(invoke(page, "kivo:config")).rejects.toThrow("Untrusted window");
    expect(await invoke(page, "kivo:pending-invite")).toBeNull();
    await expect(invoke(page, "kivo:copy", ["text"])).rejects.toThrow("Invalid clipboard request");
  }
});

test("with a development server, trusts its origin instead of the custom scheme", async () => {
  const {open, invoke, configuration} = await setUp("http://localhost:5173/?mode=test");
  const page = await open("a");
  await expect(invoke(page, "kivo:config")).rejects.toThrow("Untrusted window");
  page.mainFrame.url = "http://localhost:5173/index.html";
  expect(await invoke(page, "kivo:config")).toEqual(configuration);
});

test("only the lead window receives the pending invitation", async () => {
  const {open, invoke} = await setUp();
  const [first, second] = [await open("a"), await open("b")];
  expect(await invoke(first, "kivo:pending-invite")).toBeNull();
  expect(await invoke(second, "kivo:pending-invite")).toBe("invitation");
});

test("copies text up to the length limit", async () => {
  const {open, invoke, clipboard} = await setUp();
  const page = await open("a");
  await invoke(page, "kivo:copy", ["x".repeat(100_000)]);
  expect(clipboard.writeText).toHaveBeenCalledTimes(1);
  for (const text of ["x".repeat(100_001), 7, undefined])
    await expect(invoke(page, "kivo:copy", [text])).rejects.toThrow("Invalid clipboard request");
});
