import type {Page} from "playwright-core";
import {expect, test} from "vitest";
import {accounts} from "#standins/service/accounts/accounts.ts";
import {messages, type StoredMessage} from "#standins/service/conversation/messages.ts";
import {sampleHistory} from "#standins/service/conversation/sample-history.ts";
import {threads} from "#standins/service/conversation/threads.ts";
import type {Room} from "#standins/service/projects/rooms.ts";
import type {StandInService} from "#standins/service/service.ts";
import {
  accessibilityViolations,
  messagesWith,
  openProjectInBrowser,
  openProjectOnDesktop,
  sendMessage,
  waitUntilLive,
} from "./support/studio.ts";

/** The room's first session and a sample history for it, which is not added yet. */
function historyFor({core}: StandInService, room: Room, count: number, imported = false) {
  const [thread] = threads(core).list(room);
  if (!thread) throw new Error("The project has no session.");
  const author = accounts(core).userFor("ada@lumora.test", "Ada");
  return {thread, history: sampleHistory({threadId: thread.id, author, count, endsAt: core.now(), imported})};
}

const SCROLLER = `document.querySelector(".transcript-scroller")`;
const scrollTo = (page: Page, top: string) =>
  page.evaluate(`(async scroller => {
    scroller.scrollTop = ${top};
    for (let frame = 0; frame < 5; frame++) await new Promise(requestAnimationFrame);
  })(${SCROLLER})`);

/** The first message that starts in the viewport, and its distance from the top of the window. */
const readingPlace = (page: Page) =>
  page.evaluate<{id: string; top: number}>(`{
    const visible = [...document.querySelectorAll(".message")].find(
      message => message.checkVisibility({contentVisibilityAuto: true}) && message.getBoundingClientRect().top > 150,
    );
    ({id: visible?.dataset.messageId, top: Math.round(visible?.getBoundingClientRect().top)});
  }`);

test("earlier messages of an imported session page in without moving the text", async () => {
  const {page} = await openProjectInBrowser({
    seed(service, room) {
      const {thread, history} = historyFor(service, room, 120, true);
      messages(service.core).importHistory(room, thread, history, 20);
    },
  });
  let gate = Promise.withResolvers<void>();
  await page.route(/\/messages\?before=/, route => gate.promise.then(() => route.continue()));

  // The first page loads as the top comes near, the second at the very top.
  for (const [top, total] of [
    ["300", 70],
    ["0", 120],
  ] as const) {
    await scrollTo(page, top);
    await page.getByText("Loading earlier messages…").waitFor({state: "attached"});
    const before = await readingPlace(page);
    // A later resize observer sees exactly what each frame paints.
    await page.evaluate(`{
      const message = document.querySelector('[data-message-id="${before.id}"]');
      const tops = (window.paintedTops = []);
      new ResizeObserver(() => tops.push(message.getBoundingClientRect().top)).observe(message.closest(".message-list"));
    }`);
    gate.resolve();
    await expect.poll(() => page.locator(".message").count()).toBe(total);
    const painted = await page.evaluate<number[]>("paintedTops");
    expect(painted.length).toBeGreaterThan(0);
    expect(painted.filter(at => Math.abs(at - before.top) > 1.5)).toEqual([]);
    gate = Promise.withResolvers();
  }
  expect(await page.locator(".earlier-messages").count()).toBe(0);
});

