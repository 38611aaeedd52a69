import {gzipSync} from "node:zlib";
import type {BrowserContext, Page} from "playwright-core";
import {expect, test} from "vitest";
import {accounts} from "#standins/service/accounts/accounts.ts";
import {rooms} from "#standins/service/projects/rooms.ts";
import type {StandInService} from "#standins/service/service.ts";
import {launchBrowsers, startWebService} from "./support/browser.ts";

const ELSEWHERE = /This link was opened in a different browser or app/;

async function start() {
  const service = await startWebService();
  service.signIn("ada@lumora.test", "Ada");
  return {service, newBrowser: await launchBrowsers(service)};
}

/** Requests a magic link and returns it. */
async function requestLink(service: StandInService, page: Page, email = "ada@lumora.test"): Promise<string> {
  await page.getByLabel("Email address").fill(email);
  await page.getByRole("button", {name: "Continue with email"}).click();
  await page.getByRole("heading", {name: "Check your inbox."}).waitFor();
  return service.outbox.at(-1)?.link ?? "";
}

async function openPage(browser: BrowserContext, address = "/"): Promise<Page> {
  const page = await browser.newPage();
  await page.goto(address);
  return page;
}

const projectList = (page: Page) => page.getByRole("heading", {name: "Your projects", exact: true}).waitFor();

test("the sign-in screen loads under 200 KB of gzipped script and has no animationiteration listener", async () => {
  const {newBrowser} = await start();
  const page = await (await newBrowser()).newPage();
  const scripts: Promise<Buffer>[] = [];
  page.on("response", response => {
    if (response.request().resourceType() === "script") scripts.push(response.body());
  });
  await page.goto("/", {waitUntil: "networkidle"});
  await page.getByLabel("Email address").waitFor();
  const sizes = (await Promise.all(scripts)).map(script => gzipSync(script).length);
  const total = sizes.reduce((sum, size) => sum + size, 0);
  expect(total).toBeGreaterThan(0);
  expect(total).toBeLessThan(200_000);

  // An `animationiteration` listener would wake the main thread on every loop of an animation.
  const session = await page.context().newCDPSession(page);
  const {result} = await session.send("Runtime.evaluate", {expression: "document.getElementById('root')"});
  const {listeners} = await session.send("DOMDebugger.getEventListeners", {objectId: result.objectId ?? ""});
  const types = listeners.map(({type}) => type);
  expect(types).toContain("animationend");
  expect(types).not.toContain("animationiteration");
});

test("a new user signs in through a link in the same tab and stays signed in after a reload", async () => {
  const {service, newBrowser} = await start();
  const page = await openPage(await newBrowser());
  await page.goto(await requestLink(service, page, "grace@lumora.test"));
  await page.getByLabel("Your name").fill("Grace");
  await page.getByRole("button", {name: "Continue to projects"}).click();
  await projectList(page);
  expect(new URL(page.url()).hash).toBe("");
  await page.reload();
  await projectList(page);
});

test("a link opened in another tab signs in both tabs, and reopening it is harmless", async () => {
  const {service, newBrowser} = await start();
  const browser = await newBrowser();
  const requester = await openPage(browser);
  const link = await requestLink(service, requester);
  const opened = await openPage(browser, link);
  await Promise.all([projectList(requester), projectList(opened)]);
  const exchanges = service.requests.filter(({path}) => path.endsWith("/magic-link/exchange"));
  expect(exchanges.map(({status}) => status)).toEqual([200]);

  await projectList(await openPage(browser, link));
});

test("a link opened in another browser shows a hint and still works in the original one", async () => {
  const {service, newBrowser} = await start();
  const requester = await openPage(await newBrowser());
  const link = await requestLink(service, requester);
  const other = await openPage(await newBrowser(), link);
  await other.getByText(ELSEWHERE).waitFor();
  await requester.goto(link);
  await projectList(requester);
});

test("rejects a superseded link and accepts the new one", async () => {
  const {service, newBrowser} = await start();
  const page = await openPage(await newBrowser());
  const wrong = await requestLink(service, page, "adda@lumora.test");
  await page.getByRole("button", {name: "Change email"}).click();
  const right = await requestLink(service, page);
  await page.goto(wrong);
  await page.getByRole("alert").waitFor();
  await page.goto(right);
  await projectList(page);
});

test("an invitation link survives sign-in, with its code in the path or in the fragment", async () => {
  const {service, newBrowser} = await start();
  const projects = rooms(service.core);
  const host = accounts(service.core).userFor("mira@lumora.test", "Mira");
  const {inviteCode} = projects.create(host, "Pond life");
  for (const path of [`/join/${inviteCode}`, `/join#invite=${inviteCode}`]) {
    const page = await openPage(await newBrowser(), path);
    await page.getByText("You’re invited to Pond life.").waitFor();
    await page.goto(await requestLink(service, page));
    await page.getByRole("heading", {name: "Join Pond life"}).waitFor();
    await page.getByRole("button", {name: "Join the project"}).click();
    await page.getByTitle("Back to your projects").getByText("Pond life").waitFor();
    expect(new URL(page.url()).pathname).toBe("/");
  }
});
