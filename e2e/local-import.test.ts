import {appendFileSync, existsSync, readdirSync, rmSync} from "node:fs";
import {join} from "node:path";
import type {Page} from "playwright-core";
import {expect, test} from "vitest";
import {writeTestFiles} from "#shell/git/testing/repositories.ts";
import {ENV_SECRET, filesContaining, receivedCopy} from "#shell/project-upload/testing/sample-checkout.ts";
import {uuid} from "#shell/transcripts/testing/sessions.ts";
import {WAIT_TIMEOUT_MS} from "#standins/chromium.ts";
import {githubAuthorization} from "#standins/service/github/authorization.ts";
import {githubRepositories} from "#standins/service/github/repositories.ts";
import {importedSources} from "#standins/service/imports/imported-sources.ts";
import {rooms} from "#standins/service/projects/rooms.ts";
import type {StandInService} from "#standins/service/service.ts";
import {uploads} from "#standins/service/uploads/uploads.ts";
import {repositoryFolder} from "#standins/service/uploads/verification.ts";
import {syncStatus} from "#standins/service/workspace/sync-status.ts";
import {environmentWithGitHub, serveRepository, simulateGitHub} from "../tobble/testing/checkouts.ts";
import {launchDesktopFor, signInDesktop} from "./support/desktop.ts";
import {
  claudeRow,
  createImportHome,
  folderButton,
  holdRequest,
  localProjects,
  TRANSCRIPT_SECRETS,
} from "./support/local-import.ts";
import {serviceEnvironment, startService} from "./support/service.ts";
import {accessibilityViolations, messagesWith, waitUntilLive} from "./support/studio.ts";

const EMAIL = "ada@lumora.test";
const MIB = 1024 * 1024;

async function launch(service: StandInService, home: string) {
  simulateGitHub(home);
  const env = {...serviceEnvironment(service), ...environmentWithGitHub(home)};
  const desktop = await launchDesktopFor(service, {home, env});
  return {desktop, page: await desktop.window()};
}

async function launchSignedIn(service: StandInService, home: string) {
  service.signIn(EMAIL, "Ada");
  const launched = await launch(service, home);
  await signInDesktop(service, launched.desktop, EMAIL);
  return launched;
}

const button = (page: Page, name: string) => page.getByRole("button", {name}).first();
const holdChunk = (service: StandInService, index: number) =>
  holdRequest(service, "PUT", new RegExp(`/history/chunks/${index}$`));

/** Publishing, which continues in the background, would write to the folder while it is deleted. */
async function waitUntilPublished(folder: string): Promise<void> {
  const state = join(folder, ".git/tobble");
  await expect.poll(() => existsSync(join(state, "result")) && !existsSync(join(state, "lock"))).toBe(true);
}

/** The account tokens that upload requests carried. */
const tokensSentTo = ({requests}: StandInService) =>
  new Set(
    requests
      .filter(({path}) => path.includes("/project-uploads"))
      .map(({headers}) => String(headers.authorization).replace("Bearer ", "")),
  );

