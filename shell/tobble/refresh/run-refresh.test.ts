import {tmpdir} from "node:os";
import {expect, test} from "vitest";
import {connectEnvironment} from "../runner.ts";
import {scriptedRunner} from "../testing/scripted-runner.ts";
import {runRefresh} from "./run-refresh.ts";

const REPORT = `echo '{"ok":true,"reason":"behind","behind":3,"ahead":1}'`;

test.for([
  [
    "the last line, whatever the exit code",
    `echo progress; ${REPORT}; exit 1`,
    {ok: true, behind: 3, ahead: 1},
  ],
  [
    "invalid counts as unknown",
    `echo '{"ok":true,"reason":"${"r".repeat(50)}","behind":"3","ahead":2.5,"fastForwarded":1,"message":7}'`,
    {reason: "r".repeat(40), behind: null, ahead: null, fastForwarded: false, message: undefined},
  ],
  ["a report without a reason as an error", `echo '{"ok":true}'`, {ok: false, reason: "error"}],
  ["only the first 64 KiB", `head -c 70000 /dev/zero; echo; ${REPORT}`, {ok: false, message: "no answer"}],
] as const)("reads %s", async ([, script, expected]) => {
  const env = connectEnvironment({}, {});
  expect(await runRefresh({runner: scriptedRunner(script), cwd: tmpdir(), env})).toMatchObject(expected);
});

test("reports a timeout as slow", async () => {
  const options = {runner: scriptedRunner("sleep 300"), cwd: tmpdir(), env: connectEnvironment({}, {})};
  expect(await runRefresh({...options, timeoutMs: 10})).toMatchObject({ok: false, reason: "slow"});
});
