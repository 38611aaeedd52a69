/*
 * Tests the native updater against a fake package that emits the same events, so nothing is
 * downloaded or installed. `setUp` builds a configuration in which updates work, and each test
 * overrides the one part it examines. The later tables cover rejected update information, disabled
 * builds, feed addresses and the signing check, which gets a fake process runner.
 */
import {EventEmitter} from "node:events";
import {expect, test, vi} from "vitest";
import type {runProcess} from "#shared/processes/run-process.ts";
import {allowedUpdateFeedUrl} from "../feed.ts";
import {macSigningStatus} from "./mac-signing-status.ts";
import {createDesktopUpdater, type DesktopUpdateControllerOptions, type UpdaterPackage} from "./updater.ts";

/**
 * Passes validation as it stands: the name may contain spaces, and a SHA-512 digest has 64 bytes.
 */
const ARTIFACT = {url: "Lumora 1.1.0.zip", sha512: Buffer.alloc(64).toString("base64"), size: 100};
const INFO = {version: "1.1.0", files: [ARTIFACT]};

class FakePackage extends EventEmitter implements UpdaterPackage {
  /**
   * These two start out as true, so finding them false later proves that the updater switched them
   * off.
   */
  autoDownload = true;
  autoInstallOnAppQuit = true;
  allowPrerelease = false;
  allowDowngrade = false;
  logger: unknown = console;
  /**
   * Mirrors electron-updater, where setting a channel also permits downgrades. Code that sets the
   * channel must turn `allowDowngrade` off afterwards.
   */
  set channel(_channel: string | null) {
    this.allowDowngrade = true;
  }
  checkForUpdates = vi.fn<UpdaterPackage["checkForUpdates"]>(async () => ({
    isUpdateAvailable: true,
    updateInfo: INFO,
  }));
  downloadUpdate = vi.fn(async () => {
    // Covers a normal value, one that is not a number and one above 100.
    for (const percent of [41.6, Number.NaN, 104]) this.emit("download-progress", {percent});
    this.emit("update-downloaded", INFO);
  });
  quitAndInstall = vi.fn();
}

function setUp(options: Partial<DesktopUpdateControllerOptions> = {}) {
  const fake = new FakePackage();
  const spies = {loadUpdater: vi.fn(async () => fake), onState: vi.fn(), onInstallFailed: vi.fn()};
  const updater = createDesktopUpdater({
    app: {getVersion: () => "1.0.0", isPackaged: true},
    feedUrl: "https://feed.test/updates",
    platform: "darwin",
    signingStatus: async () => true,
    ...spies,
    ...options,
  });
  return {updater, fake, ...spies};
}

test("downloads once, and installs only on request", async () => {
  const {updater, fake, loadUpdater, onState} = setUp();
  expect(updater.install()).toBe(false);
  // Two checks at the same time share one run, and a check after the download finds it ready
  // without asking the feed again.
  await Promise.all([updater.check(), updater.check()]);
  // Progress that arrives after the download is complete must not pull the state back from ready
  // to 5 percent.
  fake.emit("download-progress", {percent: 5});
  expect(await updater.check()).toMatchObject({status: "ready", latestVersion: "1.1.0", percent: 100});
  expect(fake.checkForUpdates).toHaveBeenCalledOnce();
  // Shows the percentage where there is one and the status otherwise. `NaN` publishes nothing, 104
  // is capped to the first 100, and the second 100 is the ready state.
  expect(onState.mock.calls.map(([{status, percent}]) => percent ?? status)).toEqual([
    "idle",
    "checking",
    0,
    41.6,
    100,
    100,
  ]);
  // The feed address gains a trailing slash, so that file names resolve inside `updates` and do
  // not replace it.
  expect(loadUpdater).toHaveBeenCalledWith(expect.objectContaining({url: "https://feed.test/updates/"}));
  expect(fake).toMatchObject({autoDownload: false, autoInstallOnAppQuit: false, allowDowngrade: false});

  // The second request is refused while the first is under way, so the package is told to quit
  // only once. Its arguments ask for an install that is not silent and a restart afterwards.
  expect([updater.install(), updater.install()]).toEqual([true, false]);
  expect(fake.quitAndInstall).toHaveBeenCalledExactlyOnceWith(false, true);
});

