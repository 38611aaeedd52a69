import {execFile} from "node:child_process";

/** A program had no answer when its time was up. */
export class TookTooLong extends Error {
  override readonly name = "TookTooLong";
}

export interface BriefRunOptions {
  readonly timeoutMs: number;
  /** More output than this fails the run. */
  readonly maxBytes: number;
  readonly env?: NodeJS.ProcessEnv;
}

/**
 * The output of a program that ends well within its time. A program that waits for a disk that never answers cannot
 * be ended, not even by force, so nobody waits here for its end.
 */
export function runBriefly(
  program: string,
  args: readonly string[],
  {timeoutMs, maxBytes, env}: BriefRunOptions,
): Promise<string> {
  return new Promise((resolve, reject) => {
    const child = execFile(
      program,
      args,
      {env, maxBuffer: maxBytes, killSignal: "SIGKILL", windowsHide: true},
      (error, output) => {
        clearTimeout(timer);
        if (error) reject(error);
        else resolve(output);
      },
    );
    const timer = setTimeout(() => {
      reject(new TookTooLong());
      child.kill("SIGKILL");
      for (const stream of [child.stdin, child.stdout, child.stderr]) stream?.destroy();
      child.unref();
    }, timeoutMs);
  });
}
