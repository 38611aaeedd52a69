import {readFile, rm, stat, writeFile} from "node:fs/promises";
import {join} from "node:path";
import {isErrno} from "#shared/files/errno.ts";
import {Failure} from "./failure.ts";

/** No connect runs this long, so the process id in an older lock has been reused. */
const MAX_LOCK_AGE_MS = 10 * 60_000;

/** Takes the repository's connect lock, replacing one that a killed process left behind. */
export async function lockConnect(commonDir: string): Promise<AsyncDisposable> {
  const file = join(commonDir, "tobble-connect.lock");
  if (await isStale(file)) await rm(file, {force: true});
  await writeFile(file, String(process.pid), {flag: "wx"}).catch((cause: unknown) => {
    throw isErrno(cause, "EEXIST")
      ? new Failure("busy", "Another tobble connect is already running.")
      : new Failure("refused", "This repository's Git folder could not be written.", {cause});
  });
  return {[Symbol.asyncDispose]: () => rm(file, {force: true})};
}

async function isStale(file: string): Promise<boolean> {
  try {
    if (Date.now() - (await stat(file)).mtimeMs > MAX_LOCK_AGE_MS) return true;
    // The file is empty while its owner is still writing it.
    const pid = Number(await readFile(file, "utf8"));
    if (pid > 0) process.kill(pid, 0);
    return false;
  } catch (error) {
    return isErrno(error, "ESRCH");
  }
}
