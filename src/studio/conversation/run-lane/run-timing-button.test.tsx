import {expect, test} from "vitest";
import {page, userEvent} from "vitest/browser";
import {fakeService} from "#src/testing/fake-service.ts";
import {testMessage} from "#src/testing/records.ts";
import {renderConversation} from "../testing/render-conversation.tsx";

test("shows an operator the timing of a run, also from a summary without phases", async () => {
  fakeService({
    "GET /account/operator": {traces: true},
    "GET /operator/run-traces": {traces: [{runId: "m", summary: {totalMs: 12_000, requests: 1}}]},
  });
  await renderConversation([testMessage({content: "Hi", status: "error"})]);
  const button = page.getByRole("button", {name: "Run timing details"});
  await button.click();
  await expect
    .element(page.getByRole("dialog", {name: "Run timing details"}).getByText("Total 12s"))
    .toBeVisible();
  await expect.element(page.getByRole("button", {name: "Close run timing details"})).toHaveFocus();
  await userEvent.keyboard("{Escape}");
  await expect.element(button).toHaveFocus();
});
