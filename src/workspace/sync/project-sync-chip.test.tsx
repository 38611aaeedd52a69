import {expect, test} from "vitest";
import {page, userEvent} from "vitest/browser";
import {testParticipant, testSyncStatus} from "#src/lib/workspace/sync/testing/statuses.ts";
import {type FakeRoutes, fakeService} from "#src/testing/fake-service.ts";
import {renderSignedIn} from "#src/testing/render-signed-in.tsx";
import {ProjectSyncSection} from "./project-sync-chip.tsx";

const SYNC = "GET /tobble/projects/r/sync";

test("keeps the last observation when a refresh is invalid, and hides once the project is unlinked", async () => {
  const routes: FakeRoutes = {
    [SYNC]: testSyncStatus({participants: [testParticipant({state: "checks-failed"})]}),
  };
  fakeService(routes);
  await renderSignedIn(<ProjectSyncSection accountId="ada" projectId="r" />);
  const chip = page.getByRole("button", {name: /^Project agents: /});
  await expect.element(chip).toMatchTextContent("1 needs attention");

  routes[SYNC] = {linked: "yes"};
  await chip.click();
  await expect.element(chip).toMatchTextContent("main · sync status unavailable");
  const agent = page.getByRole("listitem");
  await expect.element(agent).toMatchTextContent("Last observed: 2 ahead · 0 behind main · abcdef0");
  await expect.element(agent).toMatchTextContent("Checks failed when last reported");
  await userEvent.keyboard("{Escape}");
  await expect.element(chip).toHaveFocus();

  routes[SYNC] = testSyncStatus({linked: false});
  await chip.click();
  await expect.element(chip).not.toBeInTheDocument();
});
