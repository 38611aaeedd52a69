import {execFileSync} from "node:child_process";
import {readFileSync, rmSync} from "node:fs";
import {join} from "node:path";
import {writeTestFiles} from "#shell/git/testing/repositories.ts";

/** What the wrapper does at one of its calls. `$@` are Git's arguments. */
const INTERRUPTIONS = {
  fail: "exit 1",
  "kill before": "kill -KILL -$(ps -o pgid= -p $$ | tr -d ' ')",
  "kill after": `"$real" "$@"; kill -KILL -$(ps -o pgid= -p $$ | tr -d ' ')`,
};
export type GitInterruption = keyof typeof INTERRUPTIONS;
export const GIT_INTERRUPTIONS = Object.keys(INTERRUPTIONS) as GitInterruption[];

/**
 * Puts a `git` into `folder` that runs the real one, except that call number `at`, counted from 0, fails or kills its
 * process group. Returns a function that lists the calls.
 */
export function interruptGit(
  folder: string,
  {at, how}: {readonly at: number; readonly how: GitInterruption},
): () => string[] {
  const real = execFileSync("sh", ["-c", "command -v git"], {encoding: "utf8"}).trim();
  const log = join(folder, "git-calls");
  rmSync(log, {force: true});
  const script = `#!/bin/sh
real='${real}'
echo "$*" >> '${log}'
[ "$(wc -l < '${log}')" -eq ${at + 1} ] && { ${INTERRUPTIONS[how]}; }
exec "$real" "$@"
`;
  writeTestFiles(folder, {git: {executable: script}});
  return () => readFileSync(log, "utf8").trimEnd().split("\n");
}
