import type {Page} from "playwright-core";
import {expect, test} from "vitest";
import type {StandInService} from "#standins/service/service.ts";
import {type Desktop, type DesktopOptions, launchDesktop, signInDesktop} from "./support/desktop.ts";
import {programWithPage} from "./support/page-program.ts";
import {serviceEnvironment, startService} from "./support/service.ts";

const start = (service: StandInService, options: DesktopOptions = {}): Promise<Desktop> =>
  launchDesktop({
    storePhrase: "a key store of this test",
    serviceCertificate: service.certificate(),
    env: serviceEnvironment(service),
    ...options,
  });

/** Records magic link events and leaves everything else to the test. */
const PAGE = `<!doctype html>
<script>
  const arrived = [];
  orbelle.onMagicLink(requestId => arrived.push(requestId));
</script>`;

const startWithPage = async (service: StandInService, options: DesktopOptions = {}) =>
  start(service, {program: await programWithPage(PAGE), ...options});

const invoke = async (desktop: Pick<Desktop, "window">, request: string) =>
  (await desktop.window()).evaluate(`orbelle.${request}`);
const arrived = async (desktop: Pick<Desktop, "window">) => (await desktop.window()).evaluate("arrived");

const mailedLink = (service: StandInService) => service.outbox.at(-1)?.link ?? "";

async function signIn(service: StandInService, desktop: Desktop): Promise<void> {
  await invoke(desktop, "requestMagicLink('ada@lumora.test')");
  await desktop.launchAgain(mailedLink(service));
  await expect.poll(() => invoke(desktop, "getPendingMagicLink()")).toMatchObject({ready: true});
  expect(await invoke(desktop, "exchangeMagicLink()")).toMatchObject({
    status: "complete",
    user: {email: "ada@lumora.test"},
  });
}

async function createProject(page: Page, name: string): Promise<void> {
  await page.getByLabel("Project name").fill(name);
  await page.getByRole("button", {name: "Create project"}).click();
  await page.getByText("Live", {exact: true}).waitFor();
}

/** Window titles and bounds, focused window first. */
const layout = async (desktop: Desktop) =>
  (await desktop.windows())
    .toSorted((one, other) => Number(other.isFocused) - Number(one.isFocused))
    .map(({title, bounds}) => ({title, bounds}));

test("restores the account, projects and window layout on the next launch", async () => {
  const service = await startService();
  const desktop = await start(service);
  const page = await desktop.window();
  await page.getByLabel("Email address").fill("ada@lumora.test");
  await page.getByRole("button", {name: "Continue with email"}).click();
  await expect.poll(() => mailedLink(service)).not.toBe("");
  await desktop.launchAgain(mailedLink(service));
  await page.getByLabel("Your name").fill("Ada");
  await page.getByRole("button", {name: "Continue to projects"}).click();
  await createProject(page, "Tide tables");

  // A window opened for a missing project falls back to the Lobby.
  await invoke(desktop, "openProjectWindow('gone')");
  await createProject(await desktop.window(1), "High water");
  const [, second] = await desktop.windows();
  await desktop.moveWindow(second?.id ?? 0, {x: 120, y: 90, width: 900, height: 640});
  const before = await layout(desktop);
  expect(before.map(({title}) => title)).toEqual(["High water", "Tide tables"]);
  await desktop.quit();
  expect(await desktop.waitForExit()).toBe(0);

  const again = await start(service, {home: desktop.home});
  await expect.poll(() => layout(again)).toEqual(before);

  // The layout also survives a crash.
  await again.kill();
  const third = await start(service, {home: desktop.home});
  await expect.poll(() => layout(third)).toEqual(before);
  await third.quit();
  await third.waitForExit();

  const elsewhere = await start(await startService(), {home: desktop.home});
  await (await elsewhere.window()).getByText("Sign in to Lumora").waitFor();
});

test("a quit during a sign-out is carried out afterwards", async () => {
  const service = await startService();
  const desktop = await start(service);
  const page = await signInDesktop(service, desktop, "ada@lumora.test");
  await page.getByLabel("Your name").fill("Ada");
  await page.getByRole("button", {name: "Continue to projects"}).click();
  const [requested, response] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()];
  service.injectFault("POST", /sign-out/, {run: requested.resolve, delay: response.promise});
  await page.getByTitle("Your account").click();
  await page.getByRole("button", {name: "Sign out of Lumora"}).click();
  await requested.promise;
  await desktop.quit();
  expect(await desktop.windows()).toMatchObject([{isVisible: true}]);
  response.resolve();
  expect(await desktop.waitForExit()).toBe(0);
  await (await (await start(service, {home: desktop.home})).window())
    .getByText("Sign in to Lumora")
    .waitFor();
});

test("accepts a link only for the current request, including on a cold start", async () => {
  const service = await startService();
  const desktop = await startWithPage(service);
  await invoke(desktop, "requestMagicLink('ada@lumora.test')");
  const replaced = mailedLink(service);
  await invoke(desktop, "requestMagicLink('ada@lumora.test')");
  await desktop.openUrl(replaced);
  await expect.poll(() => arrived(desktop)).toEqual([""]);
  expect(await invoke(desktop, "exchangeMagicLink()")).toEqual({status: "pending"});
  await desktop.quit();
  await desktop.waitForExit();

  const again = await startWithPage(service, {home: desktop.home, args: [mailedLink(service)]});
  await expect.poll(() => arrived(again)).toEqual([expect.stringMatching(/^.{43}$/)]);
  expect(await invoke(again, "exchangeMagicLink()")).toMatchObject({status: "complete"});
});

test("an account window runs in its own process, receives its own links and quits with the app", async () => {
  const service = await startService();
  const desktop = await startWithPage(service);
  await signIn(service, desktop);
  expect(await invoke(desktop, "createAccountWindow()")).toEqual({windowId: "window-1"});
  const child = await desktop.accountWindow();
  expect(await invoke(child, "getAccountWindowState()")).toEqual({
    windowId: "window-1",
    isPrimaryWindow: false,
    developmentMode: false,
    canUseTestAccounts: true,
  });
  expect(await invoke(child, "getAccountToken()")).toBeNull();

  await invoke(child, "requestMagicLink('bob@lumora.test')");
  await desktop.launchAgain(mailedLink(service));
  await expect.poll(() => arrived(child)).toEqual([expect.stringMatching(/^.{43}$/)]);
  expect(await invoke(child, "exchangeMagicLink()")).toMatchObject({user: {email: "bob@lumora.test"}});
  expect(await arrived(desktop)).toHaveLength(1);

  await invoke(desktop, "setWindowDevelopmentMode(true)");
  expect(await invoke(desktop, "signInDevelopmentAccount(1)")).toEqual({openedWindow: true});
  const test = await desktop.accountWindow(1);
  await expect.poll(() => invoke(test, "getAccountToken()")).toEqual(expect.any(String));

  await desktop.quit();
  expect(await desktop.waitForExit()).toBe(0);
});

test("an account window that outlived a killed primary process does not block new ones", async () => {
  const service = await startService();
  const killed = await startWithPage(service);
  expect(await invoke(killed, "createAccountWindow()")).toEqual({windowId: "window-1"});
  const survivor = await killed.accountWindow();
  await killed.kill();

  const restarted = await startWithPage(service, {home: killed.home});
  expect(await invoke(restarted, "createAccountWindow()")).toEqual({windowId: "window-2"});
  expect(await invoke(survivor, "getAccountWindowState()")).toMatchObject({windowId: "window-1"});
});
