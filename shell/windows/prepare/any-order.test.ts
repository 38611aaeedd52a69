/*
 * Runs pseudo-random sequences of window actions against the fake app and checks that nothing is
 * left half done. For each seed, `pick` draws from one generator to choose the action, the window
 * and the outcomes inside the actions, so a failure can be replayed from its seed. Most actions
 * are started without waiting for their result, which makes them overlap. `drain` then answers or
 * times out what is still waiting before the assertions look at the final state. The order of the
 * `pick` calls matters: adding a choice or moving an action changes what each seed exercises.
 */
import {expect, test} from "vitest";
import {FakePage, type FakeWindow, openFakeWindows, settled} from "../testing/fake-windows.ts";

/** Seeded pseudo-random numbers from 0 to 1. */
function createRandom(seed: number): () => number {
  let state = seed;
  return () => {
    // `>>> 0` makes the sum an unsigned 32-bit state, so the division stays below 1. Seed 1 first
    // gives 1,015,568,748, about 0.236; with 18 actions to choose from, `pick` takes index 4,
    // which is `reload`.
    state = (Math.imul(state, 1_664_525) + 1_013_904_223) >>> 0;
    return state / 2 ** 32;
  };
}

type App = ReturnType<typeof openFakeWindows>;

/** The actions that users, renderers, updates and sign-ins can take. `pick` chooses between possible outcomes. */
function createActions({windows, clock}: App, pick: <T>(...choices: T[]) => T) {
  // Yields before it settles, so that other actions can overlap with a running change.
  const commit = async () => {
    await settled();
    if (pick(true, false)) throw new Error("The change failed.");
    return true;
  };
  const actions: Record<string, (window: FakeWindow) => unknown> = {
    open: () => windows.open(pick("a", "b", "c")),
    claim: ({webContents}) => windows.claim(webContents, pick("a", "b", "c", null)),
    close: window => window.close(),
    crash: window => window.crash(pick("crashed", "killed")),
    reload: window => window.loadURL("again"),
    "request a reload": ({webContents}) => {
      const record = windows.bySender(webContents);
      if (record) windows.requestReload(record);
    },
    hang: ({webContents}) => pick(windows.unresponsive, windows.responsive)(webContents),
    "decide on edits": ({webContents}) => {
      // Repeating "none" gives it half of the picks, so that a fair share of operations gets past
      // the guard.
      webContents.edits = pick("none", "none", "kept", "asking");
    },
    "be busy": ({webContents}) => {
      webContents.busy = pick(true, false, false);
    },
    reply: ({webContents}) => webContents.reply(pick("guarded", "cancelled", "released", "ready")),
    "prepare an account change": ({webContents}) => windows.prepareAccountChange(webContents),
    "cancel the account change": ({webContents}) => windows.cancelAccountChange(webContents),
    "change the account": ({webContents}) => windows.changeAccount(webContents, commit),
    "change the interface": () => windows.prepareReload(commit),
    install: () =>
      windows.prepareReload(
        async () => {
          // Stopping the desktop work is sometimes asynchronous.
          if (pick(true, false)) await settled();
          // If the commit fails, the false result below makes `prepareReload` reload the windows
          // in "on-failure" mode, so the abort leaves that to it.
          windows.commitQuit();
          return await commit().catch(() => {
            windows.abortCommittedQuit({reload: false});
            return false;
          });
        },
        {reload: "on-failure"},
      ),
    quit: () => windows.quit(),
    "abort the quit": () => windows.abortCommittedQuit(),
    wait: () => clock.advance(pick(10, 600, 6_000, 11_000, 36_000, 61_000)),
  };
  return actions;
}

/** Lets every renderer respond, every timeout fire and every quit be aborted. */
async function drain({windows, opened, clock}: App, pending: ReadonlySet<string>): Promise<void> {
  const isMoving = () => pending.size > 0 || windows.isQuitting() || windows.accountHeld();
  // Three rounds run even when nothing seems to move. The limit of 50 lets a stuck operation reach
  // the assertions instead of looping forever.
  for (let round = 0; round < 3 || (isMoving() && round < 50); round += 1) {
    for (const {destroyed, webContents} of opened) {
      if (destroyed) continue;
      webContents.edits = "none";
      webContents.busy = false;
      windows.responsive(webContents);
      // The phase that a page waits for is not known here, so both are sent; a reply without a
      // matching request is ignored.
      for (const phase of ["guarded", "ready"] as const) webContents.reply(phase);
    }
    await clock.advance(70_000);
    // Queued operations cannot start while a quit is committed, so each round aborts it.
    windows.abortCommittedQuit();
    await settled();
  }
}

test("after any sequence of actions, the windows end up visible and ready for the next operation", async () => {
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
    const actions = Object.entries(createActions(app, pick));
    const done: string[] = [];
    const pending = new Set<string>();
    for (let step = 0; step < 25; step += 1) {
      const [name, action] = pick(...actions);
      const open = app.opened.filter(({destroyed}) => !destroyed);
      if (open.length === 0) break;
      const window = pick(...open);
      done.push(`${name} (${window.id})`);
      const label = `${step}: ${name}`;
      // The step number keeps two pending runs of the same action apart in the set.
      pending.add(label);
      // A rejection is an acceptable outcome; what counts is that the action settles. A
      // synchronous throw still fails the test.
      const outcome = Promise.resolve(action(window)).catch(() => {});
      outcome.then(() => pending.delete(label));
      if (name === "wait") await outcome;
      else if (pick(true, false)) await settled();
    }
    await drain(app, pending);

    const actionLog = done.join(", ");
    expect([...pending], actionLog).toEqual([]);
    expect([windows.busy(), windows.accountHeld(), windows.isQuitting()], actionLog).toEqual([
      undefined,
      false,
      false,
    ]);
    for (const record of windows.all())
      expect({...record, visible: record.window.isVisible()}, actionLog).toMatchObject({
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
      if (!destroyed) expect(webContents.others, actionLog).toEqual(windows.windowsState(webContents));
    // The set drops duplicates, so equal sizes mean that no project is claimed twice: a, b, a
    // would give 2 against 3.
    const projects = windows.windowsState(new FakePage()).claims.map(({projectId}) => projectId);
    expect(new Set(projects).size, actionLog).toBe(projects.length);
    expect(await windows.quit(), actionLog).toBe(true);
  }
});
