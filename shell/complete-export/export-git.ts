import type {ChildProcess} from "node:child_process";
import {signalGroup, startInGroup, startInGroupWritingTo} from "#shared/processes/process-group.ts";
import {environment, gitFlags, userEnvironment} from "../git/sealed-git.ts";
import {
  cancelled,
  check,
  FullExportError,
  type GitFailureRule,
  gitFailureCode,
  refusal,
  refuse,
  systemCode,
} from "./export-errors.ts";
import type {ExportSession} from "./export-records.ts";

/** Older versions drop refs when they are given many. */
export const MIN_GIT_VERSION = [2, 38, 0] as const;

const METADATA_TIMEOUT_MS = 60_000;
const IDLE_TIMEOUT_MS = 300_000;
const MAX_STDOUT_BYTES = 1024 * 1024 * 1024;
const KEPT_STDERR_CHARACTERS = 65_536;

/** In front of every command of an export. */
const GIT_FLAGS: readonly string[] = [
  ...gitFlags,
  "-c",
  "core.untrackedCache=false",
  "-c",
  "core.quotePath=false",
];

/** The sealed environment with a private folder as Git's home; every path is taken literally. */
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
  /** Exit statuses that count as success. */
  readonly ok?: readonly number[];
  /** Takes the output as it arrives; nothing is collected then. What it throws ends the run. */
  readonly onStdout?: (piece: Buffer) => void;
  readonly onStderr?: (text: string) => void;
  /** An open file that receives the output in place of this program. */
  readonly outputFile?: number;
  /** The command may run for long: it is limited by silence, not by its whole time. */
  readonly streamed?: boolean;
  /** More milliseconds of silence that a streamed command is allowed. */
  readonly patienceMs?: number;
  /** Without the flags in front. */
  readonly raw?: boolean;
  /** What an unexpected exit status means. */
  readonly failure?: GitFailureRule;
  readonly maxStdout?: number;
}

export interface GitAnswer {
  readonly code: number;
  readonly stdout: Buffer;
  readonly stderr: string;
}

/** An unexpected exit that the caller judges itself. */
export class GitFailure extends Error {
  override readonly name = "GitFailure";
  readonly exit: number | null;
  readonly stderr: string;

  constructor(exit: number | null, stderr: string) {
    super("Git failed.");
    this.exit = exit;
    this.stderr = stderr;
  }
}

/**
 * Runs one Git command in a process group of its own. The answer, or the refusal, comes only when the child has
 * ended and its output is closed, so nothing of a run outlives it. The first fault decides the refusal.
 */
export async function runGit(
  signal: AbortSignal,
  args: readonly string[],
  options: GitRunOptions,
): Promise<GitAnswer> {
  check(signal);
  const {ok = [0], maxStdout = MAX_STDOUT_BYTES, onStdout, onStderr} = options;
  const pieces: Buffer[] = [];
  let collected = 0;
  let stderr = "";
  let fault: unknown;
  let timer: NodeJS.Timeout | undefined;
  let child: ChildProcess;
  try {
    child = start(args, options);
  } catch (error) {
    throw startFailure(error);
  }

  const fail = (error: unknown) => {
    fault ??= error;
    signalGroup(child, "SIGKILL");
  };
  const arm = () => {
    clearTimeout(timer);
    const limit = options.streamed ? IDLE_TIMEOUT_MS + (options.patienceMs ?? 0) : METADATA_TIMEOUT_MS;
    timer = setTimeout(() => fail(refusal("INTERNAL")), limit);
  };
  const onAbort = () => fail(cancelled());

  arm();
  signal.addEventListener("abort", onAbort, {once: true});
  try {
    return await new Promise((resolve, reject) => {
      child.stdout?.on("data", (piece: Buffer) => {
        if (options.streamed) arm();
        if (fault !== undefined) return;
        if (onStdout !== undefined) {
          try {
            onStdout(piece);
          } catch (error) {
            fail(error);
          }
          return;
        }
        collected += piece.length;
        if (collected > maxStdout) fail(refusal("INTERNAL"));
        else pieces.push(piece);
      });
      child.stderr?.setEncoding("utf8").on("data", (text: string) => {
        if (options.streamed) arm();
        stderr = (stderr + text).slice(-KEPT_STDERR_CHARACTERS);
        if (fault !== undefined) return;
        try {
          onStderr?.(text);
        } catch {
          // Progress is only shown; it never decides a run.
        }
      });
      // Git may end before it has read everything; its exit status tells whether that was right.
      child.stdin?.on("error", () => {});
      child.stdin?.end(options.input);
      child.on("error", error => {
        if (child.pid === undefined) reject(startFailure(error));
        else fail(startFailure(error));
      });
      child.on("close", exit => {
        if (fault !== undefined) reject(fault);
        else if (exit !== null && ok.includes(exit))
          resolve({code: exit, stdout: Buffer.concat(pieces, collected), stderr});
        else {
          const code = gitFailureCode(stderr, options.failure);
          reject(code === undefined ? new GitFailure(exit, stderr) : refusal(code));
        }
      });
    });
  } finally {
    clearTimeout(timer);
    signal.removeEventListener("abort", onAbort);
  }
}

function start(args: readonly string[], {raw, outputFile, cwd, env}: GitRunOptions): ChildProcess {
  const all = raw ? args : [...GIT_FLAGS, ...args];
  return outputFile === undefined
    ? startInGroup("git", all, {cwd, env})
    : startInGroupWritingTo(outputFile, "git", all, {cwd, env});
}

function startFailure(error: unknown): FullExportError {
  return refusal(systemCode(error) === "ENOENT" ? "GIT_UNAVAILABLE" : "INTERNAL");
}

type ProbeOptions = Omit<GitRunOptions, "cwd" | "env">;
type ProbeSession = Pick<ExportSession, "signal" | "probe">;

/** A sealed command that looks at metadata from the session's scratch folder. */
export function metadataGit(
  {signal, probe}: ProbeSession,
  args: readonly string[],
  options?: ProbeOptions,
): Promise<GitAnswer> {
  return runGit(signal, args, {...options, cwd: probe, env: gitEnvironment(probe)});
}

/** A lookup in the user's own Git configuration, which sealed commands do not see. */
export function userGit(
  {signal, probe}: ProbeSession,
  args: readonly string[],
  options?: ProbeOptions,
): Promise<GitAnswer> {
  return runGit(signal, args, {...options, cwd: probe, env: userEnvironment()});
}

/** The version of the Git that is there, as "x.y.z"; refuses when there is none or it is too old. */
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

/** Waits, unless the signal aborts. */
export async function sleep(milliseconds: number, signal: AbortSignal): Promise<void> {
  check(signal);
  await new Promise<void>((resolve, reject) => {
    const onAbort = () => {
      clearTimeout(timer);
      reject(cancelled());
    };
    const timer = setTimeout(() => {
      signal.removeEventListener("abort", onAbort);
      resolve();
    }, milliseconds);
    signal.addEventListener("abort", onAbort, {once: true});
  });
}
