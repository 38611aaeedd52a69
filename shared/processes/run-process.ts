import {type ChildProcess, type SpawnOptions, spawn as spawnChild, spawnSync} from "node:child_process";
import {type Readable, Writable} from "node:stream";
import {pipeline} from "node:stream/promises";
import {type Schedule, scheduleOnce} from "../schedule.ts";

type Bytes = string | Uint8Array;

/** How an output stream is captured. */
export interface OutputPolicy {
  /** More output than this stops the run, unless `truncate` is set. Default: no cap. */
  readonly maxBytes?: number;
  /** Keeps the first `maxBytes` and drops the rest; the run continues. */
  readonly truncate?: boolean;
  /** Receives each chunk instead of the result. If it throws, the run is stopped. */
  readonly onData?: (chunk: Buffer) => void;
}

export interface ProcessOptions {
  readonly cwd?: string;
  /** The child's whole environment. Default: this process's. */
  readonly env?: NodeJS.ProcessEnv;
  /** Stops the run. If it is already aborted, nothing is spawned. */
  readonly signal?: AbortSignal;
  /** Stops the run after this long; null for a child whose lifetime the caller manages through `signal`. */
  readonly timeoutMs: number | null;
  /** Makes `timeoutMs` an idle timeout: captured output restarts it. */
  readonly resetTimeoutOnOutput?: boolean;
  /** Stopping sends SIGTERM, then SIGKILL after this long even if the child has exited. Default: SIGKILL only. */
  readonly killGraceMs?: number;
  /** How long to wait, after the child exits, for descendants that keep its pipes open. Default: until they close. */
  readonly closeGraceMs?: number;
  /** Keeps the child in this process's group, so that it does not survive a signal that kills the group. */
  readonly shareGroup?: boolean;
  /** Resolves as soon as the run is stopped: a child blocked on an unresponsive disk survives even SIGKILL. */
  readonly abandonOnStop?: boolean;
  /**
   * A string or buffer may be left unread by the child. An iterable is streamed with backpressure, and the run is
   * stopped if it throws or the pipe breaks. A function receives the pipe for interactive use, and write errors
   * are ignored. Default: the null device.
   */
  readonly input?: Bytes | Iterable<Bytes> | AsyncIterable<Bytes> | ((stdin: Writable) => void);
  /** Captured, piped to a stream (ended with the run) or written to a file descriptor. Default: discarded. */
  readonly stdout?: OutputPolicy | Writable | number;
  /** Default: discarded. */
  readonly stderr?: OutputPolicy;
  readonly spawn?: (program: string, args: readonly string[], options: SpawnOptions) => ChildProcess;
  readonly timers?: Schedule;
}

/** Why a run could not start or was stopped. A non-zero exit code is not a failure: the caller interprets it. */
export type ProcessFailure =
  | {readonly kind: "timeout" | "aborted"}
  | {readonly kind: "output-limit"; readonly stream: "stdout" | "stderr"}
  | {readonly kind: "spawn" | "input" | "consumer"; readonly cause: unknown};

export interface ProcessResult {
  /** Null if the child was killed by a signal, never started or was abandoned. */
  readonly code: number | null;
  readonly stdout: Buffer;
  readonly stderr: Buffer;
  /** The first failure, if any. A stopped child may still have exited with 0. */
  readonly failure: ProcessFailure | undefined;
  /** Whether the timeout fired, even after another failure. */
  readonly timedOut: boolean;
}

/** Takes milliseconds, except on an overloaded machine. */
const PS_TIMEOUT_MS = 10_000;
const HAS_PROCESS_GROUPS = process.platform !== "win32";

/**
 * Runs a program without a shell, by default as the leader of a new process group. Stopping it also stops its
 * descendants. Resolves when the child has exited and its pipes are closed. Never rejects: each caller maps the
 * result to its own errors.
 */
export function runProcess(
  program: string,
  args: readonly string[],
  options: ProcessOptions,
): Promise<ProcessResult> {
  if (options.signal?.aborted) return notStarted(options, {kind: "aborted"});
  const {cwd, env, input, stdout, stderr, spawn = spawnChild} = options;
  const pipeIf = (wanted: unknown) => (wanted === undefined ? "ignore" : "pipe");
  let child: ChildProcess;
  try {
    child = spawn(program, args, {
      cwd,
      env,
      shell: false,
      windowsHide: true,
      detached: HAS_PROCESS_GROUPS && !options.shareGroup,
      stdio: [pipeIf(input), typeof stdout === "number" ? stdout : pipeIf(stdout), pipeIf(stderr)],
    });
  } catch (cause) {
    return notStarted(options, {kind: "spawn", cause});
  }
  return new Promise(resolve => supervise(child, options, resolve));
}

async function notStarted({stdout}: ProcessOptions, failure: ProcessFailure): Promise<ProcessResult> {
  if (stdout instanceof Writable) stdout.end();
  return {code: null, stdout: Buffer.alloc(0), stderr: Buffer.alloc(0), failure, timedOut: false};
}

