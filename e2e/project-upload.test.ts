import {readdirSync, writeFileSync} from "node:fs";
import {join} from "node:path";
import {expect, onTestFinished, test} from "vitest";
import {createGitWorkshop} from "#shell/git/testing/repositories.ts";
import {
  createSampleCheckout,
  ENV_SECRET,
  filesContaining,
  receivedCopy,
} from "#shell/project-upload/testing/sample-checkout.ts";
import {rooms} from "#standins/service/projects/rooms.ts";
import {uploads} from "#standins/service/uploads/uploads.ts";
import {repositoryFolder} from "#standins/service/uploads/verification.ts";
import {launchDesktopFor} from "./support/desktop.ts";
import {programWithPage} from "./support/page-program.ts";
import {serviceEnvironment, startService} from "./support/service.ts";

/** A history of four chunks. */
const ASSET_BYTES = 16 * 1024 * 1024;

test("a cancelled upload leaves nothing, and another survives a reload, a quit and a sign-out", async () => {
  const workshop = createGitWorkshop();
  onTestFinished(workshop.remove);
  const checkout = createSampleCheckout(workshop, ASSET_BYTES);
  writeFileSync(join(workshop.home, ".claude.json"), JSON.stringify({projects: {[checkout.path]: {}}}));
  const jobFolders = () => readdirSync(join(workshop.home, ".config/Orbelle/project-uploads"));
  const service = await startService();
  const store = uploads(service.core);
  store.setLimits({maxConcurrentChunks: 1});
  const program = await programWithPage("<!doctype html><title>Lobby</title>");

  async function launch() {
    const desktop = await launchDesktopFor(service, {
      program,
      home: workshop.home,
      env: {...serviceEnvironment(service), CLAUDE_CONFIG_DIR: "", CODEX_HOME: ""},
    });
    const page = await desktop.window();
    const invoke = async (operation: string, ...args: unknown[]) =>
      Object(await page.evaluate(`orbelle.${operation}(...${JSON.stringify(args)})`));
    return {desktop, page, invoke};
  }

  /** Holds a chunk of the history until `release` is called, and then cuts its connection. */
  function holdChunk(index: number) {
    const reached = Promise.withResolvers<void>();
    const released = Promise.withResolvers<void>();
    const fault = {run: reached.resolve, delay: released.promise, disconnect: "before"} as const;
    service.injectFault("PUT", new RegExp(`/history/chunks/${index}$`), fault);
    return {reached: reached.promise, release: released.resolve};
  }

  const first = await launch();
  const {token} = service.signIn("ada@lumora.test", "Ada");
  await first.invoke("setAccountToken", token);
  const checkoutId = (await first.invoke("discoverProjects")).projects[0].checkouts[0].id;

  // Cancel.
  let hold = holdChunk(0);
  const cancelled = first.invoke("exportFullProject", checkoutId);
  await hold.reached;
  await first.invoke("cancelProjectUpload", (await first.invoke("getProjectUploads"))[0].importId);
  expect(await cancelled).toMatchObject({error: {code: "CANCELLED"}});
  expect([store.sessions()[0]?.status, jobFolders()]).toEqual(["cancelled", []]);
  service.requests.length = 0;

  // Reload, then quit.
  hold = holdChunk(1);
  await first.page.evaluate(`void orbelle.exportFullProject("${checkoutId}")`);
  await hold.reached;
  await Promise.all([first.page.waitForEvent("load"), first.desktop.pressMenu("Reload")]);
  expect(await first.page.evaluate("orbelle.projectUploadsBusy()")).toBe(true);
  const [{importId}] = await first.invoke("getProjectUploads");
  await first.desktop.quit();
  expect(await first.desktop.waitForExit()).toBe(0);

  // Relaunch, then sign out.
  const {desktop, page, invoke} = await launch();
  await page.evaluate("events = []; void orbelle.onProjectUploadProgress(event => events.push(event))");
  expect(await invoke("getProjectUploads")).toMatchObject([{importId, name: "tidepool", stage: "uploading"}]);
  hold = holdChunk(2);
  const paused = invoke("resumeProjectUpload", importId);
  await hold.reached;
  await invoke("setAccountToken", null);
  service.expireToken(token);
  hold.release();
  expect(await paused).toMatchObject({error: {code: "SIGNED_OUT", retryable: true}});
  expect(filesContaining(join(workshop.home, ".config/Orbelle/project-uploads"), token)).toEqual([]);

  // Sign in again.
  const newToken = service.signIn("ada@lumora.test").token;
  await invoke("setAccountToken", newToken);
  const {value} = await invoke("resumeProjectUpload", importId);
  expect(value).toMatchObject({
    importId,
    bundle: {room: {name: "tidepool", projectRepository: {kind: "git-history", fileCount: 2}}},
    receipt: {commitCount: 3, refCount: 3, createdWorkingCommit: true, withheld: [{path: ".env"}]},
  });
  expect(rooms(service.core).all()).toMatchObject([{id: value.roomId}]);

  // Only the two chunks that were in flight were sent again.
  const chunks = service.requests.flatMap(({path}) => /history\/chunks\/(\d)/.exec(path)?.[1] ?? []);
  expect(chunks.join("")).toBe("011223");
  const bytes = await page.evaluate<number[]>("events.map(event => event.completedBytes)");
  expect(bytes).toEqual(bytes.toSorted((a, b) => a - b));
  expect(bytes.at(-1)).toBe(value.receipt.uploadedBytes);

  const session = store.sessions().find(({status}) => status === "committed") ?? expect.unreachable();
  expect(receivedCopy(workshop, session)).toEqual(checkout.expectedCopy);
  const objects = workshop.at(repositoryFolder(session)).git("cat-file", "--batch-all-objects", "--batch");
  expect([objects.includes("tide = 2"), objects.includes(ENV_SECRET)]).toEqual([true, false]);
  expect(filesContaining(session.folder, ENV_SECRET)).toEqual([]);
  expect(JSON.stringify(service.requests)).not.toMatch(new RegExp(`${ENV_SECRET}|${checkout.path}`));

  await desktop.quit();
  await desktop.waitForExit();
  for (const secret of [token, newToken]) expect(filesContaining(workshop.home, secret)).toEqual([]);
});
