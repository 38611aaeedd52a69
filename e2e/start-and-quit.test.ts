import {mkdirSync, writeFileSync} from "node:fs";
import {join} from "node:path";
import {pathToFileURL} from "node:url";
import {expect, test} from "vitest";
import {REQUEST_CHANNELS} from "#shell/bridge/testing/request-channels.ts";
import {testFolder} from "#shell/files/testing/temporary-folder.ts";
import {launchDesktop} from "./support/desktop.ts";

test("opens a window with a locked-down renderer and quits cleanly", async () => {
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

  // An iframe, such as a preview of agent output, must not be able to use IPC.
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
  // Every channel has a handler that checks its sender. A missing handler rejects with Electron's own message.
  const refusal = /Untrusted (?:window|request)|Invalid (?:clipboard|update|interface update) request/;
  for (const channel of REQUEST_CHANNELS) {
    const response = expect(desktop.invokeFrom(window?.id ?? 0, embedded, channel), channel);
    await (channel === "kivo:pending-invite"
      ? response.resolves.toBeNull()
      : response.rejects.toThrow(refusal));
  }

  await desktop.quit();
  expect(await desktop.waitForExit()).toBe(0);
  expect(desktop.output()).toBe("");
});

test("forwards clipboard files and menu commands to the renderer", async () => {
  const desktop = await launchDesktop();
  const page = await desktop.window();
  const file = join(testFolder(), "notes.txt");
  writeFileSync(file, "from the file manager");
  await desktop.setClipboard({"public.file-url": pathToFileURL(file).href});
  const read =
    "orbelle.readClipboardFiles().then(([file]) => [file.name, new TextDecoder().decode(file.bytes)])";
  expect(await page.evaluate(read)).toEqual(["notes.txt", "from the file manager"]);

  // Text copied by the renderer is never treated as a file, even if it is a file URL.
  await page.evaluate(`orbelle.copyText("${pathToFileURL(file).href}")`);
  expect(await page.evaluate("orbelle.readClipboardFiles()")).toEqual([]);

  await page.evaluate("void (commands = []); orbelle.onDemoPlayerCommand(command => commands.push(command))");
  await desktop.pressMenu("Add demo player");
  await desktop.pressMenu("Remove all demo players");
  await expect.poll(() => page.evaluate("commands")).toEqual(["add", "clear"]);
});

test("starts despite corrupt files in the user data folder", async () => {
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

test("refuses to start with a remote service that does not use TLS", async () => {
  await expect(launchDesktop({env: {KIVO_API_URL: "http://studio.lumora.example"}})).rejects.toThrow(
    "Service URL must use TLS",
  );
});
