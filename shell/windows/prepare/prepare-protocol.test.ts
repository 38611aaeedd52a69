/*
 * Checks how renderers are consulted before their windows close, reload or quit, using fake
 * windows and a fake clock. Each test sets how a page behaves through `edits`, `busy` and `hung`,
 * starts an operation, and reads the requests that reached the page from `phases()`, such as
 * "close guard". A guard asks for consent; a finish follows once consent is given, and a
 * cancellation withdraws the request. Results that travel through promises need `settled()` before
 * they are read, and timeouts are driven by `app.clock.advance`, often to 1 ms before the limit
 * and then across it.
 */
import {expect, test, vi} from "vitest";
import {OTHER_WINDOW_EDITS} from "#shared/bridge/windows.ts";
import {openFakeWindows, settled} from "../testing/fake-windows.ts";

test("a window is hidden once its renderer agrees and closes once it has finished", async () => {
  using app = openFakeWindows();
  const window = await app.open("a");
  window.webContents.busy = true;
  window.close();
  // The second close arrives while the first is in progress and must not send another guard.
  window.close();
  await settled();
  expect(window.webContents.phases()).toEqual(["close guard", "close finish"]);
  // The busy renderer has agreed but not yet replied "ready", so the window is hidden and still
  // exists.
  expect([window.visible, window.destroyed]).toEqual([false, false]);

  window.webContents.reply("ready");
  await settled();
  expect(window.destroyed).toBe(true);
});

test("a renderer with unsaved edits keeps its window open, with no timeout on the prompt", async () => {
  using app = openFakeWindows();
  const window = await app.open("a");
  const other = await app.open("b");
  window.webContents.edits = "asking";
  window.close();
  // An hour passes and the operation is still running, since the answer is left to the user.
  await app.clock.advance(3_600_000);
  expect(app.windows.busy()).toBe("close");
  window.webContents.reply("attention");
  expect(app.windows.lead()?.window).toBe(window);
  // Moves the lead to the other window, so that the check after the cancellation shows the
  // refusing window coming forward again.
  other.focus();

  window.webContents.reply("cancelled");
  await settled();
  expect([window.visible, window.destroyed, app.windows.busy()]).toEqual([true, false, undefined]);
  expect(app.windows.lead()?.window).toBe(window);

  // A refused close must leave no state behind that would block the next one.
  window.webContents.edits = "none";
  window.close();
  await settled();
  expect(window.destroyed).toBe(true);
});

test("a renderer that never becomes ready is closed after 35 seconds", async () => {
  using app = openFakeWindows();
  const window = await app.open("a");
  window.webContents.busy = true;
  window.close();
  await settled();
  await app.clock.advance(34_999);
  expect(window.destroyed).toBe(false);
  await app.clock.advance(1);
  expect(window.destroyed).toBe(true);
});

test("the prompt is skipped only for a renderer that stays unresponsive", async () => {
  using app = openFakeWindows();
  const window = await app.open("a");
  await app.open("b");
  const page = window.webContents;
  page.edits = "asking";
  page.busy = true;
  window.close();
  app.windows.unresponsive(page);
  expect(app.windows.lead()?.window).toBe(window);
  // The page recovers 1 second before the 10-second limit, and the following minute must not close
  // the window.
  await app.clock.advance(9_000);
  app.windows.responsive(page);
  await app.clock.advance(60_000);
  expect(page.phases()).toEqual(["close guard"]);

  app.windows.unresponsive(page);
  app.windows.unresponsive(page);
  // The wait starts afresh: if the earlier 9 seconds counted, the window would close after 1 more
  // second.
  await app.clock.advance(9_999);
  expect(window.destroyed).toBe(false);
  await app.clock.advance(1);
  // No finish is sent to the hung page; its window closes without one.
  expect([window.destroyed, page.phases()]).toEqual([true, ["close guard"]]);
});

test("a hang in the background is detected without Electron's event, and forgotten once the page recovers", async () => {
  using app = openFakeWindows();
  const page = (await app.open("a")).webContents;
  const other = (await app.open("b")).webContents;
  page.edits = "asking";
  other.edits = "kept";
  page.hung = true;
  const quit = app.windows.quit();
  await settled();
  // Windows are asked in turn, so the second page hears nothing until the first has been passed
  // over after 15 seconds.
  await app.clock.advance(14_999);
  expect(other.phases()).toEqual([]);
  await app.clock.advance(1);
  expect(await quit).toBe(false);
  // It still has the request, and would become inert once it recovers.
  expect(page.phases()).toEqual(["quit guard", "quit cancelled"]);

  // Still hung, so nothing waits for it again.
  expect(await app.windows.quit()).toBe(false);
  // The clock has not advanced since the first quit, so the page was skipped at once and received
  // no new request.
  expect(page.phases()).toEqual(["quit guard", "quit cancelled"]);
  page.hung = false;
  await settled();
  page.edits = "kept";
  other.edits = "none";
  expect(await app.windows.quit()).toBe(false);
  // After recovery the page is asked again, and this time its own refusal stops the quit.
  expect(page.phases()).toEqual(["quit guard", "quit cancelled", "quit guard"]);
});

