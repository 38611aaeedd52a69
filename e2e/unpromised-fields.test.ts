/*
 * Walks through the main screens in a browser while the service leaves out, nulls or retypes the
 * fields that it does not promise. `start` fills the service with two befriended accounts, their
 * projects and enough content for each screen, and the test then signs in as Ada by email and uses
 * that content. It runs once for each of the three modes. The steps build on each other in one
 * page, so a screen that breaks also stops those after it.
 */
import type {Page} from "playwright-core";
import {expect, test} from "vitest";
import {accounts} from "#standins/service/accounts/accounts.ts";
import {messages} from "#standins/service/conversation/messages.ts";
import {sampleHistory} from "#standins/service/conversation/sample-history.ts";
import {threads} from "#standins/service/conversation/threads.ts";
import {API_PAGES, seedKnowledge} from "#standins/service/examples/example-knowledge.ts";
import type {UnpromisedFields} from "#standins/service/http/unpromised-fields.ts";
import {friends} from "#standins/service/people/friends.ts";
import {humanChat} from "#standins/service/people/human-chat.ts";
import {rooms} from "#standins/service/projects/rooms.ts";
import {repositories, repositoryFile} from "#standins/service/workspace/repositories.ts";
import {launchBrowsers, startWebService} from "./support/browser.ts";
import {messagesWith, sendMessage, waitUntilLive} from "./support/studio.ts";

/**
 * Playwright ignores `exact` when the name is a regular expression, so patterns such as `/Mira/`
 * still match part of a name.
 */
const button = (page: Page, name: string | RegExp) => page.getByRole("button", {name, exact: true});
const shown = (page: Page, text: string | RegExp) => page.getByText(text, {exact: true}).first().waitFor();

/** Ada's project with a repository, knowledge and an imported session, and her friend Mira's project. */
async function start(unpromisedFields: UnpromisedFields) {
  const service = await startWebService({unpromisedFields});
  const {core} = service;
  const [ada, mira] = ["Ada", "Mira"].map(name =>
    accounts(core).userFor(`${name.toLowerCase()}@lumora.test`, name),
  );
  if (!ada || !mira) throw new Error("The accounts were not created.");
  friends(core).connect(ada, mira);
  // Ada is not a member of this project. She reaches it through "Your party" and gets the
  // read-only live view.
  rooms(core).create(mira, "Pond log").visible = true;
  const room = rooms(core).create(ada, "Tide tables");
  repositories(core).create(room, [repositoryFile("notes.txt", "High tide at six.")]);
  seedKnowledge(core, room, API_PAGES);
  const thread = threads(core).create(room, ada, "Imported");
  // The history has 60 messages and is imported with 20 as the last argument. The test finds 20 on
  // opening the session and all 60 after loading earlier ones once.
  const history = sampleHistory({
    threadId: thread.id,
    author: ada,
    count: 60,
    endsAt: core.now(),
    imported: true,
  });
  messages(core).importHistory(room, thread, history, 20);
  // Posted before Ada signs in, so her chat already has a message that her answer must follow.
  humanChat(core).post(mira, {kind: "friend", id: ada.id}, "Is the tide in?");
  return service;
}

test.each<UnpromisedFields>(["absent", "null", "retyped"])(
  "the main screens work with a service whose unpromised fields are %s",
  async unpromisedFields => {
    const service = await start(unpromisedFields);
    // No token is passed to the new browser, so it starts signed out and the email sign-in is
    // tested too.
    const page = await (await (await launchBrowsers(service))()).newPage();
    await page.goto("/");
    await page.getByLabel("Email address").fill("ada@lumora.test");
    await button(page, "Continue with email").click();
    // Waits for the confirmation before the newest link is taken from the outbox.
    await page.getByRole("heading", {name: "Check your inbox."}).waitFor();
    await page.goto(service.outbox.at(-1)?.link ?? "");

    await button(page, /^Tide tables/).click();
    await waitUntilLive(page);
    await button(page, "Imported").click();
    await expect.poll(() => page.locator(".message").count()).toBe(20);
    // Dispatches the event directly, without the scrolling and the checks for visibility and
    // stability that Playwright does for a normal click.
    await button(page, "Load earlier messages").dispatchEvent("click");
    await expect.poll(() => page.locator(".message").count()).toBe(60);

    await page.getByRole("navigation", {name: "Sessions"}).getByText("New session").click();
    // `sendMessage` returns when the send has ended, which says nothing about the reply, so that
    // is awaited separately.
    await sendMessage(page, "When is high tide?");
    await messagesWith(page, "assistant", "You wrote: “When is high tide?”").waitFor();
    // Makes the service's assistant ask a question with options. The reply quotes the chosen one,
    // which shows that the answer arrived.
    await sendMessage(page, "/question");
    await page.getByRole("radio", {name: /Warm/}).check();
    await button(page, "Send answer").click();
    await messagesWith(page, "assistant", "You chose “Warm”.").waitFor();
    await button(page, "More message options").click();
    await button(page, /^Session usage/).click();
    await shown(page, "Context window");
    await page.keyboard.press("Escape");
    await button(page, /^Model: /).click();
    // The second dot is not escaped, so a space or a hyphen before "sol" matches as well.
    await page.getByRole("option", {name: /5\.6.sol/i}).waitFor();
    await page.keyboard.press("Escape");

    await button(page, "Open browser").click();
    await page.getByLabel("Edit notes.txt").fill("High tide at seven.");
    await button(page, "Save").click();
    await shown(page, "notes.txt saved.");

    await button(page, "Knowledge").click();
    await page.getByRole("navigation", {name: "Knowledge pages"}).getByText("Architecture").click();
    await button(page, "Edit").click();
    await page.getByLabel("Page content").fill("Tides are measured at the pier.");
    await button(page, "Save").click();
    await shown(page, "Page saved.");
    await button(page, "History").click();
    // Saving the edit has kept the earlier text as a revision that can be opened. The restore
    // button is awaited but not pressed, so the page keeps its new content.
    await button(page, /^Revision 1/).click();
    await button(page, "Restore revision 1").waitFor();
    await page.keyboard.press("Escape");

    await button(page, "Your party").click();
    await button(page, /^Pond log/).click();
    await shown(page, "Live view · read-only");
    await button(page, /^Chats/).click();
    await button(page, "People").click();
    await button(page, /Mira/).click();
    await page.locator("#human-chat-message").fill("Not yet");
    await page.keyboard.press("Enter");
    // Pending messages are left out, so the answer counts only once it is no longer waiting to be
    // sent. The list must hold both texts in this order.
    await expect
      .poll(() => page.locator(".chat-message:not(.pending) .chat-message-text").allTextContents())
      .toEqual(["Is the tide in?", "Not yet"]);
  },
);
