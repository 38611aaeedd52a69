/*
 * Runs the desktop app against a local service and Git repositories to test how a checkout is tied
 * to a project. The first test cancels a connect, repeats it, then follows fast-forwarding and the
 * Knowledge command across a restart of the app. The second plays an agent by running the hook
 * commands found in Claude's settings, and checks what reaches the project and the remote. Both
 * drive the app by evaluating `orbelle` calls in its page, and set the account token first. The
 * app, the hooks and Git work on their own time, so many results are polled.
 */
import {existsSync, readFileSync} from "node:fs";
import {join} from "node:path";
import {expect, test} from "vitest";
import {runProcess} from "#shared/processes/run-process.ts";
import {isRunning} from "#shared/processes/testing/is-running.ts";
import {writeTestFiles} from "#shell/git/testing/repositories.ts";
import {socketFolder} from "#shell/github/testing/socket-folder.ts";
import {githubAuthorization} from "#standins/service/github/authorization.ts";
import {githubRepositories} from "#standins/service/github/repositories.ts";
import {rooms} from "#standins/service/projects/rooms.ts";
import {externalKnowledge} from "#standins/service/workspace/external-knowledge.ts";
import {knowledgePages} from "#standins/service/workspace/knowledge-pages.ts";
import {
  environmentWithGitHub,
  githubCheckout,
  pathWithGitHub,
  serveRepository,
  simulateGitHub,
  tobbleIn,
} from "../tobble/testing/checkouts.ts";
import {launchDesktopFor} from "./support/desktop.ts";
import {installApp, projectWindow} from "./support/installed-app.ts";
import {programWithPage} from "./support/page-program.ts";
import {serviceEnvironment, startService} from "./support/service.ts";

const EMAIL = "ada@lumora.test";
/**
 * Sets the pause between tries to 250 ms and leaves the time limit alone. Several of the polled
 * functions start a process, such as git, a shell or the CLI, on each try.
 */
const SLOW_POLL = {interval: 250};

