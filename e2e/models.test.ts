import type {Page} from "playwright-core";
import {expect, test} from "vitest";
import {accounts} from "#standins/service/accounts/accounts.ts";
import {threads} from "#standins/service/conversation/threads.ts";
import {decisions} from "#standins/service/models/decisions.ts";
import {models} from "#standins/service/models/models.ts";
import {usage} from "#standins/service/models/usage.ts";
import type {StandInService} from "#standins/service/service.ts";
import {
  accessibilityViolations,
  composerField,
  messagesWith,
  openProjectInBrowser,
  sendMessage,
  waitUntilLive,
} from "./support/studio.ts";

const MESSAGES = /\/messages$/;

const button = (page: Page, name: string | RegExp) => page.getByRole("button", {name, exact: true});

const posted = (service: StandInService, path: RegExp) =>
  service.requests.filter(request => request.method === "POST" && path.test(request.path));

async function openOption(page: Page, name: RegExp): Promise<void> {
  await button(page, "More message options").click();
  await button(page, name).click();
}

async function chooseHarness(page: Page, name: RegExp): Promise<void> {
  await button(page, /^Harness: /).click();
  await page.getByRole("option", {name}).click();
}

/** A press outside closes every open panel. */
const closePanels = (page: Page) => page.getByText("Live", {exact: true}).click();

test("chooses a model, a harness and an effort, while another window interferes", async () => {
  const {service, page} = await openProjectInBrowser({agentMode: "live"});
  await button(page, "Model: Maro · Auto").press("Enter");
  await page.getByRole("listbox").and(page.locator("[aria-busy=false]")).waitFor();
  expect(await accessibilityViolations(page)).toEqual([]);
  await page.keyboard.type("anthropic 4.5");
  await page.getByText("3 matches").waitFor();
  await page.keyboard.press("ArrowDown");
  await page.keyboard.press("Enter");
  await button(page, "Model: Claude Opus 4.5").and(page.locator(":focus")).waitFor();

  await openOption(page, /^AI settings/);
  await chooseHarness(page, /^Codex/);
  const dialog = page.getByRole("dialog", {name: "Switch to Codex and GPT-5.6 Sol?"});
  await button(page, "Switch").waitFor();
  const other = await page.context().newPage();
  await other.goto(page.url());
  await waitUntilLive(other);
  await openOption(other, /^AI settings/);
  await chooseHarness(other, /^Claude Code.*edits project files/);
  await dialog.getByText("Your selection changed.").waitFor();
  expect(await button(page, "Switch").count()).toBe(0);
  await other.close();
  await page.keyboard.press("Escape");
  await button(page, "Harness: Claude Code").and(page.locator(":focus")).waitFor();

  await chooseHarness(page, /^Codex/);
  await button(page, "Switch").click();
  await button(page, "Model: GPT-5.6 Sol").waitFor();
  await page.getByRole("combobox", {name: "Reasoning effort"}).selectOption("xhigh");
  expect(await accessibilityViolations(page)).toEqual([]);
  await closePanels(page);
  await sendMessage(page, "Hello");
  await messagesWith(page, "assistant", /GPT-5\.6 Sol.*Codex.*Extra high effort/).waitFor();
  expect(posted(service, MESSAGES)[0]?.body).not.toHaveProperty("routing");

  // The effort was chosen from options that the service has since withdrawn.
  models(service.core).setEffortLevels(["low"]);
  await sendMessage(page, "Once more");
  await page.getByText("The effort options have changed.").waitFor();
  await page.evaluate("dispatchEvent(new Event('focus'))");
  await button(page, "Use Effort default").click();
  await sendMessage(page, "Once more");
  await messagesWith(page, "assistant", "Once more").waitFor();
});

test("an imported session suggests its tool's model once, and keeps the model that the user chooses", async () => {
  const {page} = await openProjectInBrowser({
    agentMode: "live",
    seed(service, room) {
      const user = accounts(service.core).userFor("ada@lumora.test", "Ada");
      threads(service.core).create(room, user, "Low tide");
      threads(service.core).create(room, user, "From Codex").source = {tool: "codex"};
    },
  });
  const model = (name: string | RegExp) =>
    button(page, name).and(page.getByRole("button", {name: /^Model: /}));
  const choose = async (name: string) => {
    await model(/^Model: /).click();
    await page.getByRole("option", {name}).click();
    await model(`Model: ${name}`).waitFor();
  };
  const open = (title: string) => button(page, title).click();

  await open("Low tide");
  await choose("Claude Opus 4.5");
  await open("Codex From Codex");
  await model(/^Model: GPT/).waitFor();
  await open("Low tide");
  await model("Model: Claude Opus 4.5").waitFor();

  // A model that the tool supports needs no suggestion, and the next choice is the user's first.
  await choose("GPT-5.6 Sol");
  await open("Codex From Codex");
  await choose("Claude Opus 4.5");
  await page.getByText("Choose GPT-5.1 Codex or GPT-5.6 Sol to use Codex.").waitFor();
  await model("Model: Claude Opus 4.5").waitFor();
});

