import {globSync, readdirSync, readFileSync, rmSync, writeFileSync} from "node:fs";
import {join} from "node:path";
import {expect, test} from "vitest";
import {runProcess} from "#shared/processes/run-process.ts";
import {testWorkshop} from "#shell/git/testing/test-workshop.ts";
import {protectedContents} from "#shell/github/testing/folder-contents.ts";
import {exchange} from "#shell/github/testing/socket-client.ts";
import {socketFolder} from "#shell/github/testing/socket-folder.ts";
import {WAIT_TIMEOUT_MS} from "#standins/chromium.ts";
import {githubAuthorization} from "#standins/service/github/authorization.ts";
import {githubRepositories} from "#standins/service/github/repositories.ts";
import {rooms} from "#standins/service/projects/rooms.ts";
import {syncStatus} from "#standins/service/workspace/sync-status.ts";
import {environmentWithGitHub, simulateGitHub, tobbleIn} from "../tobble/testing/checkouts.ts";
import {launchDesktopFor, signInDesktop} from "./support/desktop.ts";
import {createImportHome, folderButton, localProjects} from "./support/local-import.ts";
import {programWithPage} from "./support/page-program.ts";
import {serviceEnvironment, startService} from "./support/service.ts";
import {waitUntilLive} from "./support/studio.ts";

test("a checkout without a remote becomes a private repository that Git can push to while the app runs", async () => {
  const workshop = testWorkshop();
  const home = await socketFolder();
  const project = workshop.repository("engine", {"a.txt": "a"});
  project.git("switch", "--create", "draft");
  project.write({"a.txt": "uncommitted", "new.txt": "untracked"});
  const contents = protectedContents(project.path);
  writeFileSync(join(home, ".claude.json"), JSON.stringify({projects: {[project.path]: {}}}));

  const service = await startService({githubFolder: join(workshop.folder, "github")});
  const program = await programWithPage("<!doctype html><title>Lobby</title>");
  simulateGitHub(home);
  const env = {...serviceEnvironment(service), ...environmentWithGitHub(home)};
  const launch = () => launchDesktopFor(service, {home, program, env});
  let desktop = await launch();
  const page = await desktop.window();
  const invoke = async (request: string) => Object(await page.evaluate(`orbelle.${request}`));
  const {token, user} = service.signIn("ada@lumora.test", "Ada");
  await invoke(`setAccountToken("${token}")`);
  expect(await invoke("getTobbleGithubConnection()")).toEqual({available: true, connected: false});

  // Publishing asks for GitHub's authorization in the browser.
  const {id} = (await invoke("discoverProjects()")).projects[0].checkouts[0];
  const prepared = invoke(`prepareTobbleGithubProject("${id}", {createPrivate: {name: "engine"}})`);
  await expect.poll(() => desktop.openedAddresses()).toHaveLength(1);
  githubAuthorization(service.core).approve(String((await desktop.openedAddresses())[0]));
  expect(await prepared).toMatchObject({ok: true, value: {repository: {name: "engine", private: true}}});
  expect(protectedContents(project.path)).toEqual(contents);
  const remote = workshop.at(githubRepositories(service.core).all()[0]?.path ?? "");
  const saved = remote.git("for-each-ref", "--format=%(refname)", "refs/heads/tobble");
  expect(remote.git("show", `${saved}:a.txt`, `${saved}:new.txt`)).toBe("uncommitteduntracked");

  // The user's own Git, which would store any password that it is given.
  writeFileSync(join(home, ".gitconfig"), "[credential]\nhelper = store\n");
  const push = async () => {
    const {code, stderr} = await runProcess("git", ["push", "origin", "draft"], {
      cwd: project.path,
      env: {
        PATH: process.env.PATH,
        HOME: home,
        GIT_TERMINAL_PROMPT: "0",
        GIT_SSL_CAINFO: service.certificate().file,
      },
      stderr: {},
      timeoutMs: 60_000,
    });
    return code === 0 ? remote.git("rev-parse", "draft") : stderr.toString();
  };
  const room = rooms(service.core).create(user, "Engine");
  expect(await invoke(`connectTobbleProject("${id}", "${room.id}")`)).toMatchObject({ok: true});
  const second = project.commit("Second");
  expect(await push()).toBe(second);

  // The work that follows is published through the relay too, and reported for the project.
  project.write({"a.txt": "later"});
  const publish = tobbleIn(project.path, home)(["publish", "codex"], {
    env: {GIT_SSL_CAINFO: service.certificate().file},
  });
  expect(await publish).toMatchObject({code: 0});
  // The run that Connect started may still hold the lock, and then publishes this too.
  await expect.poll(() => remote.git("show", `${saved}:a.txt`), {interval: 500}).toBe("later");
  expect(syncStatus(service.core).of(room).participants).toMatchObject([
    {tool: "codex", branch: saved, commit: remote.git("rev-parse", saved)},
  ]);
  project.git("restore", "a.txt");

  // Other local programs get nothing from the broker's socket.
  const sockets = () => globSync(join(home, ".lumora/git-brokers/*/socket"));
  const [socket = ""] = sockets();
  const foreign = JSON.stringify({serverOrigin: service.address(), repositoryId: 1, binding: "guess"});
  for (const request of ["GET / HTTP/1.1\r\n", `${foreign}\n`])
    expect(await exchange(socket, request)).toBe('{"unavailable":true}\n');
  expect(await exchange(socket, `${"x".repeat(1_000_000)}\n`)).toBe("");

  // A crash leaves the socket behind; the next launch takes it over.
  await desktop.kill();
  const third = project.commit("Third");
  expect(sockets()).toEqual([socket]);
  expect(await push()).toContain("Repository credentials are unavailable.");
  desktop = await launch();
  await expect.poll(push, {interval: 500}).toBe(third);

  await desktop.quit();
  await desktop.waitForExit();
  project.commit("Fourth");
  expect(sockets()).toEqual([]);
  expect(await push()).toContain("Repository credentials are unavailable.");

  const files = [home, project.path].flatMap(folder =>
    readdirSync(folder, {recursive: true, withFileTypes: true}),
  );
  const leaks = files
    .filter(entry => entry.isFile())
    .map(entry => join(entry.parentPath, entry.name))
    .filter(file => ["lumoragit_", token].some(secret => readFileSync(file).includes(secret)));
  expect(leaks).toEqual([]);
});

