/*
 * Drives the studio in a real browser to check accessibility scans, keyboard focus and the
 * position of a chat toast. Each test starts its own example project and opens it as Ada, while
 * Mira's messages are posted straight into the service. The steps within a test build on each
 * other: a panel, draft or window size left by one step is the starting point of the next. Waits
 * stand before most checks, because the page reacts to input asynchronously.
 */
import type {Locator, Page} from "playwright-core";
import {expect, test} from "vitest";
import {friends} from "#standins/service/people/friends.ts";
import {humanChat} from "#standins/service/people/human-chat.ts";
import {
  accessibilityViolations,
  composerField,
  sendMessage,
  startExampleProject,
  unreachableControls,
  waitUntilLive,
} from "./support/studio.ts";

/**
 * Playwright ignores `exact` when the name is a pattern, so patterns carry their own anchors.
 * `first` avoids the error that an action on several matches would raise.
 */
const button = (page: Page, name: string | RegExp) => page.getByRole("button", {name, exact: true}).first();
/**
 * Matches only while `control` itself has the focus, so it times out if the focus ends up
 * elsewhere, even inside the control.
 */
const waitForFocus = (control: Locator) => control.and(control.page().locator(":focus")).waitFor();
const searchField = (page: Page) => page.getByRole("combobox", {name: "Search sessions and files"});

/** Presses Escape, and checks that it closes `layer` and moves the focus to `next`. */
async function escapeFrom(layer: Locator, next: Locator): Promise<void> {
  await layer.page().keyboard.press("Escape");
  await layer.waitFor({state: "hidden"});
  // Waits again after the layer is hidden, since the focus may move later than the layer
  // disappears.
  await waitForFocus(next);
}

/** Tabs once around `layer` in each direction, and checks that the focus never leaves it. */
async function expectFocusTrap(layer: Locator): Promise<void> {
  // Counts hidden and disabled controls too, so it can exceed the real number of tab stops, which
  // only adds presses. With 5 controls there are 6 presses in each direction, enough to pass the
  // last stop and wrap around.
  const stops = await layer.locator("a, button, input, select, textarea").count();
  for (const key of ["Tab", "Shift+Tab"])
    for (let count = 0; count <= stops; count++) {
      await layer.page().keyboard.press(key);
      // Looks for the focused element among the layer's descendants, so focus on the layer's own
      // element counts as 0 and fails.
      expect(await layer.locator(":focus").count(), `${key} number ${count + 1}`).toBe(1);
    }
}

test("the main screens have no accessibility violations", async () => {
  const {service, room, ada, mira, open} = await startExampleProject();
  friends(service.core).connect(ada.user, mira.user);
  humanChat(service.core).post(mira.user, {kind: "project", id: room.id}, "Eleven frogs tonight.");
  const page = await open(ada);
  const violations: string[] = [];
  // Scans only after `content` appears, as an earlier scan would judge a screen that is still
  // loading. Findings are collected under the screen's name and compared at the end, so one run
  // reports the problems of all screens it reaches.
  const audit = async (screen: string, content: Locator) => {
    await content.first().waitFor();
    for (const line of await accessibilityViolations(page)) violations.push(`${screen}: ${line}`);
    for (const line of await unreachableControls(page)) violations.push(`${screen}: ${line}`);
  };

  await button(page, "New session").click();
  await audit("new session", page.getByText("What are we building?"));
  await button(page, /^Model: /).click();
  await audit("model picker", page.getByRole("option"));
  // Closes the picker, so that the next message is written with the composer in reach again.
  await page.keyboard.press("Escape");

  await sendMessage(page, "/agents");
  await page.getByText("Completed").waitFor();
  await button(page, /^Activity/).click();
  await button(page, "Open browser").click();
  await page.locator(".party-toggle").click();
  await audit("timeline, preview and party", page.getByText("Let your party watch"));

  await page.locator(".human-chat-toggle").click();
  await page.getByRole("tab", {name: "Code"}).click();
  // Mira's message, posted before the page was opened, must be on screen for the scan to cover a
  // chat with content.
  await page.getByText("Eleven frogs tonight.").waitFor();
  await audit("editor and chat", page.locator(".cm-content"));
  await button(page, "Close chats").click();

  await sendMessage(page, "/questions");
  await button(page, "Knowledge").click();
  await button(page, "Counting rules").click();
  await button(page, "Send answer").waitFor();
  await audit("question and knowledge", page.getByText("Count an animal once a day."));

  await page.keyboard.press("Control+k");
  await audit("search", searchField(page));
  await page.getByRole("option", {name: /Pond API/}).click();
  // Selecting the search result changes the project. The title and the live connection are awaited
  // first, so that the next click does not land in the old project.
  await page.getByTitle("Back to your projects").getByText("Pond API").waitFor();
  await waitUntilLive(page);
  await button(page, "Open browser").click();
  await audit("repository", button(page, /^README\.md/));

  await page.getByTitle("Back to your projects").click();
  await audit("Lobby", button(page, /^Pond API/));
  await page.getByTitle("Your account").click();
  for (const tab of await page.getByRole("dialog").getByRole("tab").all()) {
    await tab.click();
    // The sign-out button shows that the dialog is ready; the tab's own text tells the findings of
    // the tabs apart.
    await audit(`account, ${await tab.textContent()}`, button(page, "Sign out of Lumora"));
  }
  // Must come last, because it ends the session that the other screens need.
  await button(page, "Sign out of Lumora").click();
  await audit("sign-in", button(page, "Continue with email"));

  expect(violations).toEqual([]);
});

