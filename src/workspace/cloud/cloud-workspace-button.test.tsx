import {expect, test} from "vitest";
import {page} from "vitest/browser";
import {type FakeRoutes, fakeService} from "#src/testing/fake-service.ts";
import {renderSignedIn} from "#src/testing/render-signed-in.tsx";
import {CloudWorkspaceSection} from "./cloud-workspace-button.tsx";

const STATUS = "GET /rooms/r/cloud-workspace";
const ACTION = "POST /rooms/r/cloud-workspace/w/actions";
const READY = {id: "w", revision: 4, state: "ready", projectRevision: 1};

const button = (name: string) => page.getByRole("button", {name, exact: true});

async function openDialog(workspace: object, status = {}) {
  const routes: FakeRoutes = {[STATUS]: {enabled: false, idleMinutes: 30, workspace, ...status}};
  fakeService(routes);
  await renderSignedIn(<CloudWorkspaceSection accountId="ada" projectId="r" projectRevision={1} />);
  await button("Your cloud workspace").click();
  return routes;
}

test("an unconfirmed action is repeated unchanged, and an older poll cannot undo its result", async () => {
  const routes = await openDialog(READY);
  const bodies: unknown[] = [];
  routes[ACTION] = body => (bodies.push(body) === 1 ? 503 : {...READY, revision: 5, state: "saving"});
  await button("Save and suspend").click();
  await expect.element(button("Delete workspace")).not.toBeInTheDocument();
  await button("Retry the same request").click();
  await expect.element(page.getByText("Saving your workspace")).toBeVisible();
  expect(bodies[0]).toEqual({requestId: expect.any(String), expectedRevision: 4, action: "suspend"});
  expect(bodies[1]).toEqual(bodies[0]);

  routes[STATUS] = {enabled: true, idleMinutes: 45, workspace: READY};
  await expect.element(page.getByText(/after 45 minutes/)).toBeVisible();
  await expect.element(page.getByText("Saving your workspace")).toBeVisible();
});

test("a refused action shows the service's message and reloads the state", async () => {
  const routes = await openDialog(READY);
  routes[ACTION] = () => {
    routes[STATUS] = {enabled: true, idleMinutes: 30, workspace: {...READY, revision: 6, state: "suspended"}};
    return Response.json({error: "It changed."}, {status: 409});
  };
  await button("Delete workspace").click();
  await button("Delete computer and saved work").click();
  await expect.element(button("Reopen project snapshot")).toBeEnabled();
  await expect.element(page.getByText("Computer stopped before saving")).toBeVisible();
  await expect.element(page.getByRole("alert")).toHaveTextContent("It changed.");
});

test("a workspace at its limit of saves explains the pause instead of the export", async () => {
  const retention = {heldCheckpoints: 3, checkpointLimit: 3, pendingCleanup: 1, retainCheckpoints: 2};
  await openDialog(
    {...READY, state: "suspended", retention},
    {export: {enabled: false, reason: "No export."}},
  );
  await expect.element(page.getByText(/limit of 3 saves\. 1 older save is awaiting/)).toBeVisible();
  await expect.element(page.getByText("No export.")).not.toBeInTheDocument();
});
