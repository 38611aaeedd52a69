/*
 * Launches the fixture program and checks it from outside, through control calls, its printed
 * output and Playwright pages. Each test starts its own app, and only the storage test reuses a
 * home directory between launches. Output and page state can lag behind the call that causes them,
 * so tests wait with `printed` or `expect.poll` where that matters.
 */
import {mkdtemp, readdir, rm} from "node:fs/promises";
import {tmpdir} from "node:os";
import {join} from "node:path";
import type {Page} from "playwright-core";
import {expect, onTestFinished, test} from "vitest";
import {launchDesktop} from "../../e2e/support/desktop.ts";
import {waitFor} from "./remote.ts";

const program = join(import.meta.dirname, "fixture");

/** Waits until the app's output contains these lines in order. */
const printed = (desktop: {output(): string}, ...lines: string[]) =>
  waitFor(`line "${lines.at(-1)}"`, () => {
    // Each line is searched for after the end of the one before. With the output "a\nb\n", "a"
    // matches at 0, the search goes on from 1, and "b" matches at 2. A missing line gives
    // undefined, so the next poll starts over from the top.
    let from = 0;
    for (const line of lines) {
      const at = desktop.output().indexOf(`${line}\n`, from);
      if (at < 0) return undefined;
      from = at + line.length;
    }
    return true;
  });

/**
 * `value` is source text for the page, not a value: a string needs quotes of its own, as in
 * `"'back'"`.
 */
const invoke = (page: Page, channel: string, value: string) =>
  page.evaluate(`fixture.request("${channel}", ${value})`);

test("serves pages from the custom scheme and enforces the app's CSP and permissions", async () => {
  const page = await (await launchDesktop({program})).window();
  expect(await page.title()).toBe("Fixture");
  // The exposed API is frozen, so the assignment has no effect and the first value remains.
  expect(await page.evaluate("fixture.greeting = 'changed'; fixture.greeting")).toBe("--greeting=hello");
  await expect
    .poll(() => page.evaluate("window.worker === 'worker' && window.module === 'module'"))
    .toBe(true);
  expect(await page.evaluate("document.documentElement.dataset.inline")).toBeUndefined();
  expect(await page.evaluate("[innerWidth, innerHeight, isSecureContext]")).toEqual([900, 600, true]);
  expect(await page.evaluate("fetch('missing').then(({status}) => status)")).toBe(404);
  // Catching gives the error's name; a write that succeeded would give undefined and fail the
  // comparison.
  expect(await page.evaluate("navigator.clipboard.writeText('x').catch(({name}) => name)")).toBe(
    "NotAllowedError",
  );
});

test("IPC clones values both ways, propagates errors and identifies the sending frame", async () => {
  const desktop = await launchDesktop({program});
  const page = await desktop.window();
  // The last item has a `$copied` key of its own, which must come back as ordinary data.
  const copied = `({bytes: new Uint8Array([0, 255]), absent: undefined, list: [new Date(5), {$copied: "x"}]})`;
  const same = `({bytes, absent, list: [date, marked]}) =>
    [bytes instanceof Uint8Array, ...bytes, absent, date.getTime(), marked.$copied]`;
  expect(await page.evaluate(`fixture.request("echo", ${copied}).then(${same})`)).toEqual([
    true,
    0,
    255,
    undefined,
    5,
    "x",
  ]);
  expect(await page.evaluate("received[1]")).toBe("kivoapp://app/index.html");

  const errorOf = (request: string) => page.evaluate(`${request}.catch(({message}) => message)`);
  expect(await errorOf(`fixture.request("unknown")`)).toBe(
    "Error invoking remote method 'unknown': Error: No handler registered for 'unknown'",
  );
  // No prefix about a remote method here: copying the function fails inside the page, before a
  // request is registered or sent.
  expect(await errorOf(`fixture.request("echo", () => {})`)).toBe("An object could not be cloned.");
  await expect(desktop.invokeFrom(1, "kivoapp://app/embedded.html", "echo", 1)).rejects.toThrow(
    "Only the main frame may invoke this channel.",
  );
});

