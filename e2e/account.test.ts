/*
 * Runs the account dialog against a local web service with seeded settings, signed in as Ada. One
 * test walks through the tabs, saving or removing something in most of them, and scans each for
 * accessibility problems. The other follows a setup card from download to undo. Steps depend on
 * the state that earlier ones leave, such as the number of invitations or the chosen text size.
 */
import {readFile} from "node:fs/promises";
import type {Page} from "playwright-core";
import {expect, test} from "vitest";
import {seedAccountSettings} from "#standins/service/examples/example-account.ts";
import {launchBrowsers, startWebService} from "./support/browser.ts";
import {accessibilityViolations} from "./support/studio.ts";

const button = (page: Page, name: string) => page.getByRole("button", {name, exact: true});
const openTab = (page: Page, name: string) => page.getByRole("tab", {name}).click();

async function openAccountDialog() {
  const service = await startWebService();
  const {user, token} = service.signIn("ada@lumora.test", "Ada");
  // The settings are stored before the page loads, so the dialog finds them when it opens.
  seedAccountSettings(service.core, user);
  // From the inside out: launch the browsers for this service, open a context signed in with the
  // token, then open a page in it.
  const page = await (await (await launchBrowsers(service))(token)).newPage();
  await page.goto("/");
  await page.getByTitle("Your account").click();
  return {service, user, page};
}

test("every tab of the account dialog works against the service", async () => {
  const {service, user, page} = await openAccountDialog();
  const violations: string[] = [];
  // The outcome text proves that the action has finished, so the scan sees the tab's final state.
  // Violations are gathered and compared once at the end.
  const finishTab = async (outcome: string) => {
    await page.getByText(outcome).waitFor();
    violations.push(...(await accessibilityViolations(page)));
  };

  await page.getByLabel("Your name").fill("Ada L");
  await button(page, "Save profile").click();
  await finishTab("Your name is updated.");

  await openTab(page, "Customize");
  await page.getByLabel("Tobble number").fill("42");
  await button(page, "Choose").click();
  await button(page, "Save tobble").click();
  await finishTab("Your tobble is saved to your account.");
  expect(user).toMatchObject({name: "Ada L", image: "avatars/tobbles/42.webp"});

  await openTab(page, "Fish");
  await finishTab("0/37 species");

  await openTab(page, "Skills & tools");
  await page.getByText("Add a skill or tool").click();
  await page.getByLabel("Repository URL").fill("https://github.com/ada/skills");
  await page.getByLabel("Skill directory").fill("skills/tide-charts");
  await page.getByLabel("Commit").fill("a".repeat(40));
  await button(page, "Preview setup").click();
  await button(page, "Save skill").click();
  await button(page, "Remove field-guide").click();
  await button(page, "Remove field-guide").waitFor({state: "detached"});
  // The 40-character commit is shown by its first 10 characters.
  await finishTab("https://github.com/ada/skills / skills/tide-charts · aaaaaaaaaa");

  await openTab(page, "Browser sign-ins");
  await button(page, "Remove weather.example sign-in").click();
  await finishTab("birdcount.example");

  // The response to the first attempt is lost, yet only one credit is spent.
  await openTab(page, "Invitations");
  // The service handles the request, but the connection drops before the answer arrives. With no
  // limit on `times`, this goes on until `restore` is called, so a repeated request cannot succeed
  // too early.
  const restore = service.injectFault("POST", /\/access\/invitations$/, {
    disconnect: "after",
    times: Infinity,
  });
  await page.getByLabel("A note for your friend").fill("Come and build");
  await button(page, "Create invitation link").click();
  await button(page, "Retry invitation").waitFor();
  restore();
  await button(page, "Retry invitation").click();
  await finishTab("4 invitations available");
  await page.getByRole("button", {name: /^Revoke invitation/}).click();
  await button(page, "Revoke link").click();
  await page.getByText("This link is revoked and can no longer be used.").waitFor();
  // Revoking gives the credit back: 4 after the invitation, 5 again now.
  await page.getByText("5 invitations available").waitFor();

  // Adds a second session for Ada, so that there is another one to sign out. Just one entry may
  // remain afterwards.
  service.signIn("ada@lumora.test");
  await openTab(page, "Sessions");
  await button(page, "Sign out other sessions").click();
  await finishTab("Your other sessions are signed out.");
  expect(await page.getByRole("tabpanel").getByRole("listitem").count()).toBe(1);
  expect(violations).toEqual([]);
});

test("a setup card is exported, imported, applied and undone; a malformed one changes nothing", async () => {
  const {page} = await openAccountDialog();
  const textSize = page.getByLabel("Editor text size");
  const appliedSize = () =>
    page.evaluate("document.documentElement.style.getPropertyValue('--personal-editor-size')");
  await openTab(page, "Customize");
  await textSize.selectOption("18");
  await button(page, "Violet cursor").click();
  // Starts listening before the click, because a download that begins first would be missed.
  const [download] = await Promise.all([page.waitForEvent("download"), button(page, "Save .json").click()]);
  const buffer = await readFile(await download.path());
  // Returns to the defaults, so that importing the card has something to change.
  await button(page, "Reset device preferences").click();

  // With a string as its pattern, `replace` changes only the first match. The card stays readable
  // but holds a value that is refused, and the text size must remain at 13px.
  await page.getByLabel("Try a shared setup").fill(buffer.toString().replace("18", "99"));
  await button(page, "Preview setup").click();
  await page.getByText("This card has unsupported or invalid settings.").waitFor();
  expect(await appliedSize()).toBe("13px");

  await page
    .getByLabel("Setup card file")
    .setInputFiles({name: download.suggestedFilename(), mimeType: "application/json", buffer});
  // The two are the text size and the cursor colour set before the export.
  await page.getByText("2 preferences will change").waitFor();
  await button(page, "Apply setup").click();
  await expect.poll(appliedSize).toBe("18px");

  // A manual change after applying the card blocks undo. Going back to 18, the value that the card
  // set, makes it available again, and undo then restores the 13px from before the import.
  await textSize.selectOption("19");
  await page.getByText("Undo is unavailable").waitFor();
  await textSize.selectOption("18");
  await button(page, "Undo setup change").click();
  await expect.poll(appliedSize).toBe("13px");
});
