import {runProcess} from "#shared/processes/run-process.ts";

export class TimeoutError extends Error {
  override readonly name = "TimeoutError";
}

export interface BriefRunOptions {
  readonly timeoutMs: number;
  /** More output than this fails the run. */
  readonly maxBytes: number;
  readonly env?: NodeJS.ProcessEnv;
}

/**
 * Returns the output of a short command, and throws unless it exits with 0. A process blocked on an unresponsive disk
 * cannot be killed, so a timeout does not wait for it to exit.
 */
export async function runBriefly(
  program: string,
  args: readonly string[],
  {timeoutMs, maxBytes, env}: BriefRunOptions,
): Promise<string> {
  const {code, stdout, failure} = await runProcess(program, args, {
    env,
    timeoutMs,
    abandonOnStop: true,
    stdout: {maxBytes},
    stderr: {maxBytes},
  });
  if (failure?.kind === "timeout") throw new TimeoutError();
  if (failure !== undefined || code !== 0) throw new Error(`${program} failed.`, {cause: failure ?? {code}});
  return stdout.toString();
}
