import {existsSync} from "node:fs";
import {expect, test} from "vitest";
import {checkUntil, installApp, waitForInterface} from "./support/installed-app.ts";

const GOOD = "9.0.0-beta.1";
const BROKEN_TITLE = "Broken";

test("a blank version and a hung version are quarantined, and the previous one returns", async () => {
  const app = await installApp();
  const desktop = await app.launch();

  async function install(version: string, entryScript?: string): Promise<void> {
    await app.publishInterface(version, entryScript);
    const page = await desktop.window();
    await checkUntil(page, "checkForRendererUpdates", "staged");
    await page.getByRole("button", {name: "Update now"}).click();
  }

  await install(GOOD);
  await expect.poll(app.record).toMatchObject({lastAccepted: GOOD});

  // Electron reports a looping preview as if the interface hung; no failure may be counted.
  await (await desktop.window()).evaluate(`{
    const preview = document.createElement("iframe");
    preview.sandbox = "allow-scripts";
    preview.srcdoc = "<script>for (;;);</script>";
    document.body.append(preview);
  }`);
  await desktop.reportHang(1, true);

  for (const [version, entryScript, reason] of [
    ["9.0.0-beta.2", "// Renders nothing.", "timeout"],
    [
      "9.0.0-beta.3",
      `addEventListener("load", () => setTimeout(() => { while (true); }, 1000));`,
      "unresponsive",
    ],
  ] as const) {
    await install(version, `document.title = "${BROKEN_TITLE}"; ${entryScript}`);
    await expect.poll(app.record).toMatchObject({current: GOOD, quarantined: {[version]: {reason}}});
    // Not through the page: a hung one never responds, and is replaced.
    await expect.poll(async () => (await desktop.windows())[0]?.title).not.toBe(BROKEN_TITLE);
    await waitForInterface(await desktop.window(), GOOD);
    expect(existsSync(app.versionFolder(version))).toBe(false);
  }
  expect((await app.record()).failures).toEqual({});
});
