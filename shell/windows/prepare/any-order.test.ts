import {expect, test} from "vitest";
import {FakePage, type FakeWindow, openFakeWindows, settled} from "../testing/fake-windows.ts";

/** Numbers from 0 to 1 that are the same for the same seed. */
function createRandom(seed: number): () => number {
  let state = seed;
  return () => {
    state = (Math.imul(state, 1_664_525) + 1_013_904_223) >>> 0;
    return state / 2 ** 32;
  };
}

type App = ReturnType<typeof openFakeWindows>;

/** What users, pages, updates and sign-ins do to the windows. `pick` decides where more than one thing can happen. */
function createDeeds({windows, clock}: App, pick: <T>(...choices: T[]) => T) {
  const commit = async () => {
    await settled();
    if (pick(true, false)) throw new Error("The change failed.");
    return true;
  };
  const deeds: Record<string, (window: FakeWindow) => unknown> = {
    open: () => windows.open(pick("a", "b", "c")),
    claim: ({webContents}) => windows.claim(webContents, pick("a", "b", "c", null)),
    close: window => window.close(),
    crash: window => window.crash(pick("crashed", "killed")),
    reload: window => window.loadURL("again"),
    hang: ({webContents}) => pick(windows.unresponsive, windows.responsive)(webContents),
    "decide on edits": ({webContents}) => {
      webContents.edits = pick("none", "none", "kept", "asking");
    },
    "be busy": ({webContents}) => {
      webContents.busy = pick(true, false, false);
    },
    answer: ({webContents}) => webContents.reply(pick("guarded", "cancelled", "released", "ready")),
    "prepare an account change": ({webContents}) => windows.prepareAccountChange(webContents),
    "call it off": ({webContents}) => windows.cancelAccountChange(webContents),
    "change the account": ({webContents}) => windows.changeAccount(webContents, commit),
    "change the interface": () => windows.prepareReload(commit),
    install: () =>
      windows.prepareReload(
        async () => {
          // The desktop's work stops first, which can take a moment.
          if (pick(true, false)) await settled();
          windows.commitQuit();
          return await commit().catch(() => {
            windows.abortCommittedQuit({reload: false});
            return false;
          });
        },
        {reload: "on-failure"},
      ),
    quit: () => windows.quit(),
    "take the quit back": () => windows.abortCommittedQuit(),
    wait: () => clock.advance(pick(10, 600, 6_000, 11_000, 36_000, 61_000)),
  };
  return deeds;
}

/** Lets every page answer, every time-out pass and every quit be taken back. */
async function comeToRest({windows, opened, clock}: App, unanswered: ReadonlySet<string>): Promise<void> {
  const isMoving = () => unanswered.size > 0 || windows.isQuitting() || windows.accountHeld();
  for (let round = 0; round < 3 || (isMoving() && round < 50); round += 1) {
    for (const {destroyed, webContents} of opened) {
      if (destroyed) continue;
      webContents.edits = "none";
      webContents.busy = false;
      windows.responsive(webContents);
      for (const phase of ["guarded", "ready"] as const) webContents.reply(phase);
    }
    await clock.advance(70_000);
    windows.abortCommittedQuit();
    await settled();
  }
}

test("whatever happens in whatever order, the windows come to rest, shown and ready for the next change", async () => {
  for (let seed = 1; seed <= 200; seed += 1) {
    using app = openFakeWindows();
    const {windows} = app;
    await app.open("a");
    await app.open("b");
    const random = createRandom(seed);
    const pick = <T>(...choices: T[]): T => {
      const [choice] = choices.slice(Math.floor(random() * choices.length));
      if (choice === undefined) throw new Error("There is nothing to pick from.");
      return choice;
    };
    const deeds = Object.entries(createDeeds(app, pick));
    const done: string[] = [];
    const unanswered = new Set<string>();
    for (let step = 0; step < 25; step += 1) {
      const [name, deed] = pick(...deeds);
      const open = app.opened.filter(({destroyed}) => !destroyed);
      if (open.length === 0) break;
      const window = pick(...open);
      done.push(`${name} (${window.id})`);
      const label = `${step}: ${name}`;
      unanswered.add(label);
      const answer = Promise.resolve(deed(window)).catch(() => {});
      answer.then(() => unanswered.delete(label));
      if (name === "wait") await answer;
      else if (pick(true, false)) await settled();
    }
    await comeToRest(app, unanswered);

    const story = done.join(", ");
    expect([...unanswered], story).toEqual([]);
    expect([windows.busy(), windows.accountHeld(), windows.isQuitting()], story).toEqual([
      undefined,
      false,
      false,
    ]);
    for (const record of windows.all())
      expect({...record, visible: record.window.isVisible()}, story).toMatchObject({
        visible: true,
        state: "live",
        op: undefined,
        pending: undefined,
        guarded: undefined,
        prepared: undefined,
        finishing: undefined,
        closing: undefined,
        closeReady: false,
        allowUnload: false,
        hiddenByPrepare: false,
      });
    for (const {webContents, destroyed} of app.opened)
      if (!destroyed) expect(webContents.others, story).toEqual(windows.windowsState(webContents));
    const projects = windows.windowsState(new FakePage()).claims.map(({projectId}) => projectId);
    expect(new Set(projects).size, story).toBe(projects.length);
    expect(await windows.quit(), story).toBe(true);
  }
});
