import {join} from "node:path";
import {expect, test} from "vitest";
import {runProcess} from "#shared/processes/run-process.ts";
import {COMPILE_CACHE} from "#shared/processes/testing/compile-cache.ts";
import {githubCheckout, pathWithGitHub} from "../testing/checkouts.ts";

const LAUNCHER = "/home/ada/.local/share/lumora/bin/tobble";
const CLI = join(import.meta.dirname, "../bin/tobble.ts");

/** Runs `tobble hook` like an agent that sends its event on standard input. */
async function runHook(
  cwd: string,
  home: string,
  args: readonly string[],
  input: string | AsyncIterable<string>,
) {
  const {code, stdout, stderr, failure} = await runProcess(process.execPath, [CLI, "hook", ...args], {
    cwd,
    env: {
      HOME: home,
      PATH: pathWithGitHub(home),
      NODE_COMPILE_CACHE: COMPILE_CACHE,
      TOBBLE_SELF: LAUNCHER,
      // Set if the agent was started by one of Git's own hooks.
      GIT_DIR: "/nowhere",
      GIT_INDEX_FILE: "/nowhere/index",
    },
    input,
    stdout: {},
    stderr: {},
    timeoutMs: 60_000,
  });
  return {code, stdout: stdout.toString(), stderr: stderr.toString(), failure};
}

test("tells an agent about the project's knowledge, and starts publishing when its turn ends", async () => {
  const {checkout, upstream, workshop} = githubCheckout();
  const {home} = workshop;
  checkout.write({"src/new.txt": "new"});
  const folder = join(checkout.path, "src");
  const event = JSON.stringify({session_id: "abc-1", cwd: folder, hook_event_name: "SessionStart"});
  const silent = {code: 0, stdout: "", stderr: ""};
  expect(await runHook(folder, home, ["session-start", "claude"], event)).toMatchObject(silent);

  checkout.git("config", "tobble.project", "room_a");
  const started = await runHook(folder, home, ["session-start", "claude"], event);
  expect(started).toMatchObject({code: 0, stderr: ""});
  expect(JSON.parse(started.stdout).hookSpecificOutput).toEqual({
    hookEventName: "SessionStart",
    additionalContext: expect.stringContaining(
      `'${LAUNCHER}' knowledge --tool claude --session abc-1 '{"op":"list"}'`,
    ),
  });

  // An agent that never closes the pipe.
  const endless = async function* () {
    for (;;) yield "x".repeat(10_000);
  };
  expect(await runHook(folder, home, ["stop", "codex"], endless())).toMatchObject(silent);
  await expect.poll(() => upstream.git("log", "--all", "--format=%s")).toContain("Codex");
});
