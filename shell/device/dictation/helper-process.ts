import {lstat} from "node:fs/promises";
import {homedir, tmpdir} from "node:os";
import {join} from "node:path";
import type {Writable} from "node:stream";
import type {DictationStatus} from "#shared/bridge/device.ts";
import type {DictationHelperCommand} from "#shared/dictation-protocol.ts";
import {type ProcessOptions, runProcess} from "#shared/processes/run-process.ts";
import {createOutputDecoder, type HelperOutput, parseStatus} from "./helper-output.ts";

const STATUS_TIMEOUT_MS = 5000;
const MAX_STATUS_CHARACTERS = 16_000;
const KILL_GRACE_MS = 500;

export interface HelperProgram {
  readonly helperPath: string;
  readonly spawn?: ProcessOptions["spawn"];
}

export interface RunningHelper {
  send(command: DictationHelperCommand["command"]): void;
  /** Sends SIGTERM, then SIGKILL. */
  terminate(): void;
  /** Resolves with the exit code after all output has been delivered. */
  readonly exited: Promise<number | null>;
}

/** A file inside app.asar cannot be executed, so packaging leaves the helper unpacked. */
export function helperLocation(shellDirectory = import.meta.dirname): string {
  const unpacked = shellDirectory.replace(/([\\/]app\.asar)(?=[\\/]|$)/, "$1.unpacked");
  return join(unpacked, "vendor/dictation/tobble-dictation");
}

export async function checkHelperFile(path: string): Promise<void> {
  if (!(await lstat(path)).isFile()) throw new Error("Invalid dictation helper.");
}

const helperEnvironment = () => ({
  PATH: "/usr/bin:/bin",
  HOME: homedir(),
  TMPDIR: tmpdir(),
  LANG: "en_US.UTF-8",
});

/** Returns undefined if the helper fails in any way. */
export async function queryStatus({helperPath, spawn}: HelperProgram): Promise<DictationStatus | undefined> {
  const {code, failure, stdout} = await runProcess(helperPath, ["--status"], {
    spawn,
    env: helperEnvironment(),
    input: "",
    timeoutMs: STATUS_TIMEOUT_MS,
    // A UTF-16 code unit takes at most three bytes.
    stdout: {maxBytes: 3 * MAX_STATUS_CHARACTERS},
  });
  const output = stdout.toString("utf8");
  return failure || code !== 0 || output.length > MAX_STATUS_CHARACTERS ? undefined : parseStatus(output);
}

export function startHelper(
  {helperPath, spawn}: HelperProgram,
  locale: string | undefined,
  onOutput: (output: HelperOutput) => void,
): RunningHelper {
  const decoder = createOutputDecoder();
  const termination = new AbortController();
  let stdin: Writable | undefined;

  const exited = runProcess(helperPath, locale ? ["--locale", locale] : [], {
    spawn,
    env: helperEnvironment(),
    signal: termination.signal,
    timeoutMs: null,
    killGraceMs: KILL_GRACE_MS,
    input: stream => {
      stdin = stream;
    },
    stdout: {onData: chunk => decoder.write(chunk).forEach(onOutput)},
  }).then(({code, failure}) => {
    if (failure?.kind === "spawn")
      onOutput({
        type: "violation",
        message: "The on-device dictation helper could not start or stop safely.",
      });
    decoder.end().forEach(onOutput);
    return code;
  });

  return {
    // A failed write is ignored: the helper may have exited right after its final line.
    send: command => void stdin?.write(`${JSON.stringify({command})}\n`),
    terminate: () => termination.abort(),
    exited,
  };
}