test("a connected checkout is fast-forwarded only when that is safe, and its agents reach the project's Knowledge", async () => {
  const {workshop, upstream, checkout, hang, serve} = githubCheckout();
  const home = await socketFolder();
  // The checkout is the one folder listed in `.claude.json`, which is why the first checkout of
  // the first discovered project can be taken below.
  writeTestFiles(home, {
    ".claude.json": JSON.stringify({projects: {[checkout.path]: {}}}),
    ".gitconfig": readFileSync(join(workshop.home, ".gitconfig")),
  });
  const service = await startService({githubFolder: join(workshop.folder, "github")});
  const {token, user} = service.signIn(EMAIL, "Ada");
  const room = rooms(service.core).create(user, "Engine");
  githubAuthorization(service.core).connect(user);
  const repository = githubRepositories(service.core).create(user, "engine");

  const program = await programWithPage("<!doctype html><title>Lobby</title>");
  // If it were passed on, GIT_SSH_COMMAND would make every fetch fail.
  const env = {
    ...serviceEnvironment(service),
    ...environmentWithGitHub(workshop.home),
    GIT_SSH_COMMAND: "false",
  };
  const launch = () => launchDesktopFor(service, {home, program, env});
  let desktop = await launch();
  let page = await desktop.window();
  // Reads `page` at each call, so after the restart the same helpers talk to the new window.
  // `Object` makes the untyped result readable by property, even when it is null.
  const invoke = async (request: string) => Object(await page.evaluate(`orbelle.${request}`));
  const freshness = async () => (await invoke("getTobbleState()")).repos[checkout.path];
  await invoke(`setAccountToken("${token}")`);
  const {id} = (await invoke("discoverProjects()")).projects[0].checkouts[0];
  const connect = () => invoke(`connectTobbleProject("${id}", "${room.id}")`);

  // Cancelling ends the CLI and everything that it started.
  const hangingPid = hang();
  // Not awaited, because the request must still be pending when it is cancelled. Its own result is
  // checked after that.
  const cancelled = connect();
  const lock = join(checkout.path, ".git/tobble-connect.lock");
  // The array is filled from left to right, so the lock is read only after the hanging process has
  // reported its pid. The lock's text is the second pid.
  const processes = [await hangingPid(), Number(readFileSync(lock, "utf8"))];
  expect(await invoke(`cancelTobbleConnect("${id}")`)).toEqual({ok: true, value: {cancelled: true}});
  expect(await cancelled).toMatchObject({error: {code: "CANCELLED"}});
  await expect.poll(() => processes.filter(isRunning)).toEqual([]);
  expect(existsSync(lock)).toBe(false);

  // An uncommitted change holds back a commit that was pushed elsewhere.
  serve();
  const tip = upstream.commit("Pushed elsewhere", {"a.txt": "theirs"});
  checkout.write({"a.txt": "mine"});
  // The request that was cancelled now succeeds, so a cancellation must leave nothing behind that
  // blocks a retry.
  expect(await connect()).toMatchObject({ok: true, value: {project: room.id}});
  expect(repository.roomId).toBe(room.id);
  // One commit is new upstream, so `behind` is 1, but `a.txt` has a local change, so the checkout
  // stays where it is and the file still reads "mine".
  await expect.poll(freshness, SLOW_POLL).toMatchObject({behind: 1, fastForwarded: false});
  expect(readFileSync(join(checkout.path, "a.txt"), "utf8")).toBe("mine");

  const knowledge = () => tobbleIn(checkout.path, home)(["knowledge", '{"op":"status"}']);
  const status = {code: 0, stdout: expect.stringContaining(room.id)};
  await expect.poll(knowledge, SLOW_POLL).toMatchObject(status);
  await desktop.quit();
  // Without this wait, the two checks below could still meet a running app. The command that gave
  // code 0 before must now give code 8.
  await desktop.waitForExit();
  expect(externalKnowledge(service.core).count()).toBe(0);
  expect(await knowledge()).toMatchObject({code: 8, stderr: expect.stringContaining("Open Lumora")});

  // The next launch remembers the folder, which is clean by now.
  checkout.git("restore", "a.txt");
  // Nothing calls `connect` after this launch. With `a.txt` restored, the waiting commit applies:
  // `behind` falls from 1 to 0 and HEAD becomes `tip`.
  desktop = await launch();
  page = await desktop.window();
  await expect.poll(freshness, SLOW_POLL).toMatchObject({behind: 0, fastForwarded: true});
  expect(checkout.git("rev-parse", "HEAD")).toBe(tip);
  await expect.poll(knowledge, SLOW_POLL).toMatchObject(status);
});

