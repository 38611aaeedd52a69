import {readFile, writeFile} from "node:fs/promises";
import {join} from "node:path";
import {pathToFileURL} from "node:url";
import type {Page} from "playwright-core";
import {expect, test} from "vitest";
import {textOf} from "#shared/service/fields.ts";
import {runs} from "#standins/service/conversation/runs.ts";
import type {StandInService} from "#standins/service/service.ts";
import {
  composerField,
  messagesWith,
  openProjectInBrowser,
  openProjectOnDesktop,
  sendMessage,
} from "./support/studio.ts";

const MESSAGES = /\/messages$/;
const PIXEL = Buffer.from("R0lGODlhAQABAAAAACH5BAEKAAEALAAAAAABAAEAAAICTAEAOw==", "base64");

type Reload = () => Promise<unknown>;

const button = (page: Page, name: string | RegExp) => page.getByRole("button", {name});

const postsOf = (service: StandInService, content: string) =>
  service.requests.filter(({body}) => textOf(body, "content") === content);

async function chooseDestination(page: Page, name: string): Promise<void> {
  await button(page, "More message options").click();
  await page.getByRole("radio", {name}).click();
  await page.keyboard.press("Escape");
}

/** Sends, steers, queues and stops, with runs paused wherever the order matters. */
async function controlRuns(service: StandInService, page: Page): Promise<void> {
  const stop = button(page, /^Stop response from/);
  runs(service.core).hold();
  await sendMessage(page, "Chart the tides");
  await stop.waitFor();
  await sendMessage(page, "Use metres");
  await chooseDestination(page, "Queue");
  await button(page, "Queue for AI").waitFor();
  await sendMessage(page, "Then add the moon");
  runs(service.core).release();
  await messagesWith(page, "assistant", "Understood: “Use metres”").waitFor();
  await messagesWith(page, "assistant", "You wrote: “Then add the moon”").waitFor();
  await stop.waitFor({state: "detached"});

  // This reply streams its first text and then waits for an answer.
  await sendMessage(page, "/question");
  await page.getByPlaceholder("Answer the agent’s question…").waitFor();
  await stop.press("Enter");
  await stop.waitFor({state: "detached"});
  await page.locator("#composer:focus").waitFor();
  expect(service.requests.filter(({path}) => path.endsWith("/cancel"))).toMatchObject([{status: 200}]);
}

async function retryLostResponse(service: StandInService, page: Page, reload: Reload): Promise<void> {
  // Not just once: Chromium itself repeats a request whose kept-alive connection drops.
  const lift = service.injectFault("POST", MESSAGES, {disconnect: "after", times: Number.POSITIVE_INFINITY});
  await sendMessage(page, "Only once");
  await page.getByRole("alert").getByText("Failed to fetch").waitFor();
  lift();
  await reload();
  await expect.poll(() => composerField(page).inputValue()).toBe("Only once");
  await button(page, "Send to AI").click();
  await page.locator("#composer:enabled:placeholder-shown").waitFor();
  await messagesWith(page, "assistant", "You wrote: “Only once”").waitFor();
  expect(new Set(postsOf(service, "Only once").map(({body}) => textOf(body, "clientId"))).size).toBe(1);
  expect(await messagesWith(page, "user", "Only once").count()).toBe(1);
  expect(await messagesWith(page, "assistant", "Only once").count()).toBe(1);
}

/** Dispatches a paste or a drop that carries one text file. */
const transferFile = (page: Page, type: "paste" | "drop", name: string) =>
  page.evaluate(`{
    const data = new DataTransfer();
    data.items.add(new File(["From ${type}"], "${name}", {type: "text/plain"}));
    const options = {bubbles: true, cancelable: true, clipboardData: data, dataTransfer: data};
    const event = new ${type === "paste" ? "ClipboardEvent" : "DragEvent"}("${type}", options);
    document.getElementById("composer").dispatchEvent(event);
  }`);

