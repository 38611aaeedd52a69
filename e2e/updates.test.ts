import {readFile, writeFile} from "node:fs/promises";
import {join} from "node:path";
import {expect, test} from "vitest";
import {SIGNING_TEAM} from "#standins/runtime/macos/bundle.ts";
import type {FeedFile} from "#standins/update-feed/update-feed.ts";
import type {Desktop} from "./support/desktop.ts";
import {checkUntil, draftFor, installApp, projectWindow, waitForInterface} from "./support/installed-app.ts";
import {composerField, waitUntilLive} from "./support/studio.ts";

const NEXT = "9.0.0-beta.1";

async function expectWindows(desktop: Desktop, projects: readonly string[], version: string | null) {
  for (const id of projects) {
    const page = await projectWindow(desktop, id);
    await waitForInterface(page, version);
    await waitUntilLive(page);
    await expect.poll(() => composerField(page).inputValue()).toBe(draftFor(id));
  }
  expect(await desktop.windows()).toHaveLength(projects.length);
}

async function quit(desktop: Desktop): Promise<void> {
  await desktop.quit();
  await desktop.waitForExit();
}

test("an interface update keeps every window's work, survives a relaunch and is re-verified", async () => {
  const app = await installApp();
  const {desktop, projects} = await app.launchWithDrafts();
  const page = await desktop.window();
  const archiveName = await app.publishInterface(NEXT);
  const archive = app.feed.get(archiveName);
  if (!Buffer.isBuffer(archive)) throw new Error("The archive was not published.");

  app.feed.put("moved.zip", archive);
  for (const faulty of [
    response => response.writeHead(302, {location: "moved.zip"}).end(),
    Buffer.concat([archive, Buffer.alloc(1)]),
  ] satisfies FeedFile[]) {
    app.feed.put(archiveName, faulty);
    // The first call may join a check that started before the change.
    await page.evaluate("orbelle.checkForRendererUpdates()");
    expect(await page.evaluate("orbelle.checkForRendererUpdates()")).toMatchObject({
      status: "error",
      version: null,
      latestVersion: NEXT,
    });
  }

  app.feed.put(archiveName, archive);
  await checkUntil(page, "checkForRendererUpdates", "staged");
  await page.getByRole("button", {name: "Update now"}).click();
  await expectWindows(desktop, projects, NEXT);
  await page.getByText(`v${NEXT}`).waitFor();
  await expect.poll(app.record).toMatchObject({current: NEXT, lastAccepted: NEXT, awaitingHealth: null});
  await quit(desktop);

  const relaunched = await app.launch();
  await expectWindows(relaunched, projects, NEXT);
  await quit(relaunched);

  const entryPage = join(app.versionFolder(NEXT), "index.html");
  await writeFile(entryPage, (await readFile(entryPage, "utf8")).replace("Lumora", "Lumorb"));
  await expectWindows(await app.launch(), projects, null);
  expect(await app.record()).toMatchObject({
    current: null,
    quarantined: {[NEXT]: {reason: "verification"}},
  });
});

test("a refused application install restores every window, and a signed one completes", async () => {
  const app = await installApp();
  const {desktop, projects} = await app.launchWithDrafts();
  const page = await desktop.window();
  const restart = page.getByRole("button", {name: "Restart to update"});

  app.feed.publishApplication({version: NEXT, team: "INTRUDER00"});
  await checkUntil(page, "checkForUpdates", "ready");
  await restart.waitFor();
  // The reloaded windows check again, and must find the signed release.
  app.feed.publishApplication({version: "9.0.0-beta.2", team: SIGNING_TEAM});
  const pages = await Promise.all(projects.map(id => projectWindow(desktop, id)));
  await Promise.all([...pages.map(other => other.waitForEvent("load")), restart.click()]);
  await expectWindows(desktop, projects, null);

  await restart.waitFor();
  await desktop.pressMenu("updates-install");
  expect(await desktop.waitForExit()).toBe(0);
  const updated = await app.launch();
  await expectWindows(updated, projects, null);
  await (await updated.window()).getByText("v9.0.0-beta.2").waitFor();
});