test("a folder becomes an open project with its files and conversations, and without its secrets", async () => {
  const {workshop, checkout, claudeFile} = createImportHome(11 * MIB);
  const service = await startService();
  const {page} = await launchSignedIn(service, workshop.home);
  await folderButton(page, "Import").waitFor();
  expect(await accessibilityViolations(page)).toEqual([]);

  await page.evaluate(`{
    const action = document.querySelector(".local-project-action");
    window.labels = [];
    new MutationObserver(() => labels.push(action.textContent))
      .observe(action, {subtree: true, childList: true, characterData: true});
  }`);
  const lastChunk = holdChunk(service, 2);
  await folderButton(page, "Import").click();
  await folderButton(page, /Copying files… [1-9]\d%/).waitFor();
  expect(await button(page, "Create project").isDisabled()).toBe(true);
  lastChunk.release();
  await waitUntilLive(page);

  const labels = await page.evaluate<string[]>("labels");
  const percents = labels.flatMap(label => /(\d+)%/.exec(label)?.[1] ?? []).map(Number);
  expect(percents).toEqual(percents.toSorted((a, b) => a - b));
  expect(labels).toEqual(
    expect.arrayContaining(["Reading folder…", "Copying files… 100%", "Copying conversations… 2 of 2"]),
  );
  await page.getByText("Left out of the copied files (credentials): .env").waitFor();

  // The long Codex session has earlier pages.
  await button(page, "Chart harbour 1").click();
  await messagesWith(page, "assistant", "Harbour 30 is charted.").waitFor();
  await button(page, "Load earlier messages").dispatchEvent("click");
  await messagesWith(page, "assistant", "Harbour 1 is charted.").waitFor({state: "attached"});

  // The Claude Code session has a sub-agent, and keeps growing.
  await button(page, "Why is the tide table empty?").click();
  await messagesWith(page, "user", "password=[redacted]").waitFor();
  await page.getByText("Station scout").first().waitFor();
  appendFileSync(claudeFile, `${JSON.stringify(claudeRow("user", "And the moon phase?"))}\n`);
  await expect
    .poll(
      async () => {
        await page.evaluate(`dispatchEvent(new Event("focus"))`);
        return messagesWith(page, "user", "And the moon phase?").count();
      },
      {interval: 500},
    )
    .toBe(1);
  expect(await messagesWith(page, "assistant", "The station id is missing.").count()).toBe(1);

  await button(page, "Open browser").click();
  await button(page, "src/main.ts").click();
  expect(await page.getByLabel("Edit src/main.ts").inputValue()).toContain("tide = 2");

  const session = uploads(service.core).sessions()[0] ?? expect.unreachable();
  expect(receivedCopy(workshop, session)).toEqual(checkout.expectedCopy);
  const objects = workshop.at(repositoryFolder(session)).git("cat-file", "--batch-all-objects", "--batch");
  expect([objects.includes("tide = 2"), objects.includes(ENV_SECRET)]).toEqual([true, false]);
  expect(filesContaining(session.folder, ENV_SECRET)).toEqual([]);
  const received = JSON.stringify(service.requests);
  expect(received).toContain("The station id is missing.");
  for (const secret of [ENV_SECRET, ...TRANSCRIPT_SECRETS]) expect(received).not.toContain(secret);
  const uploadRequests = service.requests.filter(({path}) => path.includes("/project-uploads"));
  expect(JSON.stringify(uploadRequests)).not.toContain(checkout.path);
});