test("lets the app block navigation and popups, and focuses one window at a time", async () => {
  const desktop = await launchDesktop({program});
  const page = await desktop.window();
  // The page gets null, yet the address still reaches the shell and appears among the opened ones
  // below.
  expect(await page.evaluate("window.open('https://example.com/script')")).toBeNull();
  await page.click("#outside");
  await page.click("#away");
  await printed(desktop, "window 1 will-navigate https://example.com/away");
  expect(await desktop.openedAddresses()).toEqual([
    "https://example.com/script",
    "https://example.com/outside",
  ]);
  // The page is still where it was, so the announced navigation did not go through.
  expect(await page.evaluate("location.href")).toBe("https://app.kivoapp/index.html");

  await desktop.pressMenu("New Window");
  // Counts visible windows from 0, so this is the one printed as "window 2", whereas
  // `focusWindow(1)` below means "window 1".
  const second = await desktop.window(1);
  await printed(desktop, "window 1 blur", "window 2 focus");
  // The pages learn of the change later than the main process.
  const focus = () => Promise.all([page, second].map(each => each.evaluate("document.hasFocus()")));
  await expect.poll(focus).toEqual([false, true]);
  await desktop.focusWindow(1);
  await printed(desktop, "window 2 blur", "window 1 focus");
  await expect.poll(focus).toEqual([true, false]);

  await desktop.pressMenu("Ask");
  expect(await desktop.messageBoxes()).toMatchObject([{message: "Sure?"}]);
  await desktop.respondToMessageBox("Yes");
  expect(await desktop.errorBoxes()).toEqual([{title: "Answer", content: "1 in window 1"}]);
});

test("quit closes every window, respects beforeunload and shuts down Chromium", async () => {
  const desktop = await launchDesktop({program});
  const page = await desktop.window();
  // Chromium honours `beforeunload` only after the user has interacted with the page, hence the
  // click.
  await page.click("body");
  await page.evaluate("onbeforeunload = event => event.preventDefault()");
  await desktop.quit();
  await printed(desktop, "before-quit", "window 1 close", "window 1 will-prevent-unload");

  await page.evaluate("onbeforeunload = null");
  const browser = page.context().browser();
  // Subscribed before quitting, or the event could pass unheard.
  const browserEnded = new Promise(resolve => browser?.on("disconnected", resolve));
  await desktop.quit();
  expect(await desktop.waitForExit()).toBe(0);
  // The first line belongs to the quit that was prevented. Starting there makes the search find
  // the second "before-quit" and "window 1 close", not the first ones.
  await printed(
    desktop,
    "window 1 will-prevent-unload",
    "before-quit",
    "window 1 close",
    "window 1 closed",
    "will-quit",
  );
  expect(desktop.output()).not.toContain("window-all-closed");
  await browserEnded;
});

test("a quit closes a hung page that handles beforeunload", async () => {
  const desktop = await launchDesktop({program});
  const page = await desktop.window();
  // The timer lets `evaluate` return before the endless loop blocks the page. From then on the
  // page cannot answer `beforeunload`.
  await page.evaluate("onbeforeunload = () => {}; setTimeout(() => { for (;;); })");
  await desktop.quit();
  expect(await desktop.waitForExit()).toBe(0);
  expect(desktop.output()).not.toContain("gone");
});

test("a quit from a microtask of a prevented before-quit closes the windows but not the app", async () => {
  const desktop = await launchDesktop({program});
  await desktop.window();
  await desktop.pressMenu("Quit In Microtask");
  await printed(desktop, "window 1 closed", "window-all-closed");
  // An absence proves something only after the wait above has seen the windows close.
  expect(desktop.output()).not.toContain("will-quit");
});

test("loadURL recovers a crashed renderer", async () => {
  const desktop = await launchDesktop({program});
  await desktop.window();
  await desktop.endPageProcess(1, "oom");
  await printed(desktop, "window 1 gone oom");
  // Found by its address, so that the window counts only once it shows the new document.
  const page = await desktop.window(({address}) => address.endsWith("?again"));
  // A round trip shows that the preload and the connection work in the new page too.
  expect(await invoke(page, "echo", "'back'")).toBe("back");
});

