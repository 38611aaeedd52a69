import {expect, test} from "vitest";
import type {StandInService} from "../standins/service/service.ts";
import {type Desktop, type DesktopOptions, launchDesktop} from "./support/desktop.ts";
import {programWithPage} from "./support/page-program.ts";
import {serviceEnvironment, startService} from "./support/service.ts";

/** Notes each sign-in link that the shell announces. */
const PAGE = `<!doctype html>
<script>
  document.title = new URLSearchParams(location.search).get("project") ?? "Lobby";
  const arrived = [];
  orbelle.onMagicLink(requestId => arrived.push(requestId));
</script>`;

async function start(service: StandInService, options: DesktopOptions = {}): Promise<Desktop> {
  return launchDesktop({
    storePhrase: "a key store of this test",
    serviceCertificate: service.certificate(),
    program: await programWithPage(PAGE),
    env: serviceEnvironment(service),
    ...options,
  });
}

const ask = async (desktop: Pick<Desktop, "window">, request: string) =>
  (await desktop.window()).evaluate(`orbelle.${request}`);
const arrived = async (desktop: Pick<Desktop, "window">) => (await desktop.window()).evaluate("arrived");

const mailedLink = (service: StandInService) => service.outbox.at(-1)?.link ?? "";

async function signIn(service: StandInService, desktop: Desktop): Promise<void> {
  await ask(desktop, "requestMagicLink('ada@lumora.test')");
  await desktop.launchAgain(mailedLink(service));
  await expect.poll(() => ask(desktop, "getPendingMagicLink()")).toMatchObject({ready: true});
  expect(await ask(desktop, "exchangeMagicLink()")).toMatchObject({
    status: "complete",
    user: {email: "ada@lumora.test"},
  });
}

/** What the windows show and where, the one in front first. */
const layout = async (desktop: Desktop) =>
  (await desktop.windows())
    .toSorted((one, other) => Number(other.isFocused) - Number(one.isFocused))
    .map(({title, bounds}) => ({title, bounds}));

test("after a sign-in by a mailed link, the next start brings account, projects and places back", async () => {
  const service = await startService();
  const desktop = await start(service);
  expect(await ask(desktop, "getAccountToken()")).toBeNull();
  await signIn(service, desktop);
  const token = await ask(desktop, "getAccountToken()");
  expect(token).toEqual(expect.any(String));
  expect(await ask(desktop, "getPendingMagicLink()")).toBeNull();

  await ask(desktop, "openProjectWindow('notes')");
  await desktop.window(({title}) => title === "notes");
  const [, notes] = await desktop.windows();
  await desktop.moveWindow(notes?.id ?? 0, {x: 120, y: 90, width: 900, height: 640});
  const before = await layout(desktop);
  await desktop.quit();
  expect(await desktop.waitForExit()).toBe(0);

  const again = await start(service, {home: desktop.home});
  await expect.poll(() => layout(again)).toEqual(before);
  expect(await ask(again, "getAccountToken()")).toBe(token);

  // A crash at any time loses neither.
  await again.kill();
  const third = await start(service, {home: desktop.home});
  await expect.poll(() => layout(third)).toEqual(before);
  expect(await ask(third, "getAccountToken()")).toBe(token);
  await third.quit();
  await third.waitForExit();

  const other = await startService();
  const elsewhere = await start(other, {home: desktop.home});
  expect(await ask(elsewhere, "getAccountToken()")).toBeNull();
});

test("a link is taken only for the request it answers, also when the program was started by it", async () => {
  const service = await startService();
  const desktop = await start(service);
  await ask(desktop, "requestMagicLink('ada@lumora.test')");
  const replaced = mailedLink(service);
  await ask(desktop, "requestMagicLink('ada@lumora.test')");
  await desktop.openUrl(replaced);
  await expect.poll(() => arrived(desktop)).toEqual([""]);
  expect(await ask(desktop, "exchangeMagicLink()")).toEqual({status: "pending"});
  await desktop.quit();
  await desktop.waitForExit();

  const again = await start(service, {home: desktop.home, args: [mailedLink(service)]});
  await expect.poll(() => arrived(again)).toEqual([expect.stringMatching(/^.{43}$/)]);
  expect(await ask(again, "exchangeMagicLink()")).toMatchObject({status: "complete"});
});

test("another account lives in a process of its own, which gets its own links and ends with the program", async () => {
  const service = await startService();
  const desktop = await start(service);
  await signIn(service, desktop);
  expect(await ask(desktop, "createAccountWindow()")).toEqual({windowId: "window-1"});
  const child = await desktop.accountWindow();
  expect(await ask(child, "getAccountWindowState()")).toEqual({
    windowId: "window-1",
    isPrimaryWindow: false,
    developmentMode: false,
    canUseTestAccounts: true,
  });
  expect(await ask(child, "getAccountToken()")).toBeNull();

  await ask(child, "requestMagicLink('bob@lumora.test')");
  await desktop.launchAgain(mailedLink(service));
  await expect.poll(() => arrived(child)).toEqual([expect.stringMatching(/^.{43}$/)]);
  expect(await ask(child, "exchangeMagicLink()")).toMatchObject({user: {email: "bob@lumora.test"}});
  expect(await arrived(desktop)).toHaveLength(1);

  await ask(desktop, "setWindowDevelopmentMode(true)");
  expect(await ask(desktop, "signInDevelopmentAccount(1)")).toEqual({openedWindow: true});
  const test = await desktop.accountWindow(1);
  await expect.poll(() => ask(test, "getAccountToken()")).toEqual(expect.any(String));

  await desktop.quit();
  expect(await desktop.waitForExit()).toBe(0);
});