function supervise(
  child: ChildProcess,
  options: ProcessOptions,
  resolve: (result: ProcessResult) => void,
): void {
  const {signal, timeoutMs, killGraceMs, closeGraceMs, stdout, timers: schedule = scheduleOnce} = options;
  const chunks: Record<"stdout" | "stderr", Buffer[]> = {stdout: [], stderr: []};
  let code: number | null = null;
  let failure: ProcessFailure | undefined;
  let timedOut = false;
  let settled = false;
  let cancelTimeout: (() => void) | undefined;
  let cancelCloseGrace: (() => void) | undefined;
  let cancelKill: (() => void) | undefined;

  /** Leaves the kill timer running: descendants of a stopped child may have ignored SIGTERM. */
  function settle(): void {
    if (settled) return;
    settled = true;
    cancelTimeout?.();
    cancelCloseGrace?.();
    signal?.removeEventListener("abort", onAbort);
    for (const stream of [child.stdin, child.stdout, child.stderr]) stream?.destroy();
    if (stdout instanceof Writable) stdout.end();
    resolve({
      code,
      stdout: Buffer.concat(chunks.stdout),
      stderr: Buffer.concat(chunks.stderr),
      failure,
      timedOut,
    });
  }

  function stop(reason: ProcessFailure): void {
    if (settled || failure !== undefined) return;
    failure = reason;
    const tree = options.shareGroup && child.pid !== undefined ? processTree(child.pid) : undefined;
    const send = (name: NodeJS.Signals) => (tree ? signalEach(tree, name) : signalGroup(child, name));
    if (killGraceMs === undefined) send("SIGKILL");
    else {
      cancelKill = schedule(() => send("SIGKILL"), killGraceMs);
      send("SIGTERM");
    }
    child.stdin?.destroy();
    // Backpressure from a reader that has given up would keep the pipe open forever.
    if (stdout instanceof Writable) child.stdout?.destroy();
    if (options.abandonOnStop) {
      child.unref();
      settle();
    }
  }

  function onAbort(): void {
    stop({kind: "aborted"});
  }

  function armTimeout(): void {
    if (timeoutMs === null) return;
    cancelTimeout?.();
    cancelTimeout = schedule(() => {
      timedOut = true;
      stop({kind: "timeout"});
    }, timeoutMs);
  }

  function capture(stream: "stdout" | "stderr", {maxBytes = Infinity, truncate, onData}: OutputPolicy): void {
    let remaining = maxBytes;
    child[stream]?.on("data", (chunk: Buffer) => {
      if (settled) return;
      if (options.resetTimeoutOnOutput) armTimeout();
      const kept = chunk.length > remaining ? chunk.subarray(0, remaining) : chunk;
      remaining -= kept.length;
      if (kept !== chunk && !truncate) stop({kind: "output-limit", stream});
      if (kept.length === 0) return;
      // What a child prints while it shuts down is still collected, but no longer streamed.
      if (onData === undefined) chunks[stream].push(kept);
      else if (failure === undefined)
        try {
          onData(kept);
        } catch (cause) {
          stop({kind: "consumer", cause});
        }
    });
  }

  child.on("error", cause => {
    // With a pid, this only reports a signal that could not be delivered.
    if (child.pid !== undefined) return;
    failure = {kind: "spawn", cause};
    cancelKill?.();
    settle();
  });
  child.on("exit", exitCode => {
    code = exitCode;
    if (closeGraceMs !== undefined && !settled) cancelCloseGrace = schedule(settle, closeGraceMs);
  });
  child.on("close", settle);
  signal?.addEventListener("abort", onAbort, {once: true});
  armTimeout();

  if (stdout instanceof Writable) forward(child.stdout, stdout);
  else if (typeof stdout === "object") capture("stdout", stdout);
  if (options.stderr !== undefined) capture("stderr", options.stderr);
  feed(child.stdin, options.input).catch((cause: unknown) => stop({kind: "input", cause}));
}

function forward(source: Readable | null, destination: Writable): void {
  source?.pipe(destination, {end: false});
  destination.once("close", () => source?.destroy());
}

async function feed(stdin: Writable | null, input: ProcessOptions["input"]): Promise<void> {
  if (!stdin || input === undefined) return;
  if (typeof input === "string" || typeof input === "function" || input instanceof Uint8Array) {
    // EPIPE: the child exited without reading everything, and its exit code indicates whether that was an error.
    stdin.on("error", () => {});
    if (typeof input === "function") input(stdin);
    else stdin.end(input);
  } else await pipeline(input, stdin);
}

/** Lists a process and its descendants, which must happen before any of them ends and its children are reparented. */
function processTree(root: number): number[] {
  const {stdout} = spawnSync("ps", ["-A", "-o", "pid=", "-o", "ppid="], {
    encoding: "utf8",
    timeout: PS_TIMEOUT_MS,
  });
  const parents = [...(stdout ?? "").matchAll(/(\d+) +(\d+)/g)].map(([, pid, parent]) => [
    Number(pid),
    Number(parent),
  ]);
  const tree = [root];
  for (const pid of tree)
    tree.push(...parents.flatMap(([child = 0, parent]) => (parent === pid ? child : [])));
  return tree;
}

function signalEach(pids: readonly number[], signal: NodeJS.Signals): void {
  for (const pid of pids)
    try {
      process.kill(pid, signal);
    } catch {
      // It has already exited.
    }
}

function signalGroup(child: ChildProcess, signal: NodeJS.Signals): void {
  if (child.pid === undefined) return;
  if (HAS_PROCESS_GROUPS)
    try {
      process.kill(-child.pid, signal);
      return;
    } catch {
      // The group is gone or we may not signal it; fall back to the child alone.
    }
  try {
    child.kill(signal);
  } catch {
    // The child has already exited.
  }
}
