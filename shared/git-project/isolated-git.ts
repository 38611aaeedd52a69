import {mkdir} from "node:fs/promises";
import {devNull} from "node:os";
import {join} from "node:path";
import {makePrivateFolder, removePrivateFolder} from "../files/plain-files.ts";
import {type ProcessFailure, runProcess} from "../processes/run-process.ts";
import {
  cancelled,
  fail,
  GitProjectError,
  type GitProjectSettings,
  METADATA_BYTES,
  overdue,
} from "./transfer-settings.ts";

const DIAGNOSTICS_BYTES = 65_536;
/** The output cap for commands that normally print nothing. */
export const QUIET_OUTPUT_BYTES = 4096;

type Bytes = string | Uint8Array;

export interface GitRunOptions {
  /** Streamed to standard input with backpressure. */
  readonly input?: Iterable<Bytes> | AsyncIterable<Bytes>;
  readonly maxOutput?: number;
  /** Receives each chunk instead of the result. If it throws, the run fails with that error. */
  readonly output?: (chunk: Buffer) => void;
}

export type GitRun = (args: readonly string[], options?: GitRunOptions) => Promise<Buffer>;

export interface IsolatedGit {
  /** A private folder, removed when the work ends. */
  readonly root: string;
  /** A bare repository inside that folder. */
  readonly repo: string;
  /** Runs Git in that repository. */
  readonly git: GitRun;
}

/** Runs `work` with a temporary bare repository, isolated from the user's and the system's Git configuration. */
export async function isolated<Result>(
  settings: GitProjectSettings,
  work: (isolated: IsolatedGit) => Promise<Result>,
): Promise<Result> {
  settings.check();
  const root = await makePrivateFolder("tobble-git-project-", settings.tempDirectory);
  try {
    const empty = join(root, "empty");
    const repo = join(root, "repo.git");
    await mkdir(empty, {mode: 0o700});
    const run: GitRun = (args, options) =>
      runGit([...flags(empty), ...args], root, environment(root, empty), settings, options);
    const init = ["init", "--bare", "--quiet", "--object-format=sha1", `--template=${empty}`, repo];
    await run(init, {maxOutput: QUIET_OUTPUT_BYTES});
    return await work({root, repo, git: (args, options) => run([`--git-dir=${repo}`, ...args], options)});
  } finally {
    await removePrivateFolder(root);
  }
}

/** Git's complete environment; nothing is inherited. */
function environment(root: string, empty: string): Record<string, string> {
  return {
    PATH: "/usr/bin:/bin",
    HOME: root,
    XDG_CONFIG_HOME: root,
    TMPDIR: root,
    LANG: "C",
    LC_ALL: "C",
    TZ: "UTC",
    GIT_CONFIG_NOSYSTEM: "1",
    GIT_CONFIG_SYSTEM: devNull,
    GIT_CONFIG_GLOBAL: devNull,
    GIT_CONFIG_COUNT: "0",
    GIT_ATTR_NOSYSTEM: "1",
    GIT_TEMPLATE_DIR: empty,
    GIT_NO_REPLACE_OBJECTS: "1",
    GIT_TERMINAL_PROMPT: "0",
    GIT_OPTIONAL_LOCKS: "0",
    GIT_ALLOW_PROTOCOL: "",
  };
}

/** Packs are written without deltas because the bundle inspector rejects them. */
function flags(empty: string): readonly string[] {
  const overrides = [
    `core.hooksPath=${empty}`,
    `init.templateDir=${empty}`,
    `core.attributesFile=${devNull}`,
    "core.fsmonitor=false",
    "core.autocrlf=false",
    "core.protectHFS=true",
    "core.protectNTFS=true",
    "gc.auto=0",
    "maintenance.auto=false",
    "protocol.allow=never",
    "pack.threads=1",
    "pack.window=0",
    "pack.depth=0",
  ];
  return ["--no-pager", ...overrides.flatMap(override => ["-c", override])];
}

async function runGit(
  args: readonly string[],
  cwd: string,
  env: Record<string, string>,
  {gitPath, signal, deadline, check}: GitProjectSettings,
  {input = [], maxOutput = METADATA_BYTES, output}: GitRunOptions = {},
): Promise<Buffer> {
  check();
  const {code, stdout, failure} = await runProcess(gitPath, args, {
    cwd,
    env,
    signal,
    timeoutMs: Math.max(1, deadline - performance.now()),
    input: readable(input, check),
    stdout: {maxBytes: maxOutput, onData: output},
    stderr: {maxBytes: DIAGNOSTICS_BYTES},
  });
  if (failure !== undefined) throw toError(failure);
  if (code !== 0) fail("git-failed", "Git rejected the project transfer.");
  return stdout;
}

function toError(failure: ProcessFailure): unknown {
  switch (failure.kind) {
    case "aborted":
      return cancelled();
    case "timeout":
      return overdue();
    case "spawn":
      return new GitProjectError("git-unavailable", "A supported local Git executable is required.");
    case "output-limit":
      return new GitProjectError(
        "output-limit",
        failure.stream === "stdout"
          ? "Git returned too much project data."
          : "Git returned too much diagnostic data.",
      );
    case "input":
      return failure.cause instanceof GitProjectError
        ? failure.cause
        : new GitProjectError("git-failed", "Git could not process the project transfer.");
    case "consumer":
      return failure.cause;
  }
}

/** Checks for cancellation between chunks, and distinguishes a failing source from a broken pipe. */
async function* readable(input: Iterable<Bytes> | AsyncIterable<Bytes>, check: () => void) {
  try {
    for await (const chunk of input) {
      check();
      yield chunk;
    }
  } catch (error) {
    throw error instanceof GitProjectError
      ? error
      : new GitProjectError("git-failed", "Git could not read project data.");
  }
}