test("a quit ends Chromium in order and keeps the pages' storage, and a crash ends it too", async () => {
  // The three launches share this directory and the store phrase, so what one run keeps, a later
  // one can read.
  const home = await mkdtemp(join(tmpdir(), "lumora-home-"));
  onTestFinished(() => rm(home, {recursive: true, force: true, maxRetries: 10}));
  const launch = () => launchDesktop({program, home, storePhrase: "phrase"});
  // Only an orderly exit removes the lock of the profile.
  const lock = () =>
    readdir(home, {recursive: true}).then(files => files.filter(file => /SingletonLock$/.test(file)));
  const first = await launch();
  const page = await first.window();
  await page.evaluate("localStorage.kept = 'before the quit'");
  await first.quit();
  await first.waitForExit();
  await expect.poll(lock).toEqual([]);

  const second = await launch();
  const crashing = await second.window();
  // Spread into a plain array, so that the bytes survive `JSON.stringify` when the third launch
  // reads them back.
  const sealed = await crashing.evaluate("fixture.request('store', 'secret').then(bytes => [...bytes])");
  await second.launchAgain("orbelle://open");
  await printed(second, "second-instance orbelle://open");
  const ended = new Promise(resolve => crashing.context().browser()?.on("disconnected", resolve));
  await second.kill();
  await ended;
  // The browser has ended but its lock is still there, which tells this end from the orderly one
  // above.
  expect(await lock()).toHaveLength(1);

  // Starts in spite of the lock left behind, and finds the first run's storage and the second
  // run's sealed value.
  const again = await (await launch()).window();
  expect(await again.evaluate("localStorage.kept")).toBe("before the quit");
  expect(await invoke(again, "read", `new Uint8Array(${JSON.stringify(sealed)})`)).toBe("secret");
});

test("tests control window bounds, hangs, power, dialogs, network, displays and the clipboard", async () => {
  const desktop = await launchDesktop({program});
  const page = await desktop.window();
  // Only `x` and `width` are given, and the app hears of both a move and a resize.
  await desktop.moveWindow(1, {x: 10, width: 700});
  await printed(desktop, "window 1 move", "window 1 resize");
  await expect.poll(() => page.evaluate("innerWidth === 700")).toBe(true);
  await desktop.reportHang(1, true);
  await printed(desktop, "window 1 unresponsive");
  await desktop.sleepAndResume();
  await printed(desktop, "resume");
  // The answer is in place before the menu item asks for it.
  await desktop.respondToOpenDialog(["/projects/notes"]);
  await desktop.pressMenu("Choose");
  await printed(desktop, `chosen ["/projects/notes"]`);

  await desktop.setOnline(false);
  await expect.poll(() => page.evaluate("!navigator.onLine")).toBe(true);
  await desktop.setWorkAreas([{x: 0, y: 0, width: 1280, height: 720}]);
  await desktop.setClipboard({"public.file-url": "file:///notes.txt"});
  await desktop.pressMenu("Describe");
  // One line gathers the three settings made above: the network, the width of the only display and
  // the clipboard's file address.
  await printed(desktop, `world {"online":false,"displays":[1280],"files":"file:///notes.txt"}`);
  await expect(desktop.pressMenu("Missing")).rejects.toThrow("The application menu has no item Missing.");
});

test("process.execPath relaunches the app, or runs a script with ELECTRON_RUN_AS_NODE", async () => {
  const desktop = await launchDesktop({program});
  await desktop.pressMenu("Run Script");
  await printed(desktop, `script says "42"`);
  await desktop.pressMenu("Another Account");
  // The relaunched app comes with its own handle, whose windows are found just like those of the
  // first.
  const another = await desktop.accountWindow();
  expect(await (await another.window()).title()).toBe("Fixture");
  await printed(desktop, `another says "ready"`);
});
