import {mkdirSync, writeFileSync} from "node:fs";
import {join} from "node:path";
import {pathToFileURL} from "node:url";
import {expect, test} from "vitest";
import {testFolder} from "#shell/files/testing/temporary-folder.ts";
import {launchDesktop} from "./support/desktop.ts";

test("the program opens a window with the interface, and a quit ends all of it", async () => {
  const desktop = await launchDesktop();
  const page = await desktop.window();
  const [window, ...others] = await desktop.windows();
  expect([window?.address, others]).toEqual(["kivoapp://app/index.html", []]);

  const headers = await page.evaluate(
    "fetch(location.href).then(({headers}) => Object.fromEntries(headers))",
  );
  expect(headers).toMatchObject({
    "cache-control": "no-store",
    "x-content-type-options": "nosniff",
    "content-security-policy": expect.stringContaining(
      "connect-src 'self' https://studio.lumora.example wss://studio.lumora.example wss://studio.lumora.example/collaboration;",
    ),
  });
  expect(await page.evaluate("[orbelle.platform, orbelle.serverUrl, orbelle.isAccountWindowChild]")).toEqual([
    process.platform,
    "https://studio.lumora.example",
    false,
  ]);
  expect(await page.evaluate("orbelle.windows()")).toEqual({count: 0, claims: []});

  // A page inside the page, such as a preview of what an agent built, has no way into the shell.
  await page.evaluate(`new Promise(loaded => {
    const frame = document.createElement("iframe");
    frame.src = "/index.html?embedded";
    frame.onload = () => loaded();
    document.body.append(frame);
  })`);
  const embedded = "kivoapp://app/index.html?embedded";
  await expect(desktop.invokeFrom(window?.id ?? 0, embedded, "kivo:account:get")).rejects.toThrow(
    "Untrusted window",
  );

  await desktop.quit();
  expect(await desktop.waitForExit()).toBe(0);
  expect(desktop.output()).toBe("");
});

test("files copied in the file manager reach the page, and the menu does too", async () => {
  const desktop = await launchDesktop();
  const page = await desktop.window();
  const file = join(testFolder(), "notes.txt");
  writeFileSync(file, "from the file manager");
  await desktop.setClipboard({"public.file-url": pathToFileURL(file).href});
  const read =
    "orbelle.readClipboardFiles().then(([file]) => [file.name, new TextDecoder().decode(file.bytes)])";
  expect(await page.evaluate(read)).toEqual(["notes.txt", "from the file manager"]);

  // What a page copies is text, whatever it says, and never leads to a file.
  await page.evaluate(`orbelle.copyText("${pathToFileURL(file).href}")`);
  expect(await page.evaluate("orbelle.readClipboardFiles()")).toEqual([]);

  await page.evaluate("void (commands = []); orbelle.onDemoPlayerCommand(command => commands.push(command))");
  await desktop.pressMenu("Add demo player");
  await desktop.pressMenu("Remove all demo players");
  await expect.poll(() => page.evaluate("commands")).toEqual(["add", "clear"]);
});

test("damaged files in the user's folder cost what they held, not the start", async () => {
  const home = testFolder();
  const userData = join(home, ".config/Orbelle");
  mkdirSync(userData, {recursive: true});
  for (const name of [
    "account-session.enc",
    "pending-invite.enc",
    "magic-link-request.enc",
    "account-window.json",
  ])
    writeFileSync(join(userData, name), "damaged");
  writeFileSync(join(userData, "app-windows.json"), "[".repeat(100_000));
  const desktop = await launchDesktop({home, storePhrase: "a key store of this test"});
  const page = await desktop.window();
  expect(
    await page.evaluate("Promise.all([orbelle.getAccountToken(), orbelle.getPendingMagicLink()])"),
  ).toEqual([null, null]);
});

test("an unencrypted service elsewhere stops the start", async () => {
  await expect(launchDesktop({env: {KIVO_API_URL: "http://studio.lumora.example"}})).rejects.toThrow(
    "Service URL must use TLS",
  );
});
