import {devNull} from "node:os";
import {type ProcessOptions, runProcess} from "#shared/processes/run-process.ts";
import {Failure} from "./failure.ts";
import {inheritedEnvironment} from "./git-environment.ts";

const LOCAL_TIMEOUT_MS = 60_000;
/** Shorter than the app's own grace, so that Git can remove its lock files before the app kills the group. */
const KILL_GRACE_MS = 1000;
const CLOSE_GRACE_MS = 500;

/** Hooks can be tracked files, so running them would execute fetched code that the user has not seen. */
const GLOBAL_OPTIONS = ["--no-optional-locks", "-c", `core.hooksPath=${devNull}`];

/** An entry of Git's `--raw -z` diff format, plain or combined: the resulting blob and its path. */
export const RAW_CHANGE = /:[^\0]* ([0-9a-f]{40,64}) [A-Z]+\0([^\0]+)\0/g;

export type Git = ReturnType<typeof createGit>;

/**
 * Runs Git in the current directory with the user's own configuration and credentials. Its processes stay in this
 * process's group, which the app kills if this process does not end in time.
 */
export function createGit(signal: AbortSignal, variables: NodeJS.ProcessEnv = {}) {
  const env = {
    ...inheritedEnvironment(),
    // Inherited, it would break any Electron-based credential manager.
    ELECTRON_RUN_AS_NODE: undefined,
    GIT_TERMINAL_PROMPT: "0",
    // Errors are classified by their English text.
    LC_ALL: "C",
    ...variables,
  };

  /** Throws if Git could not start or the command was terminated; the caller interprets the exit code. */
  async function run(args: readonly string[], options: Partial<ProcessOptions> = {}) {
    const {code, stdout, stderr, failure, timedOut} = await runProcess("git", [...GLOBAL_OPTIONS, ...args], {
      env,
      shareGroup: true,
      signal,
      timeoutMs: LOCAL_TIMEOUT_MS,
      killGraceMs: KILL_GRACE_MS,
      closeGraceMs: CLOSE_GRACE_MS,
      stdout: {},
      stderr: {},
      ...options,
    });
    if (failure?.kind === "aborted") throw new Failure("stopped", "Stopped.");
    if (failure?.kind === "spawn") throw new Failure("refused", "Git is not installed.", failure);
    return {code, stdout, stderr: stderr.toString(), timedOut};
  }

  /** Returns the output without its final newline, or undefined for exit code 1, Git's "no such thing". */
  async function find(args: readonly string[], options?: Partial<ProcessOptions>) {
    const {code, stdout} = await run(args, options);
    if (code === 1) return undefined;
    if (code !== 0) throw commandFailed(args);
    return stdout.toString().replace(/\n$/, "");
  }

  return {
    run,
    find,
    async output(args: readonly string[], options?: Partial<ProcessOptions>): Promise<string> {
      const output = await find(args, options);
      if (output === undefined) throw commandFailed(args);
      return output;
    },
    commitOf: (revision: string) => find(["rev-parse", "--verify", "--quiet", `${revision}^{commit}`]),
  };
}

const commandFailed = ([command]: readonly string[]) => new Failure("error", `git ${command} failed.`);
