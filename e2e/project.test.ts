import {expect, test} from "vitest";
import {rooms} from "#standins/service/projects/rooms.ts";
import {launchBrowsers, startWebService} from "./support/browser.ts";

const RECONNECTING = "Shared files reconnecting…";

/** Opens a newly created project in a page with a controllable clock. */
async function openProject() {
  const service = await startWebService();
  const {token, user} = service.signIn("ada@lumora.test", "Ada");
  const newBrowser = await launchBrowsers(service);
  const page = await (await newBrowser(token)).newPage();
  await page.clock.install();
  await page.goto("/");
  await page.getByLabel("Project name").fill("Tide tables");
  await page.getByRole("button", {name: "Create project"}).click();
  await page.getByRole("button", {name: /^Tide tables/}).waitFor();
  const [room] = rooms(service.core).all();
  if (!room) throw new Error("The service has no project.");
  return {service, user, page, room, live: page.getByText("Live", {exact: true})};
}

test("reconnects after a service restart and catches up on missed changes", async () => {
  const {service, page, room, live} = await openProject();
  await live.waitFor();
  await service.stop();
  await live.waitFor({state: "detached"});
  room.name = "High water";
  rooms(service.core).notifyChanged(room);
  await service.start();
  await page.clock.fastForward(10_000);
  await live.waitFor();
  await page.getByRole("button", {name: "High water"}).waitFor();

  await page.reload();
  await page.getByRole("button", {name: "High water"}).waitFor();
});

test("a member who loses access sees a notice, and the project leaves the Lobby", async () => {
  const {service, user, page, room, live} = await openProject();
  await live.waitFor();
  rooms(service.core).remove(room, user.id);
  await page.clock.fastForward(5_000);
  await page.getByText(/You no longer have access to this project/).waitFor();
  await page.getByTitle("Back to your projects").click();
  await page.getByText("Your first project starts here").waitFor();
});

test("retries an unresponsive collaboration server until it responds", async () => {
  const {service, page, live} = await openProject();
  await live.waitFor();
  service.setCollaborationResponsive(false);
  service.dropConnections();
  await page.getByText(RECONNECTING).waitFor();
  await page.clock.fastForward(15_000);
  expect(await live.count()).toBe(0);
  service.setCollaborationResponsive(true);
  await page.clock.fastForward(60_000);
  await live.waitFor();
});

test("returns to the Lobby while offline after a reload inside a project", async () => {
  const {page, live} = await openProject();
  await live.waitFor();
  await page.reload({waitUntil: "networkidle"});
  await live.waitFor();
  await page.context().setOffline(true);
  await page.getByTitle("Back to your projects").click();
  await page.getByRole("heading", {name: "Your projects", exact: true}).waitFor();
});

test("recovers from a screen that failed to load once the network is back", async () => {
  const {page, live} = await openProject();
  await live.waitFor();
  await page.route("**/lobby-*", route => route.abort("internetdisconnected"));
  await page.reload();
  await live.waitFor();
  await page.context().setOffline(true);
  await page.getByTitle("Back to your projects").click();
  await page.getByRole("heading", {name: "This screen didn’t open."}).waitFor();
  await page.unrouteAll();
  await page.context().setOffline(false);
  await page.getByRole("heading", {name: "Your projects", exact: true}).waitFor();
});