test("Maro explains its choice, and a retry keeps its routing after Maro is switched off", async () => {
  const {service, page} = await openProjectInBrowser({agentMode: "live"});
  await openOption(page, /^AI settings · Auto effort/);
  await closePanels(page);
  const admission = Promise.withResolvers<void>();
  service.injectFault("POST", MESSAGES, {delay: admission.promise, respond: {status: 503}});
  const sending = sendMessage(page, "Refactor the parser and add tests");
  await page.getByText("Choosing a model…").waitFor();
  admission.resolve();
  await sending;

  await openOption(page, /^AI settings/);
  await page.getByRole("switch", {name: "Maro"}).click();
  await page.getByText("Maro off").waitFor();
  await closePanels(page);
  await page.reload();
  await waitUntilLive(page);
  await page.getByText("Retry keeps the original model, harness and effort.").waitFor();
  await button(page, "Send to AI").click();
  await messagesWith(page, "assistant", "Claude Opus 4.5").waitFor();
  expect(posted(service, MESSAGES).at(-1)?.body).toMatchObject({routing: "auto", effortAuto: true});

  await button(page, /^Not verified/).click();
  const card = page.getByRole("dialog", {name: "Maro Not verified"});
  await card.getByText("Claude Opus 4.5 · High effort · changed 86%").waitFor();
  await card.getByText("Ada · Auto · usual Claude Sonnet 4.5").waitFor();
  await card.getByText(/^Maro \$0\.0008 · run \$/).waitFor();
  expect(await accessibilityViolations(page)).toEqual([]);
  await button(page, "Always use Claude Opus 4.5").click();
  await button(page, "Ask to verify").click();
  await page.keyboard.press("Escape");
  expect(await composerField(page).inputValue()).toMatch(/^Please run the relevant tests/);
  await expect.poll(() => decisions(service.core).feedback).toHaveLength(2);

  await sendMessage(page, "Fix a typo");
  await messagesWith(page, "assistant", /Claude Opus 4\.5.*Fix a typo/s).waitFor();
  expect(posted(service, MESSAGES).at(-1)?.body).toMatchObject({routing: "off"});
});

test("without a router there is no trace of Maro, and a compaction whose response is lost runs once", async () => {
  const {service, room, page} = await openProjectInBrowser({
    seed: ({injectFault}) => injectFault("GET", /\/decisions\//, {times: Infinity, respond: {status: 404}}),
  });
  await sendMessage(page, "Refactor everything");
  await button(page, "Copy answer").waitFor();
  await button(page, "Model: Claude Sonnet 4.5").click();
  await page.getByText("Available models").waitFor();
  expect(await page.locator("body").innerHTML()).not.toContain("Maro");
  await page.keyboard.press("Escape");

  await openOption(page, /^Session usage/);
  await page.getByText(/^[\d.]+K tokens · \$/).waitFor();
  usage(service.core).setCompactionStalled(true);
  // Chromium itself resends a request whose reused connection was closed.
  service.injectFault("POST", /\/compact$/, {disconnect: "after", times: Infinity});
  await button(page, "Compact context").click();
  await page.getByText("The compact response did not arrive.").waitFor();
  expect(await accessibilityViolations(page)).toEqual([]);

  await page.reload();
  await waitUntilLive(page);
  usage(service.core).setCompactionStalled(false);
  await openOption(page, /^Session usage/);
  await button(page, "Check compact result").click();
  await page.getByText("Context compacted.").waitFor();
  const requestBodies = posted(service, /\/compact$/).map(({body}) => JSON.stringify(body));
  expect(requestBodies.length).toBeGreaterThan(1);
  expect(new Set(requestBodies).size).toBe(1);
  expect(threads(service.core).list(room)[0]?.contextMaintenance).toMatchObject([{status: "complete"}]);
});
