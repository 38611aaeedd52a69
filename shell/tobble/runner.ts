import {isAbsolute, join} from "node:path";
import {type ProcessOptions, runProcess} from "#shared/processes/run-process.ts";

const KEEP = [
  "HOME",
  "USER",
  "LOGNAME",
  "SHELL",
  "TMPDIR",
  "LANG",
  "LC_ALL",
  "LC_CTYPE",
  "SSH_AUTH_SOCK",
  "XDG_CONFIG_HOME",
  "CODEX_HOME",
  "CLAUDE_CONFIG_DIR",
  "HTTPS_PROXY",
  "HTTP_PROXY",
  "NO_PROXY",
  "ALL_PROXY",
  "https_proxy",
  "http_proxy",
  "no_proxy",
  "all_proxy",
];

/** Where Git LFS and credential managers are installed; an app opened from the Dock does not have them on PATH. */
export const HOMEBREW_FOLDERS = ["/opt/homebrew/bin", "/usr/local/bin"];
const EXTRA_PATH = [...HOMEBREW_FOLDERS, "/usr/bin", "/bin", "/usr/sbin", "/sbin"];

const OUTPUT_CAP = 65_536;
const CLOSE_GRACE_MS = 500;
const KILL_GRACE_MS = 3000;

export type Environment = Readonly<Record<string, string>>;

/** How the Tobble CLI is started. */
export interface TobbleRunner {
  readonly file: string;
  /** Placed before the CLI's own arguments. */
  readonly args: readonly string[];
  readonly env: Environment;
}

export type GetRunner = (checkout: string) => TobbleRunner | Promise<TobbleRunner>;

export interface TobbleRunOptions
  extends Pick<ProcessOptions, "signal" | "killGraceMs" | "spawn" | "timers"> {
  readonly runner: TobbleRunner;
  readonly cwd: string;
  readonly args: readonly string[];
  readonly env: Environment;
  readonly timeoutMs: number;
}

export interface TobbleRunResult {
  /** Null if the CLI was killed by a signal or never started. */
  readonly code: number | null;
  readonly spawnError: boolean;
  readonly timedOut: boolean;
  readonly cancelled: boolean;
  readonly stdout: string;
  readonly stderr: string;
}

/** The CLI's bundle, below the resources folder of a packaged app or the build output in development. */
export const entryScriptIn = (folder: string) => join(folder, "tobble", "bin", "tobble.mjs");

/** Relative entries are dropped: they would resolve inside the checkout. */
export const absolutePathEntries = ({PATH = ""}: NodeJS.ProcessEnv) => PATH.split(":").filter(isAbsolute);

/** Builds the CLI's whole environment from an allow-list, which keeps the user's own Git credentials working. */
export function connectEnvironment(source: NodeJS.ProcessEnv, runnerEnv: Environment): Environment {
  const kept = KEEP.flatMap(name => (typeof source[name] === "string" ? [[name, source[name]]] : []));
  const path = new Set([...absolutePathEntries(source), ...EXTRA_PATH]);
  return {...Object.fromEntries(kept), PATH: [...path].join(":"), GIT_TERMINAL_PROMPT: "0", ...runnerEnv};
}

/** Runs the CLI in its own process group. Never rejects. */
export async function runTobble({
  runner,
  args,
  killGraceMs = KILL_GRACE_MS,
  ...options
}: TobbleRunOptions): Promise<TobbleRunResult> {
  const output = {maxBytes: OUTPUT_CAP, truncate: true};
  const {code, failure, timedOut, stdout, stderr} = await runProcess(runner.file, [...runner.args, ...args], {
    ...options,
    killGraceMs,
    closeGraceMs: CLOSE_GRACE_MS,
    stdout: output,
    stderr: output,
  });
  return {
    code,
    spawnError: failure?.kind === "spawn",
    timedOut,
    cancelled: options.signal?.aborted ?? false,
    stdout: stdout.toString(),
    stderr: stderr.toString(),
  };
}
