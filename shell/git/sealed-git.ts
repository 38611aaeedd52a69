import {devNull} from "node:os";
import {runProcess} from "#shared/processes/run-process.ts";
import {RepositoryTransferError, sourceError} from "#shared/repository-transfer/transfer-errors.ts";

const INSPECTION_TIMEOUT_MS = 15_000;
const INSPECTION_OUTPUT_BYTES = 65_536;

/**
 * Stands in front of every command that looks at a user's repository: nothing that the repository or the
 * user configured may run, ask, write or reach the network. Callers may append `-c` settings of their own.
 */
export const gitFlags: readonly string[] = Object.freeze([
  "--no-pager",
  "--no-optional-locks",
  ...[
    "core.fsmonitor=false",
    `core.hooksPath=${devNull}`,
    "core.pager=",
    "credential.helper=",
    "protocol.allow=never",
    "submodule.recurse=false",
    "maintenance.auto=false",
    "gc.auto=0",
  ].flatMap(setting => ["-c", setting]),
]);

/**
 * The whole environment of a sealed Git run; nothing of the shell's own is passed on. `control` is a private
 * folder in which Git finds no user files. With `objects`, Git reads that object store and no other.
 */
export function environment(control: string, objects?: string): Record<string, string> {
  return {
    PATH: "/usr/bin:/bin:/opt/homebrew/bin",
    HOME: control,
    TMPDIR: control,
    LC_ALL: "C",
    GIT_CONFIG_NOSYSTEM: "1",
    GIT_CONFIG_GLOBAL: devNull,
    GIT_ATTR_NOSYSTEM: "1",
    GIT_TERMINAL_PROMPT: "0",
    GIT_OPTIONAL_LOCKS: "0",
    GIT_NO_LAZY_FETCH: "1",
    GIT_NO_REPLACE_OBJECTS: "1",
    GIT_ALLOW_PROTOCOL: "",
    ...(objects === undefined ? {} : {GIT_OBJECT_DIRECTORY: objects, GIT_ALTERNATE_OBJECT_DIRECTORIES: ""}),
  };
}

/** The user's own environment for reading the user's Git configuration, free of variables that redirect Git. */
export function userEnvironment(): Record<string, string> {
  const kept: Record<string, string> = {};
  for (const [name, value] of Object.entries(process.env))
    if (value !== undefined && !name.toUpperCase().startsWith("GIT_")) kept[name] = value;
  return kept;
}

export function checkNotAborted(signal: AbortSignal | undefined): void {
  if (signal?.aborted) throw sourceError("ABORTED");
}

/**
 * Runs one short, sealed, read-only Git command in `control` and answers its output. With `allowAbsent`, exit
 * status 1 means that there is nothing to tell.
 */
export async function git(
  command: readonly string[],
  control: string,
  signal: AbortSignal | undefined,
  allowAbsent = false,
): Promise<Buffer> {
  checkNotAborted(signal);
  const output = {maxBytes: INSPECTION_OUTPUT_BYTES};
  const {code, stdout, failure} = await runProcess("git", [...gitFlags, ...command], {
    cwd: control,
    env: environment(control),
    signal,
    timeoutMs: INSPECTION_TIMEOUT_MS,
    abandonOnStop: true,
    stdout: output,
    stderr: output,
  });
  if (failure === undefined && code === 0) return stdout;
  if (failure === undefined && code === 1 && allowAbsent) return Buffer.alloc(0);
  checkNotAborted(signal);
  throw new RepositoryTransferError("GIT_READ_FAILED", "Read-only Git metadata inspection failed.");
}
