import {readFile, rm, stat, writeFile} from "node:fs/promises";
import {isErrno} from "#shared/files/errno.ts";

/**
 * Takes a lock, replacing one that a killed process left behind. Returns undefined if another process holds it. No
 * holder may run longer than `maxAgeMs`: the process id in an older lock has been reused.
 */
export async function takeLock(file: string, maxAgeMs: number): Promise<AsyncDisposable | undefined> {
  if (await isStale(file, maxAgeMs)) {
    // Only one process at a time may remove a stale lock. Another one could remove the lock that replaced it.
    const guard = `${file}.stale`;
    if (await isStale(guard, maxAgeMs)) await rm(guard, {force: true});
    await using removal = await createLock(guard);
    if (removal && (await isStale(file, maxAgeMs))) await rm(file, {force: true});
  }
  return await createLock(file);
}

async function createLock(file: string): Promise<AsyncDisposable | undefined> {
  const remove = () => rm(file, {force: true});
  try {
    await writeFile(file, String(process.pid), {flag: "wx"});
  } catch (error) {
    if (isErrno(error, "EEXIST")) return undefined;
    // Without its process id, which does not fit on a full disk, it would block others for a long time.
    await remove();
    throw error;
  }
  return {[Symbol.asyncDispose]: remove};
}

/** Whether the lock file's owner has ended without removing it. */
export async function isStale(file: string, maxAgeMs: number): Promise<boolean> {
  try {
    if (Date.now() - (await stat(file)).mtimeMs > maxAgeMs) return true;
    // The file is empty while its owner is still writing it.
    const pid = Number(await readFile(file, "utf8"));
    return pid > 0 && !isRunning(pid);
  } catch {
    // It has just been released.
    return false;
  }
}

export function isRunning(pid: number): boolean {
  try {
    process.kill(pid, 0);
    return true;
  } catch (error) {
    return !isErrno(error, "ESRCH");
  }
}