test("a folder is connected after its GitHub authorization was cancelled and a file has changed", async () => {
  const {workshop, checkout} = createImportHome(16);
  // A folder with withheld files is never published.
  rmSync(join(checkout.path, ".env"));
  const service = await startService({githubFolder: join(workshop.folder, "github")});
  const {user} = service.signIn("ada@lumora.test", "Ada");
  githubRepositories(service.core).create(user, "tidepool");
  simulateGitHub(workshop.home);
  const env = {...serviceEnvironment(service), ...environmentWithGitHub(workshop.home)};
  const desktop = await launchDesktopFor(service, {home: workshop.home, env});
  const page = await desktop.window();
  await signInDesktop(service, desktop, "ada@lumora.test");

  await folderButton(page, "Connect").click();
  await expect.poll(() => desktop.openedAddresses(), {timeout: WAIT_TIMEOUT_MS}).toHaveLength(1);
  await localProjects(page).getByRole("button", {name: "Cancel connecting tidepool"}).click();
  writeFileSync(join(checkout.path, "later.txt"), "later");
  await folderButton(page, "Connect").click();
  await expect.poll(() => desktop.openedAddresses(), {timeout: WAIT_TIMEOUT_MS}).toHaveLength(2);
  githubAuthorization(service.core).approve(String((await desktop.openedAddresses())[1]));
  await waitUntilLive(page);

  // The user already has a repository with the folder's name.
  const [other, repository = expect.unreachable()] = githubRepositories(service.core).all();
  expect(other).toMatchObject({name: "tidepool", roomId: null});
  expect(repository).toMatchObject({
    name: "tidepool-2",
    private: true,
    roomId: rooms(service.core).all()[0]?.id,
  });
  const remote = workshop.at(repository.path);
  const saved = remote.git("for-each-ref", "--format=%(refname)", "refs/heads/tobble/local-*");
  expect(remote.git("show", `${saved}:later.txt`)).toBe("later");
});
