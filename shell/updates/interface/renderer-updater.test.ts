/*
 * Drives the updater from feed check to health verdict, with signed test releases, a folder on
 * disk and a page probe that each health test supplies. `advance` brings a version to a named
 * stage, so a test can begin in the middle of the life cycle. Tests of timing install their
 * versions on real timers, switch to fake ones for the scheduled part, and poll for whatever
 * depends on a finished save. Launching the same installation again starts from what the earlier
 * launch saved.
 */
import {mkdirSync, readdirSync, readFileSync, rmSync, statSync} from "node:fs";
import {join} from "node:path";
import {afterEach, describe, expect, test, vi} from "vitest";
import type {InterfaceUpdateState} from "#shared/bridge/updates.ts";
import {writeArchive} from "../format/archive-writer.ts";
import {createInstallation} from "../testing/installation.ts";
import {filesOf, newSigningKey, release, resigned} from "../testing/releases.ts";
import type {HealthWindowOptions} from "./health-window.ts";

afterEach(() => vi.useRealTimers());

test("stages, applies and accepts an update", async () => {
  const {launch, publish, requests, directory, saved} = createInstallation();
  const states: InterfaceUpdateState[] = [];
  const onReady = vi.fn();
  const updater = await launch({onState: state => states.push(state), onReady});
  const published = release("1.1.0");
  publish(published);

  // Both calls share one check. With the third call below, which finds the staged version and
  // skips the feed, that leaves two requests in all: the envelope and the archive.
  const [first, second] = await Promise.all([updater.check(), updater.check()]);
  expect(first).toMatchObject({status: "staged", version: null, latestVersion: "1.1.0", percent: 100});
  expect(second).toEqual(first);
  expect(onReady).toHaveBeenCalledExactlyOnceWith(first);
  await updater.check();
  expect(requests).toHaveLength(2);
  expect(updater.activeRoot()).toBeNull();

  expect(await updater.apply()).toBe(true);
  const dir = join(directory, "versions/1.1.0");
  const files = new Set(["index.html", "assets/main.js", "assets/logo.png"]);
  expect(updater.activeRoot()).toEqual({version: "1.1.0", dir, files});
  expect(readFileSync(join(dir, "manifest.yml"))).toEqual(published.envelope);
  expect([dir, join(directory, "state.json")].map(path => statSync(path).mode & 0o777)).toEqual([
    0o700, 0o600,
  ]);

  // Null stands for the built-in interface, which has no health check to pass.
  expect(await updater.markHealthy(null)).toBe(false);
  expect(await updater.markHealthy("1.1.0")).toBe(true);
  expect(saved()).toMatchObject({current: "1.1.0", lastAccepted: "1.1.0", awaitingHealth: null});
  // A Set keeps the order of first appearance, so the repeated progress states collapse into one
  // "downloading".
  expect([...new Set(states.map(({status}) => status))]).toEqual([
    "idle",
    "checking",
    "downloading",
    "staged",
    "applied",
    "current",
  ]);
  // The strict comparison also fails on leftover keys, so `latestVersion` and `percent` must be
  // gone by now, while `checkedAt` survives from the check.
  expect(states.at(-1)).toStrictEqual({
    status: "current",
    version: "1.1.0",
    appVersion: "1.0.0",
    message: "Interface 1.1.0 is active.",
    checkedAt: first.checkedAt,
  });
});

// Each row spoils one setting of an otherwise working installation. Setup then returns before it
// opens the store, which is why the folder must still be empty at the end.
test.each([
  [{app: {getVersion: () => "dev", isPackaged: false}}, "unrecognized version"],
  [{app: {getVersion: () => "1.0.0", isPackaged: false}}, "installed desktop app"],
  [{keys: []}, "no interface update key"],
  [{keys: [{}]}, "invalid interface update key"],
  [{feedUrl: undefined}, "no update feed"],
  [{feedUrl: "http://feed.test/"}, "invalid update feed"],
  [{platform: "linux" as const}, "macOS beta"],
])("stays disabled with %o", async (options, reason) => {
  const {launch, requests, directory} = createInstallation();
  const updater = await launch(options);
  expect(await updater.check()).toMatchObject({status: "disabled", message: expect.stringContaining(reason)});
  expect([await updater.apply(), await updater.useBuiltIn()]).toEqual([false, false]);
  expect([...requests, ...readdirSync(directory)]).toEqual([]);
});