test("Escape closes the innermost layer and returns the focus, and Tab stays inside modal layers", async () => {
  const {ada, open} = await startExampleProject();
  const page = await open(ada);
  const composer = composerField(page);
  const search = page.getByRole("dialog", {name: "Search this project"});
  const [partyToggle, party] = [page.locator(".party-toggle"), page.locator("#your-party")];
  const [chatToggle, chat] = [page.locator(".human-chat-toggle"), page.locator("#human-chat")];
  const chatField = page.locator("#human-chat-message");
  const openSearch = async () => {
    await page.keyboard.press("Control+k");
    await waitForFocus(searchField(page));
  };

  // Search, over a picker, beside the party panel.
  const modelButton = button(page, /^Model: /);
  const modelField = page.getByPlaceholder("Search models…");
  await partyToggle.press("Enter");
  await waitForFocus(party);
  await modelButton.press("Enter");
  await waitForFocus(modelField);
  await openSearch();
  await expectFocusTrap(search);
  // Layers close in the reverse of their opening order: search gives the focus back to the
  // picker's field, the picker to its button.
  await escapeFrom(search, modelField);
  await escapeFrom(modelField, modelButton);
  // The two Escapes before this were each used up by a layer on top, so the panel beside them must
  // still be open.
  expect(await party.isVisible()).toBe(true);
  await escapeFrom(party, partyToggle);

  // Search, over a dialog, beside the chat panel, which replaces the party panel.
  const account = page.getByRole("dialog", {name: "Your account"});
  await partyToggle.press("Enter");
  await chatToggle.press("Enter");
  // Waits until the party panel has left the page, not merely until the chat is shown.
  await party.waitFor({state: "detached"});
  await chatField.fill("Half a thought");
  await page.locator(".profile-row").press("Enter");
  await waitForFocus(page.getByLabel("Your name"));
  await openSearch();
  await escapeFrom(search, page.getByLabel("Your name"));
  await expectFocusTrap(account);
  await escapeFrom(account, page.locator(".profile-row"));

  // A menu closes alone, and the chat panel closes only from inside.
  await button(page, "Project menu").press("ArrowDown");
  await waitForFocus(page.getByRole("menu").locator("button").first());
  await escapeFrom(page.getByRole("menu"), button(page, "Project menu"));
  // Escape in the composer is outside the chat, so the chat must survive it. The next line would
  // time out on a missing field, and the draft is compared further down.
  await composer.press("Escape");
  await chatField.focus();
  await openSearch();
  await escapeFrom(search, chatField);
  expect(await chatField.inputValue()).toBe("Half a thought");
  await escapeFrom(chat, chatToggle);

  // An open picker follows its button when the layout changes.
  const more = button(page, "More message options");
  const options = page.locator(".picker:visible");
  await more.press("Enter");
  await page.setViewportSize({width: 900, height: 800});
  // This button belongs to the narrower layout, so its appearance shows that the change has taken
  // place before positions are measured.
  await button(page, "Open files and sessions").waitFor();
  await expect
    .poll(async () => {
      const [panel, anchor] = await Promise.all([options.boundingBox(), more.boundingBox()]);
      // The gap between the panel's lower edge and the button's upper edge. A panel at y = 300
      // with a height of 240 and a button at y = 548 give 8. While either has no box the result is
      // null, and the poll tries again.
      return panel && anchor && Math.round(anchor.y - panel.y - panel.height);
    })
    .toBe(8);
  await escapeFrom(options, more);

  // On a phone the panel is modal, and its toggle is in the closed drawer.
  const navigation = button(page, /^Open files and sessions/);
  await page.setViewportSize({width: 480, height: 800});
  await navigation.press("Enter");
  await partyToggle.press("Enter");
  await waitForFocus(party);
  await expectFocusTrap(party);
  // Gives search a known control to return the focus to when it closes.
  await button(page, "Close party").focus();
  await openSearch();
  await expectFocusTrap(search);
  await escapeFrom(search, button(page, "Close party"));
  await escapeFrom(party, navigation);
});

test("a chat toast leaves the header's buttons uncovered", async () => {
  const {service, room, ada, mira, open} = await startExampleProject();
  const page = await open(ada);
  const toast = page.locator(".chat-toast");
  // Checks a wide and a phone-sized window in the same page, so the toast may still be showing
  // when the second round starts.
  for (const width of [1265, 480]) {
    await page.setViewportSize({width, height: 800});
    await expect
      .poll(
        async () => {
          // Each message renews the toast, which would otherwise expire.
          humanChat(service.core).post(mira.user, {kind: "project", id: room.id}, "Eleven frogs tonight.");
          if (!(await toast.isVisible())) return false;
          const [cover, last] = await Promise.all([
            toast.boundingBox(),
            button(page, "Open browser").boundingBox(),
          ]);
          // The button's right edge must not pass the toast's left edge: 1000 + 40 = 1040 passes
          // for a toast at 1050. A missing box gives a value other than true, so the poll repeats.
          return cover && last && last.x + last.width <= cover.x;
        },
        {interval: 500},
      )
      .toBe(true);
  }
});
