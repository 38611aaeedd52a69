/**
 * Measures the chats panel with many live messages, and a window in which thousands of strangers publish presence.
 *
 *   npm run bench -- people [--messages 3000] [--live 1000] [--strangers 3000]
 */
import {loadavg} from "node:os";
import {setTimeout as sleep} from "node:timers/promises";
import {parseArgs} from "node:util";
import type {Page} from "playwright-core";
import {Awareness, applyAwarenessUpdate, encodeAwarenessUpdate} from "y-protocols/awareness";
import * as Y from "yjs";
import {threads} from "#standins/service/conversation/threads.ts";
import {humanChat} from "#standins/service/people/human-chat.ts";
import {rooms} from "#standins/service/projects/rooms.ts";
import {createService} from "#standins/service/service.ts";
import {collaboration} from "#standins/service/workspace/collaboration.ts";
import {INTERFACE_FOLDER, launchChromiumFor, newProfile} from "../web-app.ts";
import {attachProbes, disableNetworkInspector} from "./support/conversation-probes.ts";

const {values} = parseArgs({
  options: {
    messages: {type: "string", default: "3000"},
    live: {type: "string", default: "1000"},
    strangers: {type: "string", default: "3000"},
  },
});
const REPEATS = 20;

const service = createService({interfaceFolder: INTERFACE_FOLDER});
await service.start();
const {core} = service;
const ada = service.signIn("ada@lumora.test", "Ada");
const grace = service.signIn("grace@lumora.test", "Grace");
const chrome = await launchChromiumFor(service);

async function openProject(name: string) {
  const room = rooms(core).create(ada.user, name);
  rooms(core).join(room, grace.user, "editor");
  const page = await (await newProfile(chrome, service, ada.token)).newPage();
  const probes = await attachProbes(page);
  await page.goto(`/?project=${room.id}`);
  await page.getByText("Live", {exact: true}).waitFor();
  await disableNetworkInspector(page);
  return {room, page, probes};
}

/** Polls an expression. `waitForFunction` needs `eval`, which the page's content security policy forbids. */
async function until(page: Page, condition: string): Promise<void> {
  while (!(await page.evaluate(condition))) await sleep(20);
}

const print = (name: string, ms: number) => console.log(`${name.padEnd(60)} ${ms.toFixed(1).padStart(6)} ms`);

/** Runs `step` a few times and prints the cost of one. */
async function report(
  name: string,
  {probes}: Awaited<ReturnType<typeof openProject>>,
  step: (index: number) => unknown,
): Promise<void> {
  const total = await probes.scriptAndLayoutMs(async () => {
    for (let index = 0; index < REPEATS; index++) {
      await step(index);
      await sleep(100);
    }
  });
  print(name, total / REPEATS);
}

async function measureChat(): Promise<void> {
  const project = await openProject("Chat");
  const {room, page, probes} = project;
  const {post} = humanChat(core);
  const channel = {kind: "project", id: room.id} as const;
  let posted = 0;
  const postMany = async (count: number) => {
    for (let index = 0; index < count; index++) {
      post(grace.user, channel, `Message ${++posted}: the tide turns at ${index % 24}:30, bring boots.`);
      if (index % 20 === 0) await sleep(1);
    }
  };
  const lastIsShown = () => until(page, `document.body.textContent.includes("Message ${posted}:")`);

  const toggle = page.locator(".human-chat-toggle");
  for (const count of [1, Number(values.messages)]) {
    await postMany(count);
    // The toast of the last one.
    await lastIsShown();
    const openMs = await probes.scriptAndLayoutMs(async () => {
      await toggle.click();
      await until(page, `document.querySelector("[role=log]")?.textContent.includes("Message ${posted}:")`);
      await sleep(1000);
    });
    print(`opening after ${count} messages`, openMs);
    if (count === 1) await toggle.click();
  }

  // In batches, because a window that falls behind reconnects and then reloads the newest page.
  for (let batch = 0; batch < Number(values.live) / 50; batch++) {
    await postMany(50);
    await lastIsShown();
  }
  await report(`one more message after ${values.live} live ones`, project, () => postMany(1));
  await page.locator("[role=log]").evaluate(log => log.scrollTo(0, 0));
  for (let batch = 0; batch < Number(values.live) / 50; batch++) {
    await postMany(50);
    await lastIsShown();
  }
  await report(`one more message after ${values.live} while scrolled up`, project, () => postMany(1));
  await page.close();
}

async function measurePresence(): Promise<void> {
  const project = await openProject("Presence");
  const {awareness} = await collaboration(core).documentOf(project.room);
  const strangers = new Awareness(new Y.Doc());
  const ids = Array.from({length: Number(values.strangers)}, (_, index) => index + 1);
  const view = {threadId: threads(core).list(project.room)[0]?.id ?? "", filePath: "", pane: "chat"};
  const publish = (clientIds: readonly number[], x: number) => {
    for (const id of clientIds) {
      const user = {id: `stranger-${id}`, name: `Stranger ${id}`};
      strangers.states.set(id, {user, view, typing: true, pointer: {...view, x, y: 0.5, at: Date.now()}});
      strangers.meta.set(id, {clock: (strangers.meta.get(id)?.clock ?? 0) + 1, lastUpdated: Date.now()});
    }
    applyAwarenessUpdate(awareness, encodeAwarenessUpdate(strangers, [...clientIds]), "benchmark");
  };
  await report("a stranger's pointer move", project, index => publish([1], index / 100));
  publish(ids, 0);
  await sleep(3000);
  const among = `${ids.length} strangers`;
  await report(`a pointer move among ${among}`, project, index => publish([1], index / 100));
  await report(`a pointer move of all ${among}`, project, index => publish(ids, index / 100));
  strangers.destroy();
  await project.page.close();
}

try {
  console.log(`load average ${loadavg()[0]?.toFixed(1)}`);
  await measurePresence();
  await measureChat();
} finally {
  await chrome.close();
  await service.stop();
}