test("a long session reopens where it was read, and two members see each other's reactions", async () => {
  const {page, join} = await openProjectInBrowser({
    seed(service, room) {
      for (const message of historyFor(service, room, 400).history) messages(service.core).add(room, message);
    },
  });
  await scrollTo(page, "scroller.scrollHeight / 3");
  await expect.poll(() => page.evaluate("JSON.stringify(localStorage)")).toContain("anchorMessageId");
  await expect.poll(() => page.locator(".message").count()).toBe(400);
  const place = await readingPlace(page);
  await page.reload();
  await waitUntilLive(page);
  await expect.poll(() => page.locator(".message").count()).toBe(400);
  const restored = await page.locator(`[data-message-id="${place.id}"]`).boundingBox();
  expect(Math.abs((restored?.y ?? 0) - place.top)).toBeLessThanOrEqual(2);

  const scroller = page.locator(".transcript-scroller");
  await scroller.press("Home");
  await expect.poll(() => page.evaluate(`${SCROLLER}.scrollTop`)).toBe(0);
  await scroller.press("End");
  const toEnd = `${SCROLLER}.scrollHeight - ${SCROLLER}.clientHeight - ${SCROLLER}.scrollTop`;
  await expect.poll(() => page.evaluate(toEnd)).toBeLessThan(1);

  const grace = await join("Grace");
  const latest = (member: Page) => member.locator(".message").last();
  await latest(grace).getByRole("button", {name: "Add reaction"}).click();
  await grace.getByRole("button", {name: "Celebrate"}).click();
  await latest(page).getByRole("button", {name: "Celebrate · Grace. Add your reaction."}).click();
  await latest(grace).getByRole("button", {name: "Celebrate · You, Ada. Remove your reaction."}).click();
  await latest(page).getByRole("button", {name: "Celebrate · You. Remove your reaction."}).waitFor();
});

const HOSTILE_REPLIES: readonly Partial<StoredMessage>[] = [
  {content: "x".repeat(100_000)},
  {content: `\`\`\`json\n${"[".repeat(100_000)}\n\`\`\``},
  {content: `${">".repeat(3000)} deep`},
  {
    content: "Broken steps",
    tools: [
      {
        id: "a",
        name: "bash",
        title: "bash",
        status: "complete",
        input: '{"command": ["rm',
        startedAt: "never",
      },
    ],
    agents: [
      {id: "x", parentId: "y", name: "X", status: "complete"},
      {id: "y", parentId: "x", name: "Y", status: "complete"},
    ],
  },
  {
    content:
      "<script>window.hacked = 1</script>\n\n<img src=x onerror='window.hacked = 1'> [Run](javascript:window.hacked=1)",
  },
];

test("in a desktop window: hostile content is inert, and both workers run under the security policy", async () => {
  const {page} = await openProjectOnDesktop({
    agentPace: 0.05,
    seed(service, room) {
      const [, reply] = historyFor(service, room, 2).history;
      for (const [index, hostile] of HOSTILE_REPLIES.entries())
        if (reply) messages(service.core).add(room, {...reply, id: `hostile-${index}`, ...hostile});
    },
  });
  await expect.poll(() => page.locator(".message").count()).toBe(HOSTILE_REPLIES.length);
  await page.getByText("Run", {exact: true}).click();
  expect(await page.evaluate("window.hacked")).toBeUndefined();
  expect(await page.evaluate(`${SCROLLER}.scrollWidth - ${SCROLLER}.clientWidth`)).toBe(0);
  expect(await page.getByText("could not be displayed").count()).toBe(0);

  // Without this, a markdown worker that fails would go unnoticed, because the main thread takes over.
  await page.evaluate(`{
    window.parsedInWorker = 0;
    window.Worker = class extends Worker {
      constructor(...args) {
        super(...args);
        this.addEventListener("message", ({data}) => data.blocks && parsedInWorker++);
      }
    };
  }`);
  await sendMessage(page, "/long 45");
  await expect.poll(() => page.evaluate("parsedInWorker")).toBeGreaterThan(0);
  await page.locator(".run-status-lane[data-phase=working]").waitFor({state: "detached"});
  await sendMessage(page, "```ts\nconst answer: number = 42;\n```");
  await messagesWith(page, "user", "const answer").locator("code[data-highlighted]").waitFor();
});

test("a conversation has no accessibility violations", async () => {
  const {page} = await openProjectInBrowser({
    seed(service, room) {
      for (const message of historyFor(service, room, 8).history) messages(service.core).add(room, message);
    },
  });
  await page.locator("code[data-highlighted]").waitFor({state: "attached"});
  // Authors choose their own heading levels.
  const violations = await accessibilityViolations(page);
  expect(violations.filter(line => !line.startsWith("heading-order:"))).toEqual([]);
});
