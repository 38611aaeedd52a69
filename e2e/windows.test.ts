import {once} from "node:events";
import {expect, onTestFinished, test} from "vitest";
import {WebSocketServer} from "ws";
import {OTHER_WINDOW_EDITS} from "#shared/bridge/windows.ts";
import {type Desktop, type DesktopOptions, launchDesktop} from "./support/desktop.ts";
import {programWithPage} from "./support/page-program.ts";

/**
 * A minimal renderer that claims its project and replies to prepare requests. `keepsEdits` makes it refuse.
 */
const PAGE = `<!doctype html>
<script>
  var keepsEdits = false;
  var isBusy = false;
  var refusals = 0;
  const project = new URLSearchParams(location.search).get("project");
  document.title = project ?? "Lobby";
  orbelle.onPrepare(async ({id, phase}) => {
    if (phase === "guard") orbelle.prepareReply(id, keepsEdits ? "cancelled" : "guarded");
    if (phase === "guard" && keepsEdits) refusals++;
    if (phase !== "finish") return;
    await orbelle.prepareReply(id, "released");
    while (isBusy) await new Promise(done => setTimeout(done, 10));
    orbelle.prepareReply(id, "ready");
  });
  orbelle.prepareReply("", "subscribed");
  if (project) orbelle.claimWindowProject(project);
</script>`;

async function start(options: DesktopOptions = {}): Promise<Desktop> {
  const env = {
    KIVO_API_URL: "http://127.0.0.1:9",
    KIVO_COLLAB_URL: "ws://127.0.0.1:9/collaboration",
    ...options.env,
  };
  return launchDesktop({...options, program: await programWithPage(PAGE), env});
}

const pageOf = (desktop: Desktop, project: string) => desktop.window(({title}) => title === project);

const openProject = async (desktop: Desktop, from: string, project: string) =>
  (await pageOf(desktop, from)).evaluate(`orbelle.openProjectWindow("${project}")`);

/** The titles of the visible windows, with the focused one in brackets. */
async function titles(desktop: Desktop): Promise<string[]> {
  const shown = (await desktop.windows()).filter(({isVisible}) => isVisible);
  return shown.map(({title, isFocused}) => (isFocused ? `[${title}]` : title));
}

async function idOf(desktop: Desktop, project: string): Promise<number> {
  const found = (await desktop.windows()).find(({title}) => title === project);
  if (!found) throw new Error(`No window shows ${project}.`);
  return found.id;
}

const expectWindows = (desktop: Desktop, ...expected: string[]) =>
  expect.poll(() => titles(desktop)).toEqual(expected);

test("each project has one window, whose renderer can veto closing or reloading it", async () => {
  const desktop = await start();
  await expectWindows(desktop, "[Lobby]");
  expect(await openProject(desktop, "Lobby", "notes")).toBe("opened");
  await expectWindows(desktop, "Lobby", "[notes]");
  const lobby = await pageOf(desktop, "Lobby");
  const notes = await pageOf(desktop, "notes");
  await expect
    .poll(() => lobby.evaluate("orbelle.windows()"))
    .toEqual({
      count: 1,
      claims: [{projectId: "notes", visible: true}],
    });

  await desktop.focusWindow(await idOf(desktop, "Lobby"));
  await expectWindows(desktop, "[Lobby]", "notes");
  expect(await openProject(desktop, "Lobby", "notes")).toBe("shown");
  await expectWindows(desktop, "Lobby", "[notes]");
  await desktop.focusWindow(await idOf(desktop, "Lobby"));
  expect(await lobby.evaluate("orbelle.claimWindowProject('notes')")).toEqual({ok: false});
  await expectWindows(desktop, "Lobby", "[notes]");
  await expect(lobby.evaluate("orbelle.openProjectWindow('../notes')")).rejects.toThrow("Invalid project.");

  // A blocked navigation leaves the page subscribed to prepare requests.
  await notes.evaluate("keepsEdits = true; location.assign('https://elsewhere.example/')");
  await desktop.focusWindow(await idOf(desktop, "Lobby"));
  await desktop.closeWindow(await idOf(desktop, "notes"));
  await expectWindows(desktop, "Lobby", "[notes]");
  await desktop.pressMenu("Reload");
  await expect.poll(() => notes.evaluate("refusals")).toBe(2);
  await notes.evaluate("keepsEdits = false");
  await Promise.all([notes.waitForEvent("load"), desktop.pressMenu("Reload")]);
  expect(await notes.evaluate("refusals")).toBe(0);
  await desktop.closeWindow(await idOf(desktop, "notes"));
  await expectWindows(desktop, "[Lobby]");
  expect(await lobby.evaluate("orbelle.claimWindowProject('notes')")).toEqual({ok: true});
});

