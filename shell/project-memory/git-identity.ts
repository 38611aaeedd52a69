import {realpath} from "node:fs/promises";
import {runProcess} from "#shared/processes/run-process.ts";
import {userEnvironment} from "../git/sealed-git.ts";

const TIMEOUT_MS = 5000;
const MAX_OUTPUT_BYTES = 8192;

async function git(folder: string, ...args: string[]): Promise<string> {
  const {code, stdout, failure} = await runProcess("git", ["-C", folder, ...args], {
    env: {...userEnvironment(), GIT_TERMINAL_PROMPT: "0", GIT_CONFIG_COUNT: "0"},
    timeoutMs: TIMEOUT_MS,
    stdout: {maxBytes: MAX_OUTPUT_BYTES},
  });
  if (code !== 0 || failure) throw new Error(`git ${args[0]} failed.`, {cause: failure});
  return stdout.toString().trim();
}

/** Reads which repository a folder belongs to and which project that is connected to. Throws if there is none. */
export async function readGitIdentity(path: string) {
  const folder = await realpath(path);
  return {
    folder,
    commonDir: await realpath(await git(folder, "rev-parse", "--path-format=absolute", "--git-common-dir")),
    projectId: await git(folder, "config", "--get", "tobble.project"),
  };
}
