import {randomUUID} from "node:crypto";
import {join} from "node:path";
import type {Locator, Page} from "playwright-core";
import {expect, test} from "vitest";
import {isRunning} from "#shared/processes/testing/is-running.ts";
import {helperLocation, queryStatus} from "#shell/device/dictation/helper-process.ts";
import {openProjectWithDictation} from "./support/dictation.ts";
import {accessibilityViolations, composerField, waitUntilLive} from "./support/studio.ts";

const SCRIPT = {speech: "high tide"};

const button = (parent: Page | Locator, name: string) => parent.getByRole("button", {name, exact: true});

async function dictate(form: Locator, heard = SCRIPT.speech): Promise<void> {
  await button(form, "Dictate message").click();
  await form.getByLabel("Dictation preview").getByText(heard).waitFor();
}

test("the bundled helper runs and reports that it has no recognizer", async () => {
  const helperPath = helperLocation(join(import.meta.dirname, "../dist/shell"));
  expect(await queryStatus({helperPath})).toEqual({
    available: false,
    locale: "en-US",
    reason: "Speech recognition is unavailable for en-US.",
  });
});

test("speech is inserted once at the caret, and a failing helper leaves the draft unchanged", async () => {
  const {page, helper} = await openProjectWithDictation(SCRIPT);
  const composer = page.locator(".composer");
  await button(page, "Chats").click();

  for (const form of [page.locator(".chat-composer"), composer]) {
    const field = form.locator("textarea");
    await field.fill("When is?");
    await field.press("ArrowLeft");
    await dictate(form);
    if (form === composer) expect(await accessibilityViolations(page)).toEqual([]);
    await button(form, "Stop dictation").click();
    await form.locator("textarea:focus").waitFor();
    expect(await field.inputValue()).toBe("When is high tide?");
  }

  for (const [fault, error] of [
    ["crash", "On-device dictation stopped unexpectedly."],
    ["flood", "Dictation output exceeded its limit."],
    ["garbage", "The dictation helper returned invalid output."],
    ["hang", "On-device dictation stopped unexpectedly."],
  ] as const) {
    helper.play({...SCRIPT, fault});
    if (fault === "hang") {
      await dictate(composer, "high");
      await button(composer, "Stop dictation").click();
    } else await button(composer, "Dictate message").click();
    await composer.getByText(error).waitFor();
    await button(composer, "Dismiss dictation feedback").click();
  }
  expect(helper.recordings().map(isRunning)).toEqual(Array(6).fill(false));
  expect(await composerField(page).inputValue()).toBe("When is high tide?");
  expect(await page.locator("#human-chat-message").inputValue()).toBe("When is high tide?");
});

test("cancelling, closing the window and signing out each stop the helper", async () => {
  const {page, desktop, helper, room} = await openProjectWithDictation(SCRIPT);
  const running = () => helper.recordings().map(isRunning);

  const id = randomUUID();
  const overtaken = `orbelle.cancelDictation("${id}"); orbelle.startDictation({requestId: "${id}"})`;
  expect(await page.evaluate(overtaken)).toMatchObject({state: "cancelled"});

  await dictate(page.locator(".composer"));
  expect(running()).toEqual([true]);
  await button(page, "Cancel dictation").click();
  await button(page, "Dictate message").waitFor();
  expect([running(), await composerField(page).inputValue()]).toEqual([[false], ""]);

  // Started without the renderer's controls, so that only the main process can stop it.
  const startUnattended = (window: Page) =>
    window.evaluate(`orbelle.startDictation({requestId: "${randomUUID()}"})`);
  await startUnattended(page);
  await expect.poll(running).toEqual([false, true]);
  const [window] = await desktop.windows();
  await desktop.closeWindow(window?.id ?? 0);
  await expect.poll(running).toEqual([false, false]);

  await desktop.activate();
  const reopened = await desktop.window(({address}) => address.includes(room.id));
  await waitUntilLive(reopened);
  await startUnattended(reopened);
  await expect.poll(running).toEqual([false, false, true]);
  await reopened.evaluate("orbelle.setAccountToken(null)");
  expect(running()).toEqual([false, false, false]);
});