test("quitting closes all windows or none, and the next launch restores them", async () => {
  const desktop = await start();
  await openProject(desktop, "Lobby", "notes");
  await openProject(desktop, "notes", "games");
  await expectWindows(desktop, "Lobby", "notes", "[games]");
  await desktop.moveWindow(await idOf(desktop, "games"), {x: 111, y: 77, width: 900, height: 650});

  const notes = await pageOf(desktop, "notes");
  await notes.evaluate("keepsEdits = true");
  await desktop.quit();
  await expectWindows(desktop, "Lobby", "[notes]", "games");
  expect(await openProject(desktop, "notes", "games")).toBe("shown");
  await notes.evaluate("keepsEdits = false");
  await desktop.quit();
  expect(await desktop.waitForExit()).toBe(0);

  const again = await start({home: desktop.home});
  await expectWindows(again, "[games]", "notes", "Lobby");
  expect((await again.windows())[0]?.bounds).toEqual({x: 111, y: 77, width: 900, height: 650});

  // The layout also survives SIGKILL.
  await again.kill();
  const third = await start({home: desktop.home});
  await expectWindows(third, "[games]", "notes", "Lobby");
});

test("a full-screen window stays on screen until it closes", async () => {
  const desktop = await start();
  await openProject(desktop, "Lobby", "notes");
  const notes = await pageOf(desktop, "notes");
  await notes.evaluate("isBusy = true");
  await expectWindows(desktop, "Lobby", "[notes]");
  await desktop.pressMenu("Toggle Full Screen");
  await desktop.closeWindow(await idOf(desktop, "notes"));
  // The window is closing as soon as the project can be claimed.
  await (await pageOf(desktop, "Lobby")).evaluate("orbelle.claimWindowProject('notes')");
  expect(await desktop.windows()).toMatchObject([{title: "Lobby"}, {title: "notes", isBlackSpace: false}]);
});

test("a Dock click opens a window while the last one is still closing", async () => {
  const desktop = await start();
  await (await desktop.window()).evaluate("isBusy = true");
  await desktop.closeWindow(1);
  await expectWindows(desktop);
  await desktop.activate();
  await desktop.window();
});

test("a hung renderer delays a quit by seconds", async () => {
  const desktop = await start();
  await openProject(desktop, "Lobby", "notes");
  const notes = await pageOf(desktop, "notes");
  await notes.evaluate("setTimeout(() => { for (;;); })");
  const started = performance.now();
  await desktop.quit();
  expect(await desktop.waitForExit()).toBe(0);
  // Without waiting 35 s for its work as well.
  expect(performance.now() - started).toBeLessThan(40_000);
});

test("a quit that another account's window refuses brings the windows back at once", async () => {
  const desktop = await start();
  const lobby = await pageOf(desktop, "Lobby");
  await lobby.evaluate("orbelle.createAccountWindow()");
  const account = await desktop.accountWindow();
  const page = await account.window();
  await page.evaluate("keepsEdits = true");
  await desktop.quit();
  await expect.poll(() => page.evaluate("refusals")).toBe(1);
  const refused = performance.now();
  await expectWindows(desktop, "[Lobby]");
  // Without waiting 20 s for the other process to exit.
  expect(performance.now() - refused).toBeLessThan(15_000);
  expect(await desktop.errorBoxes()).toEqual([]);

  await page.evaluate("keepsEdits = false");
  await desktop.quit();
  expect(await desktop.waitForExit()).toBe(0);
});

