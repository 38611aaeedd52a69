import {readFileSync} from "node:fs";

/** A killed process that its parent has not reaped yet is a zombie and does not count as running. */
export function isRunning(pid: number | undefined): boolean {
  if (pid === undefined) throw new Error("No process id.");
  try {
    process.kill(pid, 0);
    return process.platform !== "linux" || !/\) Z /.test(readFileSync(`/proc/${pid}/stat`, "utf8"));
  } catch {
    return false;
  }
}
