import {expect, test} from "vitest";
import {page} from "vitest/browser";
import {type FakeRoutes, fakeService} from "#src/testing/fake-service.ts";
import {renderSignedIn} from "#src/testing/render-signed-in.tsx";
import {KnowledgeActivityButton} from "./knowledge-activity-button.tsx";

const ROUTE = "GET /rooms/r/messages/m/knowledge";

test("retries after a failure, and loads the final record when the run ends", async () => {
  const routes: FakeRoutes = {[ROUTE]: 503};
  fakeService(routes);
  const button = (live: boolean) => <KnowledgeActivityButton roomId="r" runId="m" token="t" live={live} />;
  const screen = await renderSignedIn(button(false));
  const dialog = page.getByRole("dialog");
  await page.getByRole("button", {name: "Knowledge activity"}).click();
  await expect.element(page.getByRole("alert")).toMatchTextContent("Could not load knowledge activity.");

  routes[ROUTE] = {available: false};
  await page.getByRole("button", {name: "Retry"}).click();
  await screen.rerender(button(true));
  await expect.element(dialog).toMatchTextContent(/was not recorded for this run\.Updates while/);

  const events = [{op: "read", outcome: "success", count: 2, at: 12_345}];
  routes[ROUTE] = {available: true, activity: {offered: true, events, dropped: 0}};
  await screen.rerender(button(false));
  expect(dialog.element().textContent).not.toContain("Loading");
  await expect.element(dialog).toMatchTextContent("1 page read and 0 saved revisions recorded.");
  await expect
    .element(page.getByRole("listitem"))
    .toMatchTextContent(/12\.3s2 additional result references omitted/);
});
