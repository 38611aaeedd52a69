/**
 * Keeps two members working in five projects while the service restarts twice, then checks for errors, lost or
 * doubled messages, and leaks.
 *
 *   npm run bench -- soak [--minutes 10]
 */
import {loadavg} from "node:os";
import {setTimeout as sleep} from "node:timers/promises";
import {parseArgs} from "node:util";
import type {Page} from "playwright-core";
import {messages} from "#standins/service/conversation/messages.ts";
import {threads} from "#standins/service/conversation/threads.ts";
import {humanChat} from "#standins/service/people/human-chat.ts";
import {type Room, rooms} from "#standins/service/projects/rooms.ts";
import {createService} from "#standins/service/service.ts";
import {collaboration} from "#standins/service/workspace/collaboration.ts";
import {INTERFACE_FOLDER, launchChromiumFor, newProfile} from "../web-app.ts";
import {attachLeakProbes, type ResourceCounts, waitForTimers} from "./support/leak-probes.ts";

/** How far a count may rise: pollers are caught at different phases, and the JIT keeps compiling. */
const TOLERANCE: ResourceCounts = {heapMb: 5, listeners: 5, timers: 3, sockets: 0};
/** A member who leaves a project during a completion check misses its end event, and the mark expires instead. */
const COMPLETION_MARK_MS = 120_000;

const {values} = parseArgs({options: {minutes: {type: "string", default: "10"}}});
const durationMs = Number(values.minutes) * 60_000;

const service = createService({interfaceFolder: INTERFACE_FOLDER, agentPace: 0.3});
await service.start();
const {core} = service;
const ada = service.signIn("ada@lumora.test", "Ada");
const grace = service.signIn("grace@lumora.test", "Grace");

async function createProject(name: string): Promise<Room> {
  const room = rooms(core).create(ada.user, name);
  rooms(core).join(room, grace.user, "editor");
  threads(core).create(room, grace.user, "Grace’s session");
  Object.assign(threads(core).list(room)[0] ?? {}, {title: "Ada’s session", titlePending: false});
  await collaboration(core).writeFile(room, "index.html", "<h1>Notes</h1>\n");
  return room;
}

const projects = await Promise.all(["Pond", "Reef", "Tide", "Kelp", "Cove"].map(createProject));
// Stays empty, so that both samples are taken on the same content.
const idleProject = await createProject("Idle");
const browser = await launchChromiumFor(service);
const errors: string[] = [];
const sent: {readonly room: Room; readonly text: string}[] = [];

async function signInMember({token, user}: typeof ada) {
  const page = await (
    await newProfile(browser, service, token, {viewport: {width: 1700, height: 900}})
  ).newPage();
  page.on("pageerror", error => errors.push(`${user.name}: ${error.stack}`));
  const countResources = await attachLeakProbes(page);
  await page.goto(`/?project=${idleProject.id}`);
  await page.getByRole("button", {name: /^Chats/}).click();
  return {name: user.name, page, countResources};
}
type Member = Awaited<ReturnType<typeof signInMember>>;

async function switchTo(page: Page, room: Room): Promise<void> {
  await page.locator(`.rail-item[aria-label^="${room.name}"]`).click();
  await page.locator(`.rail-item[aria-current][aria-label^="${room.name}"]`).waitFor();
  await page.getByText("Live", {exact: true}).waitFor();
}

/** Sends like a user would: if the draft comes back after a failure, presses Send again. */
async function askAgent(page: Page, text: string): Promise<void> {
  const field = page.locator("#composer:enabled");
  await field.fill(text);
  do await page.locator(".composer-send:enabled").click();
  while ((await field.inputValue()) !== "");
  await page.locator(".assistant-message").last().filter({hasText: text}).getByText("Completed").waitFor();
}

async function edit(page: Page, text: string): Promise<void> {
  const open = page.getByRole("button", {name: "Open browser"});
  if (await open.isVisible()) await open.click();
  await page.getByRole("tab", {name: "Code"}).click();
  await page.getByText("Shared editing connected").waitFor();
  await page.getByLabel("Edit index.html").press("Control+End");
  await page.keyboard.insertText(`${text}\n`);
}

async function chat(page: Page, text: string): Promise<void> {
  await page.getByPlaceholder("Say something human…").fill(text);
  await page.getByRole("button", {name: "Send message", exact: true}).click();
}

async function work({name, page}: Member, room: Room, round: number): Promise<void> {
  const text = `${name} in round ${round}.`;
  sent.push({room, text});
  await switchTo(page, room);
  await page.getByRole("button", {name: new RegExp(`^${name}’s session`)}).click();
  await chat(page, text);
  await askAgent(page, text);
  await edit(page, text);
}

const members = [await signInMember(ada), await signInMember(grace)];
let rounds = 0;
async function playRound(): Promise<void> {
  const room = projects[rounds++ % projects.length] ?? idleProject;
  await Promise.all(members.map(member => work(member, room, rounds)));
}

const sample = () =>
  Promise.all(
    members.map(async ({page, countResources}) => {
      await switchTo(page, idleProject);
      // Lets toasts, typing marks and closing sockets end.
      await sleep(12_000);
      await waitForTimers(page, COMPLETION_MARK_MS);
      return countResources();
    }),
  );

let failed = false;
function report(passed: boolean, text: string): void {
  failed ||= !passed;
  console.log(`${passed ? "ok    " : "MISSED"} ${text}`);
}

async function checkDelivery(): Promise<void> {
  const wrong: string[] = [];
  for (const room of projects) {
    const file = (await collaboration(core).readFiles(room))["index.html"] ?? "";
    const asked = messages(core)
      .list(room)
      .filter(({role}) => role === "user");
    const copies = {
      session: asked.map(({content}) => content),
      file: file.split("\n"),
      chat: humanChat(core)
        .list(ada.user, {kind: "project", id: room.id})
        .map(({content}) => content),
    };
    for (const {text} of sent.filter(entry => entry.room === room))
      for (const [place, texts] of Object.entries(copies)) {
        const count = texts.filter(other => other === text).length;
        if (count !== 1) wrong.push(`"${text}" is ${count} times in ${room.name}’s ${place}`);
      }
  }
  report(
    wrong.length === 0,
    `${sent.length} each of messages, edits and chats arrived once ${wrong.join("; ")}`,
  );
}

try {
  // Two visits to every project load all lazy code before the first sample.
  while (rounds < 2 * projects.length) await playRound();
  const before = await sample();

  const endsAt = performance.now() + durationMs;
  const restarts = Promise.all(
    [1, 2].map(third => sleep((durationMs * third) / 3).then(() => service.restart())),
  );
  while (performance.now() < endsAt) await playRound();
  await restarts;
  const after = await sample();

  console.log(`${rounds} rounds, load average ${loadavg()[0]?.toFixed(1)}`);
  report(errors.length === 0, `${errors.length} uncaught errors ${errors.join("\n")}`);
  await checkDelivery();
  for (const [index, {name}] of members.entries()) {
    for (const key of ["heapMb", "listeners", "timers", "sockets"] as const) {
      const [from = 0, to = 0] = [before[index]?.[key], after[index]?.[key]];
      report(to - from <= TOLERANCE[key], `${name}: ${key} ${from} → ${to} (at most +${TOLERANCE[key]})`);
    }
    console.log(
      `       timer delays in ms: ${before[index]?.timerDelaysMs} → ${after[index]?.timerDelaysMs}`,
    );
  }
} finally {
  await browser.close();
  await service.stop();
}
process.exitCode = failed ? 1 : 0;