test("a hung renderer that recovers while another one prompts is asked again", async () => {
  using app = openFakeWindows();
  const page = (await app.open("a")).webContents;
  const other = (await app.open("b")).webContents;
  page.edits = "asking";
  other.edits = "asking";
  page.hung = true;
  const quit = app.windows.quit();
  await settled();
  // The hung page is passed over, and the quit now waits for the prompt of the other one.
  await app.clock.advance(15_000);
  page.hung = false;
  page.edits = "kept";
  await settled();
  // The other window agrees, yet the quit fails: being passed over is not consent, so the
  // recovered page gets a second guard and refuses.
  other.reply("guarded");
  expect(await quit).toBe(false);
  expect(page.phases()).toEqual(["quit guard", "quit guard", "quit cancelled"]);
});

test("a hung renderer is terminated when its window reloads with the others", async () => {
  using app = openFakeWindows();
  const window = await app.open("a");
  const page = window.webContents;
  const terminate = vi.spyOn(page, "forcefullyCrashRenderer");
  page.edits = "asking";
  page.hung = true;
  const reload = app.windows.prepareReload(() => true);
  // After 15 seconds the hang is detected. The action then runs despite the open prompt, and the
  // renderer is terminated exactly once.
  await app.clock.advance(15_000);
  expect([await reload, terminate.mock.calls.length]).toEqual([true, 1]);
});

test("ignores replies that match no pending request", async () => {
  using app = openFakeWindows();
  const {windows} = app;
  const window = await app.open("a");
  const page = window.webContents;
  page.edits = "asking";
  window.close();
  await settled();
  const {id} = page.requests[0] ?? {};
  const stranger = (await app.open("b")).webContents;
  // The id is genuine but comes from the wrong page, so it must not count as consent.
  windows.prepareReply(stranger, id, "guarded");
  // The first three replies carry an unknown, an overlong and a missing id. The others carry the
  // right id with a phase that does not answer a guard.
  for (const [reply, phase] of [
    ["another", "guarded"],
    ["x".repeat(65), "guarded"],
    [undefined, "guarded"],
    [id, "ready"],
    [id, "released"],
    [id, "done"],
  ])
    windows.prepareReply(page, reply, phase);
  await settled();
  // Had one of the replies been accepted as consent, a "close finish" would follow the guard.
  expect(page.phases()).toEqual(["close guard"]);
  expect(windows.windowsState(stranger).claims).toHaveLength(1);
});

test("a reload guards every renderer, runs its action when all have finished, and reloads them", async () => {
  using app = openFakeWindows();
  const first = await app.open("a");
  const second = await app.open("b");
  second.webContents.busy = true;
  // Filled from inside the action, so it shows which phases each page had been through when the
  // action started.
  const seen: string[][] = [];
  const reload = app.windows.prepareReload(() => {
    seen.push(first.webContents.phases(), second.webContents.phases());
    return true;
  });
  await settled();
  expect(seen).toEqual([]);
  // Preparing for a reload keeps the window's claim.
  second.webContents.reply("released");
  expect(app.windows.windowsState(first.webContents).claims).toHaveLength(1);
  second.webContents.reply("ready");

  expect(await reload).toBe(true);
  await settled();
  expect(seen).toEqual([
    ["reload guard", "reload finish"],
    ["reload guard", "reload finish"],
  ]);
  expect([first.urls, second.urls]).toEqual([
    ["a", "a"],
    ["b", "b"],
  ]);

  second.webContents.busy = false;
  // In "on-failure" mode a truthy result means no reload, so the first window still has its two
  // loads. The rejected action below adds the third.
  expect(await app.windows.prepareReload(() => true, {reload: "on-failure"})).toBe(true);
  await settled();
  expect(first.urls).toHaveLength(2);
  const failing = app.windows.prepareReload(() => Promise.reject(new Error("stop")), {reload: "on-failure"});
  await expect(failing).rejects.toThrow("stop");
  await settled();
  expect(first.urls).toHaveLength(3);
});

