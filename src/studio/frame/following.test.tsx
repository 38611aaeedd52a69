import {expect, onTestFinished, test, vi} from "vitest";
import {cdp, page, userEvent} from "vitest/browser";
import {REACTION_MS} from "#src/lib/focus.ts";
import {fakeService} from "#src/testing/fake-service.ts";
import {testMember, testModel, testThread, testUserMessage} from "#src/testing/records.ts";
import {renderInStudio} from "../testing/render-in-studio.tsx";
import {StudioLayout} from "./studio-layout.tsx";

test("what the user types while following a member goes to the session that they were looking at", async () => {
  const now = vi.spyOn(performance, "now").mockReturnValue(0);
  onTestFinished(() => now.mockRestore());
  const send = vi.fn(() => testUserMessage());
  fakeService({"POST /rooms/r/messages": send});
  const threads = ["a", "b", "c"].map(id => testThread({id}));
  const {studio, connection} = await renderInStudio(
    <StudioLayout hasRail={false} sidebar={null} header={null} tabs={null} />,
    {room: {threads, models: [testModel()]}},
  );
  onTestFinished(studio.watchFollowedMember());
  const shown = () => studio.state.get().threadId;
  const show = (threadId: string) =>
    connection.presence.set([
      {clientId: 2, user: testMember({id: "mira"}), view: {threadId, filePath: "", pane: "chat"}},
    ]);
  const field = page.getByRole("textbox");
  for (const threadId of ["b", "a"]) {
    studio.selectSession(threadId);
    await userEvent.fill(field, `Draft of ${threadId}`);
  }

  show("a");
  studio.followMember("mira");
  show("c");
  show("b");
  await expect.element(field).toHaveValue("Draft of b");
  await userEvent.keyboard("!{Enter}");
  await expect.poll(() => send.mock.calls).toMatchObject([[{threadId: "a", content: "Draft of a!"}]]);
  expect(shown()).toBe("a");

  // An input method sends no key before its text.
  show("a");
  studio.followMember("mira");
  show("b");
  await expect.element(field).toHaveValue("Draft of b");
  await cdp().send("Input.imeSetComposition", {text: "に", selectionStart: 1, selectionEnd: 1});
  await cdp().send("Input.insertText", {text: "日"});
  await expect.element(field).toHaveValue("日");
  expect(shown()).toBe("a");

  studio.followMember("mira");
  show("c");
  show("b");
  now.mockReturnValue(REACTION_MS);
  await userEvent.keyboard("!");
  await expect.element(field).toHaveValue("Draft of b!");
  show("a");
  expect(shown()).toBe("b");
});
