import {expect, test} from "vitest";
import {openFakeWindows, settled} from "./testing/fake-windows.ts";
import {createWindowOptions} from "./window-options.ts";
import {createWindowWiring, type WindowWiringOptions} from "./window-wiring.ts";

function openWired({developmentUrl = null}: {developmentUrl?: string | null} = {}) {
  const log: string[] = [];
  const updaters: {interface: WindowWiringOptions["updaters"]["interface"]} = {
    interface: {
      armHealthWindow({isLoading}) {
        log.push(isLoading ? "loading" : "loaded");
        return () => log.push("disarmed");
      },
      async markFailed(version, reason) {
        log.push(`${version} ${reason}`);
        throw new Error("disk full");
      },
    },
  };
  const app = openFakeWindows({wire: (window, record) => wiring.wireWindow(window, record)});
  const wiring = createWindowWiring({
    windows: app.windows,
    updaters,
    pinnedRoot: () => ({version: "2.0.0"}),
    shell: {openExternal: async () => {}},
    dialog: {showErrorBox: () => {}},
    catchUpTobble: () => {},
    developmentUrl,
    schedule: app.clock.schedule,
  });
  return {...app, wiring, log, updaters};
}

test("reports each interface failure once, ignoring aborted loads and deliberate exits", async () => {
  using app = openWired();
  const window = await app.open("a");
  const page = window.webContents;
  app.log.length = 0;

  page.emit("did-fail-load", {}, -3, "", "", true);
  page.emit("did-fail-load", {}, -105, "", "", false);
  page.emit("did-fail-load", {}, -105, "", "", true);
  window.crash("killed");
  window.crash("oom");
  expect(app.log.splice(0)).toEqual(["2.0.0 did-fail-load:-105", "2.0.0 render-process-gone:oom"]);
  await settled();
  app.log.length = 0;

  app.updaters.interface = null;
  page.emit("did-fail-load", {}, -105, "", "", true);
  expect(app.log).toEqual([]);
});

test("counts a hang only if the main frame does not respond, and once until it recovers", async () => {
  using app = openWired();
  const window = await app.open("a");
  const page = window.webContents;
  const record = app.windows.bySender(page);
  app.log.length = 0;
  /** Electron emits the event on both, for a hang of any frame. */
  const emit = async (event: "unresponsive" | "responsive", isHung: boolean) => {
    page.hung = isHung;
    for (const source of [window, page]) source.emit(event);
    await settled();
    await app.clock.advance(5_000);
    return [app.log.splice(0), record?.unresponsive];
  };
  const counted = [["2.0.0 unresponsive"], true];

  expect(await emit("unresponsive", false), "a looping preview").toEqual([[], false]);
  expect(await emit("unresponsive", true)).toEqual(counted);
  expect(await emit("responsive", true), "only the preview recovered").toEqual([[], true]);
  expect(await emit("responsive", false)).toEqual([[], false]);
  expect(await emit("unresponsive", true)).toEqual(counted);

  // The next document must not be blamed for the hang of this one.
  await emit("responsive", false);
  page.hung = true;
  page.emit("unresponsive");
  await window.loadURL("a");
  await app.clock.advance(5_000);
  expect([app.log, record?.unresponsive]).toEqual([["loading", "loaded"], false]);
});

test("a renderer that we terminated to reload it is not reported as a crash", async () => {
  using app = openWired();
  const window = await app.open("a");
  window.webContents.forcefullyCrashRenderer = () => window.crash("crashed");
  app.log.length = 0;
  app.windows.reloadAll({terminate: true});
  await settled();
  expect([window.urls.length, app.log]).toEqual([2, ["loading", "loaded"]]);
  window.crash("crashed");
  expect(app.log).toContain("2.0.0 render-process-gone:crashed");
});

test("the health check runs in the lead window, from the start of its load", async () => {
  using app = openWired();
  await expect(app.wiring.evaluateInPage("1")).rejects.toThrow("No window");
  const lead = await app.open("a");
  expect(app.log).toEqual(["loading", "loaded"]);
  const {window: other} = app.windows.create({background: true});
  await settled();
  expect(app.log.splice(0)).toEqual(["loading", "loaded"]);
  await app.wiring.evaluateInPage("1");

  lead.close();
  await settled();
  expect(app.log.splice(0), "the other window takes over").toEqual(["disarmed", "loaded"]);
  await app.wiring.evaluateInPage("1");
  other.close();
  await settled();
  expect(app.log).toEqual(["disarmed"]);
  await expect(app.wiring.evaluateInPage("1")).rejects.toThrow("No window");
});

test("the health check stays in its window if another is focused during the load", async () => {
  using app = openWired();
  const first = await app.open("a");
  const other = await app.open("b");
  first.emit("focus");
  app.log.length = 0;
  first.webContents.emit("did-navigate");
  other.emit("focus");
  first.webContents.emit("did-finish-load");
  expect(app.log).toEqual(["loading", "loaded"]);
});

test("blocks navigation and webviews", async () => {
  using app = openWired();
  const {webContents} = await app.open("a");
  const prevented: string[] = [];
  for (const event of ["will-navigate", "will-attach-webview"])
    webContents.emit(event, {preventDefault: () => prevented.push(event)});
  expect(prevented).toEqual(["will-navigate", "will-attach-webview"]);
});

test("the development server must be on loopback", async () => {
  using far = openWired({developmentUrl: "http://dev.example:5173"});
  await expect(far.wiring.createWindow()).rejects.toThrow("Development UI must be local");
  expect(far.opened).toEqual([]);
  using near = openWired({developmentUrl: "http://[::1]:5173"});
  await near.wiring.createWindow();
  expect(near.opened).toHaveLength(1);
});

test("windows get the URLs and switches that the preload script reads", () => {
  const source = {
    serverUrl: "https://service.example",
    collaborationUrl: "wss://service.example/collaboration",
    developmentUrl: null,
    preload: "/app/preload.cjs",
    isAccountWindowChild: false,
    hasGithub: () => true,
  };
  const addresses = [`--kivo-server=${source.serverUrl}`, `--kivo-collaboration=${source.collaborationUrl}`];
  const primary = createWindowOptions(source);
  const child = createWindowOptions({...source, isAccountWindowChild: true, hasGithub: () => false});
  expect(primary.windowOptions().webPreferences?.additionalArguments).toEqual([
    ...addresses,
    "--kivo-tobble=1",
    "--kivo-tobble-github=1",
  ]);
  expect(child.windowOptions().webPreferences?.additionalArguments).toEqual([
    ...addresses,
    "--kivo-account-child=1",
  ]);

  const {windowUrl} = primary;
  expect([windowUrl("a"), windowUrl(undefined, {lobby: true}), windowUrl(undefined)]).toEqual([
    "kivoapp://app/index.html?project=a",
    "kivoapp://app/index.html?lobby=1",
    "kivoapp://app/index.html",
  ]);
  const development = createWindowOptions({...source, developmentUrl: "http://localhost:5173/?mode=test"});
  expect(development.windowUrl("a")).toBe("http://localhost:5173/?mode=test&project=a");
});