test("the user reloads one window, after the same checks as closing it", async () => {
  using app = openFakeWindows();
  const other = await app.open("b");
  const window = await app.open("a");
  const page = window.webContents;
  const reload = async () => {
    const record = app.windows.bySender(page);
    if (record) app.windows.requestReload(record);
    await settled();
  };

  page.edits = "asking";
  await reload();
  // The second request comes while the first is still prompting and is dropped, which is why a
  // single guard is expected.
  await reload();
  page.reply("cancelled");
  await settled();
  expect([page.phases(), window.urls, app.windows.busy()]).toEqual([["reload guard"], ["a"], undefined]);

  page.edits = "none";
  page.busy = true;
  await reload();
  // `slice(1)` leaves out the guard of the refused reload above.
  expect([page.phases().slice(1), window.urls]).toEqual([["reload guard", "reload finish"], ["a"]]);
  page.reply("ready");
  await settled();
  // A single-window reload happens in place, unlike the joint reload, which loads the address
  // again.
  expect([window.urls, window.visible]).toEqual([["a", "a in place"], true]);
  expect([other.webContents.phases(), other.urls]).toEqual([[], ["b"]]);

  // A hung renderer never starts the next document, so it is terminated.
  page.edits = "asking";
  page.forcefullyCrashRenderer = () => window.crash();
  await reload();
  app.windows.unresponsive(page);
  await app.clock.advance(10_000);
  // The last load is a plain "a" instead of one in place, and no finish was sent, because a hung
  // renderer could not answer it.
  expect([window.urls.at(-1), page.phases().at(-1)]).toEqual(["a", "reload guard"]);
});

test("one renderer with unsaved edits cancels a reload: earlier ones are released, later ones never prompted", async () => {
  using app = openFakeWindows();
  const windows = [await app.open("a"), await app.open("b"), await app.open("c")];
  const [first, second, third] = windows.map(window => window.webContents);
  if (second) second.edits = "kept";
  await expect(app.windows.prepareReload(() => true)).rejects.toThrow(OTHER_WINDOW_EDITS);
  expect(first?.phases()).toEqual(["reload guard", "reload cancelled"]);
  // The cancellation carries the id of the guard that it withdraws.
  expect(first?.requests[0]?.id).toBe(first?.requests[1]?.id);
  expect(third?.phases()).toEqual([]);
  // The refusing window is brought to the front, where the user can deal with its edits.
  expect(app.windows.lead()?.contents).toBe(second);
  expect(windows.flatMap(({urls}) => urls)).toEqual(["a", "b", "c"]);
});

test("a window that opens or reloads while another is prompting is guarded too", async () => {
  using app = openFakeWindows();
  const first = await app.open("a");
  const second = await app.open("b");
  second.webContents.edits = "asking";
  const reload = app.windows.prepareReload(() => true);
  await settled();
  expect(first.webContents.phases()).toEqual(["reload guard"]);

  // The first window had already agreed, but that consent belonged to the old document. The new
  // one has edits and must be asked itself.
  await first.loadURL("a");
  first.webContents.edits = "kept";
  const late = await app.open("c");
  second.webContents.reply("guarded");
  await expect(reload).rejects.toThrow(OTHER_WINDOW_EDITS);
  await settled();
  expect(late.urls).toEqual(["c"]);

  first.webContents.edits = "none";
  second.webContents.edits = "none";
  // Now the late window is the only one that refuses, so the rejection proves that it is guarded
  // as well.
  late.webContents.edits = "kept";
  await expect(app.windows.prepareReload(() => true)).rejects.toThrow(OTHER_WINDOW_EDITS);
});

test("a renderer that is replaced during its prompt, or is still loading, blocks nothing", async () => {
  using app = openFakeWindows();
  const window = await app.open("a");
  const page = window.webContents;
  page.edits = "asking";
  window.close();
  await settled();
  expect(page.phases()).toEqual(["close guard"]);
  // The navigation replaces the document that was prompting. The open request lapses, and the
  // close goes ahead without asking the new document.
  page.emit("did-navigate");
  await settled();
  expect([page.phases(), window.destroyed]).toEqual([["close guard"], true]);
});

test("skips a renderer that cannot respond, and serialises operations", async () => {
  using app = openFakeWindows();
  const crashed = await app.open("a");
  const open = await app.open("b");
  crashed.crash("killed");
  open.webContents.edits = "asking";
  const order: string[] = [];
  const first = app.windows.prepareReload(() => order.push("first"));
  const second = app.windows.prepareReload(() => order.push("second"));
  await settled();
  expect(order).toEqual([]);
  // Lets the second reload pass its guard unprompted; the first one still needs the explicit reply
  // below.
  open.webContents.edits = "none";
  open.webContents.reply("guarded");
  await Promise.all([first, second]);
  expect(order).toEqual(["first", "second"]);
  // The crashed renderer could never answer a finish, so waiting for it would stall both reloads.
  expect(crashed.webContents.phases()).not.toContain("reload finish");
});

test("a renderer that blocks a reload is still guarded before its window closes", async () => {
  using app = openFakeWindows();
  const window = await app.open("a");
  window.webContents.edits = "kept";
  // Without permission to unload, the page's edits block the reload and the window keeps its
  // document. The close that follows must still ask, and is refused.
  app.windows.reloadAll({allowUnload: false});
  await settled();
  expect(window.urls).toEqual(["a"]);
  window.close();
  await settled();
  expect([window.webContents.phases(), window.destroyed]).toEqual([["close guard"], false]);
});
