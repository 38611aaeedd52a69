import {writeFile} from "node:fs/promises";
import {join} from "node:path";
import {expect, test} from "vitest";
import {threads} from "#standins/service/conversation/threads.ts";
import {localFiles} from "#standins/service/device/local-files.ts";
import {accessibilityViolations, messagesWith, openProjectOnDesktop, sendMessage} from "./support/studio.ts";

const SECRET = "The key is under the third stone";

test("a new session shares an encrypted file until it is turned off, its window closes or the user signs out", async () => {
  const {service, room, desktop, page} = await openProjectOnDesktop();
  const button = (name: string) => page.getByRole("button", {name, exact: true});
  const granted = () =>
    threads(service.core)
      .list(room)
      .map(({id}) => localFiles(service.core).grantIdOf(id) !== undefined);
  // Unlike the grant's state, this cannot be the result of an expiry.
  const revocations = () =>
    service.requests.filter(({method, path}) => method === "DELETE" && path.includes("/local-files/")).length;
  await writeFile(join(desktop.home, "notes.txt"), SECRET);

  // The first session is older than this device's first use of the switch.
  await page.locator("[aria-label='Local files off']").waitFor({state: "attached"});
  await sendMessage(page, "/local ~/notes.txt");
  await messagesWith(page, "assistant", "Local files are off for this session.").waitFor();

  await button("New session").first().click();
  await expect.poll(granted).toEqual([false, true]);
  await sendMessage(page, "/local ~/notes.txt");
  await messagesWith(page, "assistant", SECRET).waitFor();
  const sent = JSON.stringify(service.requests.map(({body}) => body));
  expect(sent).toContain('"envelope"');
  for (const encoding of ["utf8", "base64"] as const)
    expect(sent).not.toContain(Buffer.from(SECRET).toString(encoding));

  await button("More message options").click();
  await button("Local files allowed").click();
  await page.getByText("1 file shared").waitFor();
  expect(await accessibilityViolations(page)).toEqual([]);
  const checkbox = page.getByLabel("Allow local files for this session");
  await checkbox.click();
  await expect.poll(() => [granted(), revocations()]).toEqual([[false, false], 1]);
  await page.locator("[aria-label='Local files off']").waitFor({state: "attached"});
  await checkbox.click();
  await page.locator("[aria-label='Local files allowed']").waitFor({state: "attached"});

  // A second window keeps the application running.
  const [first] = await desktop.windows();
  await page.evaluate("orbelle.openProjectWindow('another')");
  const other = await desktop.window(({id}) => id !== first?.id);
  await desktop.closeWindow(first?.id ?? 0);
  await expect.poll(() => [granted(), revocations()]).toEqual([[false, false], 2]);

  const scope = {roomId: room.id, threadId: threads(service.core).list(room)[1]?.id};
  expect(await other.evaluate(`orbelle.getLocalFileSharing(${JSON.stringify(scope)})`)).toMatchObject({
    allowed: true,
  });
  await other.evaluate("orbelle.setAccountToken(null)");
  await expect.poll(() => [granted(), revocations()]).toEqual([[false, false], 3]);
});