const NEXT = "1.3.0";
/**
 * Here index.html is 2 ** 24 zero bytes, 16 MiB, which DEFLATE shrinks to a tiny fraction of that.
 */
const bomb = writeArchive(
  filesOf(NEXT).map(file => (file.path === "index.html" ? {...file, data: Buffer.alloc(2 ** 24)} : file)),
);
/**
 * The ways a check can refuse a release: FAILED when a step throws, LATEST when the version is not
 * eligible, and TOO_NEW when the bridge or the minimum shell version rules it out.
 */
const FAILED = {status: "error", message: expect.stringContaining("Your current interface is unchanged.")};
const LATEST = {status: "current", message: "You have the latest interface."};
const TOO_NEW = {status: "current", message: "A newer interface needs a newer version of the app."};
const {files} = release(NEXT).manifest;

// The rollback floor here is 1.2.0, the highest of the app's 1.0.0, the accepted 1.1.0 and the
// current 1.2.0. So 1.1.5 is refused although it exceeds the last accepted version. The truncated
// archive already fails the exact size check, whereas overwriting the byte at offset 10 keeps the
// length and gets as far as the digest.
test.each([
  ["a foreign key", release(NEXT, newSigningKey()), FAILED],
  ["an extra member", resigned(NEXT, {note: 1}), FAILED],
  [
    "a path that escapes",
    resigned(NEXT, {files: [...files, {...files[0], path: "../../state.json"}]}),
    FAILED,
  ],
  ["a ZIP bomb", resigned(NEXT, {}, bomb), FAILED],
  ["a truncated archive", {...release(NEXT), archive: release(NEXT).archive.subarray(1)}, FAILED],
  [
    "an archive with another digest",
    {...release(NEXT), archive: release(NEXT).archive.fill(1, 10, 11)},
    FAILED,
  ],
  ["a replay of the running version", release("1.2.0"), LATEST],
  ["a downgrade below a version that awaits its health check", release("1.1.5"), LATEST],
  ["another bridge", resigned(NEXT, {bridge: 2}), TOO_NEW],
  ["a newer minimum shell", resigned(NEXT, {minShellVersion: "1.0.1"}), TOO_NEW],
])("refuses %s and changes nothing", async (_, published, state) => {
  const {launch, publish, saved, folders, directory} = createInstallation();
  const updater = await launch();
  await updater.advance("1.1.0", "accepted");
  await updater.advance("1.2.0", "applied");
  const before = saved();
  publish(published);
  expect(await updater.check()).toMatchObject({...state, version: "1.2.0"});
  expect([saved(), folders(), readdirSync(join(directory, "staging"))]).toEqual([
    before,
    ["1.1.0", "1.2.0"],
    [],
  ]);
});

// Leaving 1.2.0 clears `current` but not `lastAccepted`, so 1.1.0 stays refused even though it is
// newer than the built-in 1.0.0. Later 1.4.0 can still be applied, because it exceeds the floor of
// 1.3.0.
test("the built-in interface keeps the rollback floor and a staged version", async () => {
  const {launch, publish, folders} = createInstallation();
  const updater = await launch();
  await updater.advance("1.2.0", "accepted");
  await updater.useBuiltIn();
  publish(release("1.1.0"));
  expect(await updater.check()).toMatchObject({...LATEST, version: null});

  await updater.advance("1.3.0", "accepted");
  await updater.advance("1.4.0", "staged");
  await updater.useBuiltIn();
  expect(updater.getState()).toMatchObject({status: "staged", message: "The built-in interface is active."});
  expect(folders()).toEqual(["1.4.0"]);
  expect(await updater.apply()).toBe(true);
});