test("an import can be cancelled, survives a reload, a restart and a sign-out, and opens early", async () => {
  const {workshop, checkout} = createImportHome(16 * MIB);
  const jobFolders = join(workshop.home, ".config/Orbelle/project-uploads");
  const service = await startService();
  const store = uploads(service.core);
  store.setLimits({maxConcurrentChunks: 1});
  const statuses = () => store.sessions().map(({status}) => status);
  let {desktop, page} = await launchSignedIn(service, workshop.home);

  // Cancelling ends silently and returns the focus to the row.
  let hold = holdChunk(service, 0);
  await folderButton(page, "Import").click();
  await hold.reached;
  await button(page, "Cancel copying tidepool").click();
  await folderButton(page, "Import").and(page.locator(":focus")).waitFor();
  expect([statuses(), await page.getByRole("alert").count()]).toEqual([["cancelled"], 0]);
  expect(readdirSync(jobFolders)).toEqual([]);
  service.requests.length = 0;

  // A reloaded window follows the running upload.
  hold = holdChunk(service, 1);
  await folderButton(page, "Import").click();
  await hold.reached;
  await Promise.all([page.waitForEvent("load"), desktop.pressMenu("Reload")]);
  await folderButton(page, /Copying files… [1-9]\d%/).waitFor();

  // A restart resumes it automatically.
  await desktop.quit();
  await desktop.waitForExit();
  hold = holdChunk(service, 2);
  ({desktop, page} = await launch(service, workshop.home));
  await hold.reached;
  await folderButton(page, "Copying files…").waitFor();

  // Signing out pauses it.
  await page.getByTitle("Your account").click();
  await button(page, "Sign out of Lumora").click();
  await page.getByLabel("Email address").waitFor();
  hold.release();
  await expect.poll(() => page.evaluate("orbelle.projectUploadsBusy()")).toBe(false);
  expect(statuses()).toEqual(["cancelled", "receiving"]);
  for (const token of tokensSentTo(service)) expect(filesContaining(jobFolders, token)).toEqual([]);
  await signInDesktop(service, desktop, EMAIL);
  const paused = localProjects(page).getByRole("alert");
  await paused.getByText("Copying paused. Try again to continue.").waitFor();

  // "Open now" leaves the remaining conversations to the transcript sync.
  hold = holdRequest(service, "POST", /\/records$/);
  await paused.getByRole("button", {name: "Try again"}).click();
  await hold.reached;
  const lookup = /\/imported-sources$/;
  const repairLookup = service.injectFault("GET", lookup, {respond: {status: 400}, times: Infinity});
  await button(page, "Open now, tidepool").click();
  await waitUntilLive(page);
  await page.getByText("Left out of the copied files (credentials): .env").waitFor();

  // The sync reports its failure. The hold keeps a background pass from resolving it before the click.
  await page.getByText("Some conversations could not be copied (server error).").waitFor();
  repairLookup();
  const heldLookup = holdRequest(service, "GET", lookup);
  await button(page, "Try again").click();
  heldLookup.release();
  await button(page, "Why is the tide table empty?").waitFor();
  hold.release();

  expect(statuses()).toEqual(["cancelled", "committed"]);
  const [room = expect.unreachable(), ...others] = rooms(service.core).all();
  expect(others).toEqual([]);
  expect(
    importedSources(service.core)
      .list(room)
      .map(({state}) => state),
  ).toEqual(["complete", "complete", "complete"]);
  await page.getByTitle("Back to your projects").click();
  await folderButton(page, "Open").waitFor();

  // Only chunks that were in flight were sent again, and they add up to the same copy.
  const chunks = service.requests.flatMap(({path}) => /history\/chunks\/(\d)/.exec(path)?.[1] ?? []);
  expect(chunks.join("")).toMatch(/^01122?3$/);
  expect(receivedCopy(workshop, store.sessions()[1] ?? expect.unreachable())).toEqual(checkout.expectedCopy);

  await desktop.quit();
  await desktop.waitForExit();
  const tokens = tokensSentTo(service);
  expect(tokens.size).toBe(2);
  for (const token of tokens) expect(filesContaining(workshop.home, token)).toEqual([]);
});

test("a crash during the conversation copy does not lose the project", async () => {
  const {workshop} = createImportHome(16);
  const service = await startService();
  let {desktop, page} = await launchSignedIn(service, workshop.home);
  const hold = holdRequest(service, "POST", /\/records$/);
  await folderButton(page, "Import").click();
  await hold.reached;
  await desktop.kill();
  hold.release();

  ({desktop, page} = await launch(service, workshop.home));
  await folderButton(page, "Open").waitFor();
  await desktop.quit();
  await desktop.waitForExit();
  ({page} = await launch(service, workshop.home));
  await folderButton(page, "Open").waitFor();
  await expect.poll(() => readdirSync(join(workshop.home, ".config/Orbelle/project-uploads"))).toEqual([]);
  expect(rooms(service.core).all()).toHaveLength(1);
});

test("another project in a reused folder is offered as new and shares no conversations with the old one", async () => {
  const {workshop, checkout, agents} = createImportHome(16);
  const service = await startService();
  const {desktop, page} = await launchSignedIn(service, workshop.home);
  const reload = () => Promise.all([page.waitForEvent("load"), desktop.pressMenu("Reload")]);
  const sessionsOf = (index: number) => {
    const room = rooms(service.core).all()[index] ?? expect.unreachable();
    return importedSources(service.core)
      .list(room)
      .map(({key}) => key.sessionId);
  };
  await folderButton(page, "Import").click();
  await waitUntilLive(page);
  await page.getByTitle("Back to your projects").click();
  await folderButton(page, "Open").waitFor();
  const copied = sessionsOf(0);

  rmSync(checkout.path, {recursive: true});
  workshop.repository("tidepool", {"diary.md": "Dear diary"});
  agents.claude(uuid(9), [claudeRow("user", "Nobody else may read this.")]);
  await reload();
  await folderButton(page, "Import").click();
  await waitUntilLive(page);
  expect([sessionsOf(0), sessionsOf(1)]).toEqual([copied, [uuid(9)]]);
  expect(JSON.stringify(service.requests)).toContain("Nobody else may read this.");
});

