import {existsSync, readFileSync} from "node:fs";
import {join} from "node:path";
import {expect, test} from "vitest";
import {isRunning} from "#shared/processes/testing/is-running.ts";
import {writeTestFiles} from "#shell/git/testing/repositories.ts";
import {socketFolder} from "#shell/github/testing/socket-folder.ts";
import {githubAuthorization} from "#standins/service/github/authorization.ts";
import {githubRepositories} from "#standins/service/github/repositories.ts";
import {rooms} from "#standins/service/projects/rooms.ts";
import {externalKnowledge} from "#standins/service/workspace/external-knowledge.ts";
import {githubCheckout, tobbleIn} from "../tobble/testing/checkouts.ts";
import {launchDesktopFor} from "./support/desktop.ts";
import {programWithPage} from "./support/page-program.ts";
import {serviceEnvironment, startService} from "./support/service.ts";

const SLOW_POLL = {interval: 250};

test("a connected checkout is fast-forwarded only when that is safe, and its agents reach the project's Knowledge", async () => {
  const {workshop, upstream, checkout, hang, serve} = githubCheckout();
  const home = await socketFolder();
  writeTestFiles(home, {
    ".claude.json": JSON.stringify({projects: {[checkout.path]: {}}}),
    ".gitconfig": readFileSync(join(workshop.home, ".gitconfig")),
  });
  const service = await startService({githubFolder: join(workshop.folder, "github")});
  const {token, user} = service.signIn("ada@lumora.test", "Ada");
  const room = rooms(service.core).create(user, "Engine");
  githubAuthorization(service.core).connect(user);
  const repository = githubRepositories(service.core).create(user, "engine");

  const program = await programWithPage("<!doctype html><title>Lobby</title>");
  // If it were passed on, GIT_SSH_COMMAND would make every fetch fail.
  const env = {...serviceEnvironment(service), CODEX_HOME: "", GIT_SSH_COMMAND: "false"};
  const launch = () => launchDesktopFor(service, {home, program, env});
  let desktop = await launch();
  let page = await desktop.window();
  const invoke = async (request: string) => Object(await page.evaluate(`orbelle.${request}`));
  const freshness = async () => (await invoke("getTobbleState()")).repos[checkout.path];
  await invoke(`setAccountToken("${token}")`);
  const {id} = (await invoke("discoverProjects()")).projects[0].checkouts[0];
  const connect = () => invoke(`connectTobbleProject("${id}", "${room.id}")`);

  // Cancelling ends the CLI and everything that it started.
  const hangingPid = hang();
  const cancelled = connect();
  const lock = join(checkout.path, ".git/tobble-connect.lock");
  const processes = [await hangingPid(), Number(readFileSync(lock, "utf8"))];
  expect(await invoke(`cancelTobbleConnect("${id}")`)).toEqual({ok: true, value: {cancelled: true}});
  expect(await cancelled).toMatchObject({error: {code: "CANCELLED"}});
  await expect.poll(() => processes.filter(isRunning)).toEqual([]);
  expect(existsSync(lock)).toBe(false);

  // An uncommitted change holds back a commit that was pushed elsewhere.
  serve();
  const tip = upstream.commit("Pushed elsewhere", {"a.txt": "theirs"});
  checkout.write({"a.txt": "mine"});
  expect(await connect()).toMatchObject({ok: true, value: {project: room.id}});
  expect(repository.roomId).toBe(room.id);
  await expect.poll(freshness, SLOW_POLL).toMatchObject({behind: 1, fastForwarded: false});
  expect(readFileSync(join(checkout.path, "a.txt"), "utf8")).toBe("mine");

  const knowledge = () => tobbleIn(checkout.path, home)(["knowledge", '{"op":"status"}']);
  const status = {code: 0, stdout: expect.stringContaining(room.id)};
  await expect.poll(knowledge, SLOW_POLL).toMatchObject(status);
  await desktop.quit();
  await desktop.waitForExit();
  expect(externalKnowledge(service.core).count()).toBe(0);
  expect(await knowledge()).toMatchObject({code: 8, stderr: expect.stringContaining("Open Lumora")});

  // The next launch remembers the folder, which is clean by now.
  checkout.git("restore", "a.txt");
  desktop = await launch();
  page = await desktop.window();
  await expect.poll(freshness, SLOW_POLL).toMatchObject({behind: 0, fastForwarded: true});
  expect(checkout.git("rev-parse", "HEAD")).toBe(tip);
  await expect.poll(knowledge, SLOW_POLL).toMatchObject(status);
});