test("starts again if the user opens it while it is quitting, but not while logging out", async () => {
  const desktop = await start({isPackaged: true});
  const quitSlowly = async (
    app: Pick<Desktop, "window" | "windows" | "quit" | "logOut">,
    how: "quit" | "logOut",
  ) => {
    const page = await app.window();
    await page.evaluate("isBusy = true");
    await app[how]();
    await expect.poll(app.windows).toMatchObject([{isVisible: false}]);
    return page;
  };
  const page = await quitSlowly(desktop, "quit");
  await desktop.launchAgain("orbelle://join/a-late-invitation-code");
  await page.evaluate("isBusy = false");
  expect(await desktop.waitForExit()).toBe(0);

  const again = await desktop.relaunched();
  const nextPage = await again.window();
  expect(await nextPage.evaluate("new Promise(orbelle.onInvite)")).toBe("a-late-invitation-code");
  await quitSlowly(again, "logOut");
  await again.activate();
  await nextPage.evaluate("isBusy = false");
  await expect.poll(() => again.windows().catch(() => "ended")).toBe("ended");
  await expectWindows(await start({isPackaged: true, home: desktop.home}), "[Lobby]");
});

test("an account change closes the other windows unless one has unsaved edits", async () => {
  const desktop = await start();
  await openProject(desktop, "Lobby", "notes");
  await expectWindows(desktop, "Lobby", "[notes]");
  const lobby = await pageOf(desktop, "Lobby");
  const notes = await pageOf(desktop, "notes");
  await notes.evaluate("keepsEdits = true");
  const signIn = "orbelle.setAccountToken('a-new-token')";
  await expect(lobby.evaluate(signIn)).rejects.toThrow(OTHER_WINDOW_EDITS);
  expect(await lobby.evaluate("orbelle.getAccountToken()")).toBe(null);

  await notes.evaluate("keepsEdits = false");
  await lobby.evaluate(signIn);
  await expectWindows(desktop, "[Lobby]");
  expect(await lobby.evaluate("orbelle.getAccountToken()")).toBe("a-new-token");

  await openProject(desktop, "Lobby", "games");
  const games = await pageOf(desktop, "games");
  expect(await lobby.evaluate("orbelle.expireAccountToken('an-older-token')")).toBe(false);
  expect(await games.evaluate("orbelle.expireAccountToken('a-new-token')")).toBe(true);
  await expectWindows(desktop, "[games]");
  expect(await games.evaluate("orbelle.getAccountToken()")).toBe(null);
});

test("a crashed renderer reloads its project, but only once", async () => {
  const desktop = await start();
  await openProject(desktop, "Lobby", "notes");
  await expectWindows(desktop, "Lobby", "[notes]");
  const id = await idOf(desktop, "notes");
  const documentAge = async () => (await pageOf(desktop, "notes")).evaluate("performance.timeOrigin");
  const before = await documentAge();
  await desktop.endPageProcess(id, "crashed");
  await expect.poll(documentAge).toBeGreaterThan(Number(before));
  const lobby = await pageOf(desktop, "Lobby");
  await expect.poll(() => lobby.evaluate("orbelle.openProjectWindow('notes')")).toBe("shown");

  await desktop.endPageProcess(id, "crashed");
  expect(await lobby.evaluate("orbelle.claimWindowProject('notes')")).toEqual({ok: true});
});

test("the renderer can open WebSockets only to its service", async () => {
  const [service, stranger] = await Promise.all(
    Array.from({length: 2}, async () => {
      const sockets = new WebSocketServer({host: "127.0.0.1", port: 0});
      onTestFinished(() => sockets.close());
      await once(sockets, "listening");
      const address = sockets.address();
      return typeof address === "object" ? `127.0.0.1:${address?.port}` : address;
    }),
  );
  const desktop = await start({env: {KIVO_API_URL: `http://${service}`}});
  const page = await desktop.window();
  const connect = (host: string | undefined) =>
    page.evaluate(`new Promise(done => {
      const socket = new WebSocket("ws://${host}/events");
      socket.onopen = () => done("open");
      socket.onerror = () => done("refused");
    })`);
  expect([await connect(service), await connect(stranger)]).toEqual(["open", "refused"]);
});