test("a failed install is reported once and can be retried", async () => {
  const {updater, fake, onInstallFailed} = setUp();
  await updater.check();
  fake.quitAndInstall.mockImplementationOnce(() => {
    throw new Error("No installer");
  });
  expect(updater.install()).toBe(false);
  // The failed attempt needs a new check before the update can be installed again.
  await updater.check();
  expect(updater.install()).toBe(true);
  for (const _ of [1, 2]) fake.emit("error", new Error("Bad signature"));
  // The count spans the whole test: the thrown error and both error events together lead to one
  // call.
  expect(onInstallFailed).toHaveBeenCalledOnce();
  expect(updater.getState().status).toBe("error");
});

test("a stopped updater neither installs nor throws on a late error", async () => {
  const {updater, fake} = setUp();
  await updater.check();
  updater.stop();
  // An emitter throws if an `error` event has no listener, so stopping must leave one attached.
  fake.emit("error", new Error("Late"));
  expect([updater.install(), updater.getState().status]).toEqual([false, "ready"]);
});

const offering = (changes: object) => ({isUpdateAvailable: true, updateInfo: {...INFO, ...changes}});
/**
 * Changes one field of an otherwise valid artifact, so a rejection can be traced to that field.
 */
const withArtifact = (changes: object) => offering({files: [{...ARTIFACT, ...changes}]});

test.each([
  ["current", "no update", {isUpdateAvailable: false, updateInfo: INFO}],
  ["error", "no result", null],
  ["error", "another channel's version", offering({version: "1.1.0-rc.1"})],
  ["error", "nine artifacts", offering({files: Array(9).fill(ARTIFACT)})],
  ["error", "an unsafe path", offering({path: "../x.zip"})],
  ["error", "an artifact on another host", withArtifact({url: "https://other.test/x.zip"})],
  ["error", "an oversized artifact", withArtifact({size: 2 ** 31 + 1})],
  ["error", "only a disk image", withArtifact({url: "x.dmg"})],
])("a check ends in %s for %s", async (status, _, result) => {
  const {updater, fake} = setUp();
  fake.checkForUpdates.mockResolvedValue(result);
  expect((await updater.check()).status).toBe(status);
  // Bad update information has to be rejected before any download starts.
  expect(fake.downloadUpdate).not.toHaveBeenCalled();
});

test.each([
  [{app: {getVersion: () => "1.0.0", isPackaged: false}}, "installed desktop app"],
  [{feedUrl: "http://feed.test"}, "invalid update feed"],
  [{platform: "linux" as const}, "macOS beta"],
  [{signingStatus: async () => false}, "not signed for distribution"],
])("never loads the package with %o", async (options, reason) => {
  const {updater, loadUpdater} = setUp(options);
  expect(await updater.check()).toMatchObject({status: "disabled", message: expect.stringContaining(reason)});
  expect(loadUpdater).not.toHaveBeenCalled();
});

// Each address breaks one rule: plain HTTP, credentials, a query, a fragment, an encoded slash or
// a parent segment. URL parsing resolves `/a/../b` to `/b`, so the last case can be caught only in
// the original text.
test.each([
  "http://a.test/",
  "https://me@a.test/",
  "https://a.test/?q",
  "https://a.test/#f",
  "https://a.test/a%2Fb",
  "https://a.test/a/../b",
])("rejects the feed %s", url => {
  expect(() => allowedUpdateFeedUrl(url)).toThrow("Updates require an HTTPS feed");
});

const BUNDLED = "/Applications/Lumora.app/Contents/MacOS/Lumora";
const SIGNED = "Authority=Developer ID Application: Lumora\nTeamIdentifier=ABCDE12345\n";

test.each([
  [true, BUNDLED, 0, SIGNED],
  [false, "/usr/local/bin/lumora", 0, SIGNED],
  [false, BUNDLED, 1, SIGNED],
  [false, BUNDLED, 0, SIGNED.replace("Developer ID Application", "Apple Development")],
  [false, BUNDLED, 0, SIGNED.replace("ABCDE12345", "not set")],
])(
  "the signing status is %s for %s when verification exits with %i",
  async (signed, executable, code, details) => {
    // Only the verify call returns the exit code from the table. The details appear only if the
    // last argument is the bundle, so a true result also proves that the bundle path was passed
    // and not the executable inside it.
    const run: typeof runProcess = async (_program, args) => ({
      code: args.includes("--verify") ? code : 0,
      stdout: Buffer.alloc(0),
      stderr: Buffer.from(args.at(-1) === "/Applications/Lumora.app" ? details : ""),
      failure: undefined,
      timedOut: false,
    });
    expect(await macSigningStatus(executable, run)).toBe(signed);
  },
);