test("a local agent's work appears in the project after each turn, while the repository is private", async () => {
  const {workshop, checkout, setSsh} = githubCheckout({"src/a.txt": "a"});
  const {service, home, launch} = await installApp({githubFolder: join(workshop.folder, "github")});
  const {token, user} = service.signIn(EMAIL, "Ada");
  githubAuthorization(service.core).connect(user);
  const room = rooms(service.core).create(user, "Engine");
  const remote = workshop.at(githubRepositories(service.core).create(user, "engine").path);
  // Fills the repository that the service created with the checkout's `main`, so both sides start
  // from the same commit.
  remote.git("fetch", "--quiet", checkout.path, "main:main");
  setSsh(serveRepository(remote.path));
  writeTestFiles(home, {
    ".claude.json": JSON.stringify({projects: {[checkout.path]: {}}}),
    ".claude/settings.json": '{"model": "opus"}',
    ".gitconfig": readFileSync(join(workshop.home, ".gitconfig")),
  });
  simulateGitHub(home);
  const desktop = await launch(environmentWithGitHub(home));
  const page = await desktop.window();
  const invoke = async (request: string) => Object(await page.evaluate(`orbelle.${request}`));
  await invoke(`setAccountToken("${token}")`);
  const {id} = (await invoke("discoverProjects()")).projects[0].checkouts[0];
  expect(await invoke(`connectTobbleProject("${id}", "${room.id}")`)).toEqual({
    ok: true,
    value: {project: room.id, warning: null, note: null},
  });

  /** Runs a shell command as Claude Code would, in the folder that it works in. */
  const runAsAgent = async (command: string) => {
    // `src` is not the checkout's root, so the commands must also work from a subfolder. Each run
    // gets the same `session_id` on its input, as the turns of one session would.
    const {code, stdout, stderr} = await runProcess("/bin/sh", ["-c", command], {
      cwd: join(checkout.path, "src"),
      env: {HOME: home, PATH: pathWithGitHub(home)},
      input: JSON.stringify({session_id: "1"}),
      stdout: {},
      stderr: {},
      timeoutMs: 60_000,
    });
    return {code, stdout: stdout.toString(), stderr: stderr.toString()};
  };
  // The test wrote this file with a model and no hooks, so it can be read for them only now that
  // the app has added its own.
  const {hooks} = JSON.parse(readFileSync(join(home, ".claude/settings.json"), "utf8"));

  const started = await runAsAgent(hooks.SessionStart[0].hooks[0].command);
  const {additionalContext} = JSON.parse(started.stdout).hookSpecificOutput;
  // Takes the sample command out of the context: a line that ends in `<<'END'`, a single line of
  // input, and `END`. Without a match the command would be empty, which a shell runs with code 0,
  // so it is the check of the pages that would fail.
  const write = /^.* <<'END'\n.*\nEND$/m.exec(additionalContext)?.[0] ?? "";
  // Holds what quoting could break. JSON writes the line break as an escape, which keeps the input
  // on one line, and the quotes around `'END'` stop the shell from expanding `$HOME`.
  const note = `It's "quoted",\nand $HOME has two lines.`;
  // A function, because `replace` gives some `$` sequences in a replacement string a meaning of
  // their own.
  const command = write.replace(/"<Markdown.*>"/, () => JSON.stringify(note));
  await expect.poll(() => runAsAgent(command), SLOW_POLL).toMatchObject({code: 0});
  expect(knowledgePages(service.core).list(room)).toContainEqual(expect.objectContaining({body: note}));

  // The hook must succeed silently, even in the turn whose work is withheld. The reason for that
  // is read from the result file instead.
  const endTurn = async () =>
    expect(await runAsAgent(hooks.Stop[0].hooks[0].command)).toEqual({code: 0, stdout: "", stderr: ""});
  // Gives an empty string while the remote has no branch under `tobble`, and otherwise the content
  // of `src/a.txt` on that branch.
  const published = () => {
    const ref = remote.git("for-each-ref", "--format=%(refname)", "refs/heads/tobble");
    return ref && remote.git("show", `${ref}:src/a.txt`);
  };
  expect(published()).toBe("");
  checkout.write({"src/a.txt": "by the agent"});
  await endTurn();
  await expect.poll(published, SLOW_POLL).toBe("by the agent");

  await invoke(`openProjectWindow("${room.id}")`);
  const studio = await projectWindow(desktop, room.id);
  await studio.getByLabel("Project agents: 1 agent working").click();
  await studio.getByText("External Claude Code").waitFor();

  simulateGitHub(home, "public");
  checkout.write({"src/a.txt": "not for everyone"});
  await endTurn();
  const result = join(checkout.path, ".git/tobble/result");
  // The outcome is awaited first, since an immediate look at the remote could come before the turn
  // was handled. After it, the branch that held "by the agent" must be gone, not merely lack the
  // new text.
  await expect.poll(() => readFileSync(result, "utf8"), SLOW_POLL).toMatch(/public/);
  expect(published()).toBe("");
});