test("a project that was imported without GitHub is converted", async () => {
  const {workshop, checkout} = createImportHome(16);
  // A folder with withheld files is never published.
  rmSync(join(checkout.path, ".env"));
  const service = await startService({githubFolder: join(workshop.folder, "github")});
  const enableGithub = service.injectFault("GET", /\/github\/connection$/, {
    respond: {status: 404},
    times: Infinity,
  });
  const {desktop, page} = await launchSignedIn(service, workshop.home);
  await folderButton(page, "Import").click();
  await waitUntilLive(page);
  await page.getByTitle("Back to your projects").click();
  await folderButton(page, "Open").waitFor();

  enableGithub();
  githubAuthorization(service.core).connect(service.signIn(EMAIL).user);
  await Promise.all([page.waitForEvent("load"), desktop.pressMenu("Reload")]);
  await folderButton(page, "Convert creates a private GitHub repository in your account.").waitFor();
  await button(page, "Convert tidepool").click();
  const outcome = localProjects(page).locator(".notice");
  expect(await outcome.textContent({timeout: 2 * WAIT_TIMEOUT_MS})).toBe(
    "Imported work preserved on tobble/imported-work. GitHub sync connected.",
  );

  const repository = githubRepositories(service.core).all()[0] ?? expect.unreachable();
  const [room] = rooms(service.core).all();
  expect(repository).toMatchObject({name: "tidepool", private: true, roomId: room?.id});
  expect(workshop.at(repository.path).git("rev-parse", "tobble/imported-work^{tree}")).toBe(
    checkout.expectedCopy.workingTree,
  );
  expect(room && syncStatus(service.core).of(room).main?.ref).toBe("refs/heads/main");
  expect(workshop.at(checkout.path).git("config", "tobble.project")).toBe(room?.id);
  await button(page, "Convert tidepool").waitFor({state: "detached"});
  await waitUntilPublished(checkout.path);
});

test("a folder is connected after its copy was cancelled, and again after it was cloned again", async () => {
  const {workshop, checkout} = createImportHome(16);
  rmSync(join(checkout.path, ".env"));
  const service = await startService({githubFolder: join(workshop.folder, "github")});
  githubAuthorization(service.core).connect(service.signIn(EMAIL, "Ada").user);
  const {page} = await launchSignedIn(service, workshop.home);
  const {git} = workshop.at(checkout.path);
  const projectOf = () => git("config", "--default", "", "tobble.project");

  const hold = holdChunk(service, 0);
  await folderButton(page, "Connect").click();
  await hold.reached;
  await button(page, "Cancel copying tidepool").click();
  hold.release();
  await folderButton(page, "Connect").click();
  await waitUntilLive(page);
  const [room = expect.unreachable()] = rooms(service.core).all();
  const [repository = expect.unreachable()] = githubRepositories(service.core).all();
  expect(projectOf()).toBe(room.id);

  await waitUntilPublished(checkout.path);
  rmSync(checkout.path, {recursive: true});
  workshop.at(workshop.folder).git("clone", "--quiet", repository.path, checkout.path);
  git("remote", "set-url", "origin", `git@github.com:${repository.owner}/${repository.name}.git`);
  writeTestFiles(workshop.home, {
    ssh: {executable: `#!/bin/sh\n${serveRepository(repository.path)}\n`},
    ".gitconfig": `[core]\nsshCommand = ${workshop.home}/ssh\n[ssh]\nvariant = simple\n`,
  });
  await page.getByTitle("Back to your projects").click();
  await button(page, "Connect tidepool").click();
  await expect.poll(projectOf).toBe(room.id);
  await button(page, "Connect tidepool").waitFor({state: "detached"});
  expect([githubRepositories(service.core).all().length, rooms(service.core).all().length]).toEqual([1, 1]);
  await waitUntilPublished(checkout.path);
});
