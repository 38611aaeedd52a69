/*
 * Tests that the installed app gets rid of interface versions that do not work. `update` publishes
 * a version and accepts it in the window, and the tests then follow the app's stored record until
 * the version is quarantined. One test ends and restarts the app between attempts, the other stays
 * in a single run.
 */
import {existsSync} from "node:fs";
import {expect, test} from "vitest";
import type {Desktop} from "./support/desktop.ts";
import {checkUntil, installApp, waitForInterface} from "./support/installed-app.ts";

const GOOD = "9.0.0-beta.1";
const HUNG = "9.0.0-beta.4";
const BROKEN_TITLE = "Broken";

type InstalledApp = Awaited<ReturnType<typeof installApp>>;

/**
 * The version must be published before the check can stage it, and the button is pressed once it
 * is staged. The result is left to the caller, since a broken version may never answer through the
 * page.
 */
async function update(app: InstalledApp, desktop: Desktop, version: string, entryScript?: string) {
  await app.publishInterface(version, entryScript);
  const page = await desktop.window();
  await checkUntil(page, "checkForRendererUpdates", "staged");
  await page.getByRole("button", {name: "Update now"}).click();
}

test("a version that hangs while loading is removed once the user has given up on it twice", async () => {
  const app = await installApp();
  const first = await app.launch();
  await update(app, first, HUNG, "for (;;);");
  // The failure is counted while the version is still awaiting its health check, so killing the
  // app cannot lose it. Waiting for the count before each kill makes both attempts register: 1,
  // then 2.
  await expect.poll(app.record).toMatchObject({awaitingHealth: HUNG, failures: {[HUNG]: 1}});
  await first.kill();
  const second = await app.launch();
  await expect.poll(app.record).toMatchObject({awaitingHealth: HUNG, failures: {[HUNG]: 2}});
  await second.kill();

  const third = await app.launch();
  // With two failures recorded, the third launch does not try the version again. Null stands for
  // running without an installed version, as `current` shows.
  await waitForInterface(await third.window(), null);
  expect(await app.record()).toMatchObject({
    current: null,
    quarantined: {[HUNG]: {reason: "repeated-failures"}},
  });
});

test("a blank version and a hung version are quarantined, and the previous one returns", async () => {
  const app = await installApp();
  const desktop = await app.launch();

  await update(app, desktop, GOOD);
  // The good version must be accepted before the broken ones arrive, because it is the one they
  // have to fall back to.
  await expect.poll(app.record).toMatchObject({lastAccepted: GOOD});

  // Electron reports a looping preview as if the interface hung; no failure may be counted.
  await (await desktop.window()).evaluate(`{
    const preview = document.createElement("iframe");
    preview.sandbox = "allow-scripts";
    preview.srcdoc = "<script>for (;;);</script>";
    document.body.append(preview);
  }`);
  await desktop.reportHang(1, true);

  // The first script never shows an interface and runs into the time limit. The second blocks the
  // page one second after it has loaded, so it is caught as unresponsive instead.
  for (const [version, entryScript, reason] of [
    ["9.0.0-beta.2", "// Renders nothing.", "timeout"],
    [
      "9.0.0-beta.3",
      `addEventListener("load", () => setTimeout(() => { while (true); }, 1000));`,
      "unresponsive",
    ],
  ] as const) {
    // The title is set before the script can fail, so a window that still carries it is showing
    // the broken version.
    await update(app, desktop, version, `document.title = "${BROKEN_TITLE}"; ${entryScript}`);
    await expect.poll(app.record).toMatchObject({current: GOOD, quarantined: {[version]: {reason}}});
    // Not through the page: a hung one never responds, and is replaced.
    await expect.poll(async () => (await desktop.windows())[0]?.title).not.toBe(BROKEN_TITLE);
    await waitForInterface(await desktop.window(), GOOD);
    expect(existsSync(app.versionFolder(version))).toBe(false);
  }
  // Neither the looping preview nor the two quarantined versions may leave a failure count behind.
  expect((await app.record()).failures).toEqual({});
});