/** Adds three files, which must survive a reload, and sends them. */
async function sendAttachments(page: Page, reload: Reload): Promise<void> {
  const chooser = page.waitForEvent("filechooser");
  await button(page, "Attach images or files").click();
  await (await chooser).setFiles({name: "chart.gif", mimeType: "image/gif", buffer: PIXEL});
  await transferFile(page, "paste", "pasted.txt");
  await transferFile(page, "drop", "dropped.txt");
  const uploaded = page.getByRole("list", {name: "Attachments to send"}).getByText("1 KB");
  await expect.poll(() => uploaded.count()).toBe(3);
  await reload();
  await expect.poll(() => uploaded.count()).toBe(3);

  await sendMessage(page, "Three files");
  expect(await uploaded.count()).toBe(0);
  await button(page, "Download pasted.txt").waitFor();
  await button(page, "Download dropped.txt").waitFor();
  await button(page, "Preview chart.gif").click();
  await page.getByRole("dialog", {name: "Image preview"}).getByRole("img", {name: "chart.gif"}).waitFor();
  await page.keyboard.press("Escape");
}

test("in a browser: runs, a lost response, a refusal and attachments", async () => {
  const {service, page} = await openProjectInBrowser();
  const reload = () => page.reload();
  await controlRuns(service, page);
  await retryLostResponse(service, page, reload);

  service.injectFault("POST", MESSAGES, {respond: {status: 402, body: {error: "You are out of credits."}}});
  await sendMessage(page, "Keep this");
  await page.getByRole("alert").getByText("You are out of credits.").waitFor();
  expect(await composerField(page).inputValue()).toBe("Keep this");

  await sendAttachments(page, reload);
  const download = page.waitForEvent("download");
  await button(page, "Download dropped.txt").click();
  expect(await readFile(await (await download).path(), "utf8")).toBe("From drop");
});

test("in a desktop window: runs, a lost response, attachments and files copied in the file manager", async () => {
  const {service, page, desktop} = await openProjectOnDesktop();
  const reload = () => Promise.all([page.waitForEvent("load"), desktop.pressMenu("Reload")]);
  await controlRuns(service, page);
  await retryLostResponse(service, page, reload);
  await sendAttachments(page, reload);

  const copied = join(desktop.home, "copied.txt");
  await writeFile(copied, "From the file manager");
  await desktop.setClipboard({"text/uri-list": pathToFileURL(copied).href});
  await page.evaluate(`document.getElementById("composer").dispatchEvent(
    new ClipboardEvent("paste", {bubbles: true, clipboardData: new DataTransfer()}))`);
  await button(page, "Remove copied.txt").waitFor();
});

test("two tabs on one session send what they show, and keep each other's newer draft", async () => {
  const {service, page} = await openProjectInBrowser();
  await sendMessage(page, "Start");
  await composerField(page).fill("one");
  const other = await page.context().newPage();
  await other.goto(page.url());
  const value = (tab: Page) => composerField(tab).inputValue();
  await expect.poll(() => value(other)).toBe("one");
  await composerField(page).fill("two");
  for (const tab of [other, page]) {
    await tab.locator(".composer-send:enabled").waitFor();
    await composerField(tab).press("Enter");
    await tab.locator("#composer:enabled").waitFor();
    expect(await value(tab)).toBe("");
  }

  await composerField(page).fill("three");
  await other.reload();
  await expect.poll(() => value(other)).toBe("three");
  await sendMessage(page, "three");
  await expect.poll(() => value(other)).toBe("");
  await composerField(other).press("Enter");
  await sendMessage(other, "four");
  const posts = service.requests.filter(({method, path}) => method === "POST" && MESSAGES.test(path));
  expect(posts.map(({body}) => textOf(body, "content"))).toEqual(["Start", "one", "two", "three", "four"]);
});

test("two members in one session see each other type, and only its owner asks the AI", async () => {
  const {service, page: ada, join} = await openProjectInBrowser();
  await sendMessage(ada, "Chart the tides");
  const grace = await join("Grace");
  await button(grace, /Chart the tides/)
    .first()
    .click();
  await messagesWith(grace, "assistant", "You wrote: “Chart the tides”").waitFor();
  await grace.getByText("The session owner approves AI requests.").waitFor();
  expect(await button(grace, "Attach images or files").isDisabled()).toBe(true);

  // The mark expires after a pause, so keep typing until it has been seen.
  await expect
    .poll(async () => {
      await composerField(grace).press("x");
      return ada.getByText("Grace is typing…").count();
    })
    .toBe(1);
  await sendMessage(grace, "Add the moon too");
  await messagesWith(ada, "user", "Add the moon too").waitFor();

  await chooseDestination(ada, "Team");
  await sendMessage(ada, "Good idea");
  await messagesWith(grace, "user", "Good idea").waitFor();
  for (const content of ["Add the moon too", "Good idea"])
    expect(postsOf(service, content)).toMatchObject([{body: {askAgent: false}}]);
});
