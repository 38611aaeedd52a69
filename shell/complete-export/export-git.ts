import {StringDecoder} from "node:string_decoder";
import {setTimeout} from "node:timers/promises";
import {isErrno} from "#shared/files/errno.ts";
import {type ProcessFailure, runProcess} from "#shared/processes/run-process.ts";
import {environment, gitFlags, userEnvironment} from "../git/sealed-git.ts";
import {
  cancelled,
  check,
  FullExportError,
  type GitFailureRule,
  gitFailureCode,
  refusal,
  refuse,
} from "./export-errors.ts";

/** Older versions drop refs when they are given many. */
export const MIN_GIT_VERSION = [2, 38, 0] as const;

const METADATA_TIMEOUT_MS = 60_000;
const IDLE_TIMEOUT_MS = 300_000;
const MAX_STDOUT_BYTES = 1024 * 1024 * 1024;
const KEPT_STDERR_CHARACTERS = 65_536;

const GIT_FLAGS: readonly string[] = [
  ...gitFlags,
  "-c",
  "core.untrackedCache=false",
  "-c",
  "core.quotePath=false",
];

/** The sealed environment, with a private folder as Git's home and literal pathspecs. */
export function gitEnvironment(
  folder: string,
  extra: Readonly<Record<string, string>> = {},
): Record<string, string> {
  return {...environment(folder), XDG_CONFIG_HOME: folder, GIT_LITERAL_PATHSPECS: "1", ...extra};
}

export interface GitRunOptions {
  readonly cwd: string;
  /** The child's whole environment. */
  readonly env: Readonly<Record<string, string>>;
  readonly input?: string | Uint8Array;
  /** Exit codes that count as success. */
  readonly ok?: readonly number[];
  /** Receives each chunk instead of the result. If it throws, the run fails with that error. */
  readonly onStdout?: (chunk: Buffer) => void;
  readonly onStderr?: (text: string) => void;
  /** A file descriptor that Git writes its output to directly. */
  readonly outputFile?: number;
  /** For long-running commands: uses an idle timeout instead of a total one. */
  readonly streamed?: boolean;
  /** Extends the idle timeout of a streamed command. */
  readonly extraIdleMs?: number;
  /** Omits `GIT_FLAGS`. */
  readonly raw?: boolean;
  /** Maps an unexpected exit code to an error code. */
  readonly failure?: GitFailureRule;
  readonly maxStdout?: number;
}

export interface GitResult {
  readonly code: number;
  readonly stdout: Buffer;
  readonly stderr: string;
}

/** An unexpected exit code that no `failure` rule mapped; the caller handles it. Does not keep Git's output. */
export class GitFailure extends Error {
  override readonly name = "GitFailure";

  constructor(exit: number | null) {
    super(`Git failed with exit code ${exit}.`);
  }
}

/** Runs one Git command. Settles only after the child has exited and closed its output, so nothing outlives it. */
export async function runGit(
  signal: AbortSignal,
  args: readonly string[],
  options: GitRunOptions,
): Promise<GitResult> {
  check(signal);
  const {cwd, env, input, streamed, ok = [0], maxStdout = MAX_STDOUT_BYTES, onStdout, onStderr} = options;
  const decoder = new StringDecoder();
  let stderr = "";
  const onStderrData = (chunk: Buffer) => {
    const text = decoder.write(chunk);
    stderr = (stderr + text).slice(-KEPT_STDERR_CHARACTERS);
    try {
      onStderr?.(text);
    } catch {
      // A failing progress listener must not fail the command.
    }
  };
  const {code, stdout, failure} = await runProcess("git", options.raw ? args : [...GIT_FLAGS, ...args], {
    cwd,
    env,
    signal,
    input,
    timeoutMs: streamed ? IDLE_TIMEOUT_MS + (options.extraIdleMs ?? 0) : METADATA_TIMEOUT_MS,
    resetTimeoutOnOutput: streamed,
    stdout: options.outputFile ?? (onStdout ? {onData: onStdout} : {maxBytes: maxStdout}),
    stderr: {onData: onStderrData},
  });
  if (failure !== undefined) throw toError(failure);
  if (code !== null && ok.includes(code)) return {code, stdout, stderr};
  const errorCode = gitFailureCode(stderr, options.failure);
  throw errorCode === undefined ? new GitFailure(code) : refusal(errorCode);
}

function toError(failure: ProcessFailure): unknown {
  if (failure.kind === "aborted") return cancelled();
  if (failure.kind === "consumer") return failure.cause;
  const cause = "cause" in failure ? failure.cause : new Error(`Git was stopped: ${failure.kind}.`);
  return refusal(failure.kind === "spawn" && isErrno(cause, "ENOENT") ? "GIT_UNAVAILABLE" : "INTERNAL", {
    cause,
  });
}

type ProbeOptions = Omit<GitRunOptions, "cwd" | "env">;

interface ProbeSession {
  readonly signal: AbortSignal;
  /** A private scratch folder. */
  readonly probe: string;
}

/** Runs a sealed metadata query from the session's scratch folder. */
export function metadataGit(
  {signal, probe}: ProbeSession,
  args: readonly string[],
  options?: ProbeOptions,
): Promise<GitResult> {
  return runGit(signal, args, {...options, cwd: probe, env: gitEnvironment(probe)});
}

/** Queries the user's own Git configuration, which sealed commands do not see. */
export function userGit(
  {signal, probe}: ProbeSession,
  args: readonly string[],
  options?: ProbeOptions,
): Promise<GitResult> {
  return runGit(signal, args, {...options, cwd: probe, env: userEnvironment()});
}

/** Returns the installed Git's version as "x.y.z"; throws if Git is missing or too old. */
export async function requireGit(session: ProbeSession, override?: string): Promise<string> {
  const version = /(\d+)\.(\d+)(?:\.(\d+))?/.exec(override ?? (await versionText(session)));
  if (version === null) refuse("GIT_UNAVAILABLE");
  const numbers = version.slice(1).map(digits => Number(digits ?? 0));
  const label = numbers.join(".");
  for (const [place, minimum] of MIN_GIT_VERSION.entries()) {
    const number = numbers[place] ?? 0;
    if (number > minimum) break;
    if (number < minimum) refuse("GIT_TOO_OLD", {version: label});
  }
  return label;
}

async function versionText(session: ProbeSession): Promise<string> {
  try {
    return (await metadataGit(session, ["--version"], {raw: true})).stdout.toString();
  } catch (error) {
    if (error instanceof FullExportError && error.code === "CANCELLED") throw error;
    refuse("GIT_UNAVAILABLE");
  }
}

/** Throws CANCELLED if the signal aborts. */
export async function sleep(milliseconds: number, signal: AbortSignal): Promise<void> {
  await setTimeout(milliseconds, undefined, {signal}).catch(() => check(signal));
}