test("checks after 10 s and every 15 minutes until stopped", async () => {
  const {launch, requests} = createInstallation();
  const onState = vi.fn();
  const updater = await launch({onState});
  // Must precede `start`, so that the schedule is built on the fake clock.
  vi.useFakeTimers();
  await updater.start();
  // The steps add up to 900,000 ms, so the second check has run 15 minutes after `start`, not
  // after the first check. Nothing is published, so each check costs one request.
  for (const [ms, count] of [
    [9_999, 0],
    [1, 1],
    [890_000, 2],
  ] as const) {
    await vi.advanceTimersByTimeAsync(ms);
    expect(requests).toHaveLength(count);
  }
  updater.stop();
  onState.mockClear();
  await vi.advanceTimersByTimeAsync(3_600_000);
  await updater.check();
  expect([requests.length, await updater.useBuiltIn(), onState.mock.calls]).toEqual([2, false, []]);
});

describe("the health check", () => {
  // Leaves 1.2.0 awaiting its health check with 1.1.0 as the fallback, and a health window armed
  // on fake timers. `disarm` acts as closing that window.
  async function applied(evaluateInPage: () => Promise<unknown>, options?: HealthWindowOptions) {
    const installation = createInstallation();
    const onQuarantine = vi.fn();
    const updater = await installation.launch({evaluateInPage, onQuarantine});
    await updater.advance("1.1.0", "accepted");
    await updater.advance("1.2.0", "applied");
    vi.useFakeTimers();
    return {...installation, updater, onQuarantine, disarm: updater.armHealthWindow(options)};
  }
  const hangs = () => new Promise(() => {});

  test("accepts a page that rendered without reporting ready", async () => {
    const {updater} = await applied(async () => true);
    await vi.advanceTimersByTimeAsync(20_000);
    await expect.poll(() => updater.getState().message).toBe("Interface 1.2.0 is active.");
  });

  // A probe that answers false or rejects gets its verdict at 20 s. One that hangs gets 5 s more
  // to answer, hence 25 s. The active version changes in memory at that moment, while the callback
  // waits for the save and is polled for.
  test.each([
    ["timeout", 20_000, async () => false],
    ["timeout", 20_000, () => Promise.reject(new Error("No window"))],
    ["unresponsive", 25_000, hangs],
  ])("quarantines for %s after %i ms", async (reason, ms, probe) => {
    const {updater, onQuarantine, folders} = await applied(probe);
    await vi.advanceTimersByTimeAsync(ms - 1);
    expect(updater.activeVersion()).toBe("1.2.0");
    await vi.advanceTimersByTimeAsync(1);
    expect(updater.activeVersion()).toBe("1.1.0");
    vi.useRealTimers();
    await expect
      .poll(() => onQuarantine.mock.calls)
      .toEqual([[{version: "1.2.0", reason, fallback: "1.1.0"}]]);
    expect(updater.getState().message).toContain("The previous interface is active.");
    expect(folders()).toEqual(["1.1.0"]);
    // The floor is back at 1.1.0, so only the quarantine entry keeps 1.2.0 from being staged
    // again.
    expect(await updater.check()).toMatchObject(LATEST);
  });

  // While loading, a probe runs every 45 s and a false answer just starts another round, so 450 s
  // covers ten rounds. Once the page hangs, the next probe comes after 45 s and is given 15 s,
  // which makes the minute.
  test("a page that hangs while loading is quarantined after a minute, and a slow one never", async () => {
    let respond = async () => false;
    const {updater, onQuarantine} = await applied(() => respond(), {isLoading: true});
    await vi.advanceTimersByTimeAsync(450_000);
    expect(updater.activeVersion()).toBe("1.2.0");

    respond = () => new Promise(() => {});
    await vi.advanceTimersByTimeAsync(60_000);
    expect(updater.activeVersion()).toBe("1.1.0");
    vi.useRealTimers();
    await expect.poll(() => onQuarantine.mock.calls).toMatchObject([[{reason: "unresponsive"}]]);
  });

  // The early probe runs at 10 s. A blank page answers at once and is suspected then; a hanging
  // one is suspected 5 s later, at 15 s. Each launch adds at most one suspicion, and boot
  // verification quarantines a version whose count has reached 2, so the third launch falls back
  // to 1.1.0.
  test.each([
    ["hangs while loading", hangs, true, 15_000],
    ["hangs after loading", hangs, false, 15_000],
    ["is blank", async () => false, false, 10_000],
  ])("a version that %s is removed at the third launch", async (_name, probe, isLoading, ms) => {
    const {updater, disarm, launch, saved} = await applied(probe, {isLoading});
    // Closed quickly, which proves nothing.
    await vi.advanceTimersByTimeAsync(ms - 1);
    disarm();
    // Two windows of one launch count once.
    for (let window = 1; window <= 2; window += 1) {
      const close = updater.armHealthWindow({isLoading});
      await vi.advanceTimersByTimeAsync(ms);
      close();
    }
    vi.useRealTimers();
    await expect.poll(saved).toMatchObject({failures: {"1.2.0": 1}});
    updater.stop();

    const second = await launch({evaluateInPage: probe});
    vi.useFakeTimers();
    second.armHealthWindow({isLoading});
    await vi.advanceTimersByTimeAsync(ms);
    expect(second.activeVersion()).toBe("1.2.0");
    vi.useRealTimers();
    await expect.poll(saved).toMatchObject({failures: {"1.2.0": 2}});
    second.stop();
    expect((await launch()).activeVersion()).toBe("1.1.0");
  });

  // The suspicion at 15 s has already counted one failure, and the verdict is due at 60 s.
  // Accepting the awaited version must also erase that count, or it would add to later load
  // failures.
  test("a slow version that becomes ready just before the verdict is accepted", async () => {
    const {updater} = await applied(hangs, {isLoading: true});
    await vi.advanceTimersByTimeAsync(59_999);
    vi.useRealTimers();
    expect(updater.getRecord()).toMatchObject({awaitingHealth: "1.2.0", failures: {"1.2.0": 1}});
    await updater.markHealthy("1.2.0");
    expect(updater.getRecord()).toMatchObject({lastAccepted: "1.2.0", failures: {}});
  });

  // At 5 s no probe has run yet; at 22 s the one sent at 20 s is still unanswered. Cancelling has
  // to cover both the waiting timer and the pending answer.
  test.each([5_000, 22_000])("gives no verdict if the window closes after %i ms", async ms => {
    const {updater, disarm} = await applied(hangs);
    await vi.advanceTimersByTimeAsync(ms);
    disarm();
    await vi.advanceTimersByTimeAsync(60_000);
    expect(updater.getRecord()).toMatchObject({current: "1.2.0", awaitingHealth: "1.2.0"});
  });
});

test("when state.json cannot be written, every change still takes effect and no folder is deleted", async () => {
  const {launch, directory, folders} = createInstallation();
  const onQuarantine = vi.fn();
  const updater = await launch({onQuarantine});
  for (const version of ["1.1.0", "1.2.0"]) await updater.advance(version, "accepted");
  await updater.advance("1.3.0", "staged");
  // A folder in place of the file makes each later save fail.
  rmSync(join(directory, "state.json"));
  mkdirSync(join(directory, "state.json"));

  await expect(updater.apply()).rejects.toThrow();
  expect(updater.getState()).toMatchObject({status: "applied", version: "1.3.0"});
  // The failed save did not undo the switch, so 1.3.0 is active and 1.2.0 can no longer be
  // accepted.
  expect(await updater.markHealthy("1.2.0")).toBe(false);

  await expect(updater.markFailed("1.3.0", "timeout")).rejects.toThrow();
  expect(onQuarantine).toHaveBeenCalledWith({version: "1.3.0", reason: "timeout", fallback: "1.2.0"});

  await expect(updater.useBuiltIn()).rejects.toThrow();
  expect(updater.activeRoot()).toBeNull();
  // The last record that was saved still names these versions, so their folders have to outlive
  // the failed saves.
  expect(folders()).toEqual(["1.1.0", "1.2.0", "1.3.0"]);
  expect((await launch()).getState().message).toContain("storage is unavailable");
});
