import {batches} from "#shared/batches.ts";
import {runBriefly, TimeoutError} from "./brief-run.ts";

/** A disk that takes longer than this is treated as unresponsive. */
const PROBE_TIMEOUT_MS = 1_500;
/** When the user asks for one specific folder, allow time for its disk to spin up. */
const SPIN_UP_TIMEOUT_MS = 10_000;
const CACHE_TTL_MS = 30_000;
const PROBE_CONCURRENCY = 32;
const LIST_BYTES = 4 * 1024 * 1024;

export interface DiskCheck {
  /** Returns the folders whose disks do not respond in time. */
  unresponsiveFolders(folders: readonly string[]): Promise<ReadonlySet<string>>;
  /** Whether the folder's disk responds. A recent success is cached. */
  isResponsive(folder: string): Promise<boolean>;
}

/**
 * Checks which folders are safe to access. A call into an unreachable disk, such as a dead network mount, can
 * block for minutes, and a few of those exhaust libuv's thread pool and stall all file I/O. So a child process,
 * which can be abandoned, probes the disk first.
 */
export function createDiskCheck({run = runBriefly, now = Date.now} = {}): DiskCheck {
  const respondedAt = new Map<string, number>();

  /** Whether all these folders' disks respond in time. A missing folder counts as a response. */
  const probe = async (folders: readonly string[], timeoutMs: number) => {
    // The trailing dot makes `ls` follow a symlink to the folder.
    const listing = run("ls", ["-d", ...folders.map(folder => `${folder}/.`)], {
      timeoutMs,
      maxBytes: LIST_BYTES,
    });
    const timedOut = await listing.then(
      () => false,
      error => error instanceof TimeoutError,
    );
    for (const folder of folders)
      if (timedOut) respondedAt.delete(folder);
      else respondedAt.set(folder, now());
    return !timedOut;
  };
  return {
    async unresponsiveFolders(folders) {
      const unresponsive = new Set<string>();
      // One probe for all folders nearly always suffices.
      if (folders.length === 0 || (await probe(folders, PROBE_TIMEOUT_MS))) return unresponsive;
      for (const batch of batches(folders, PROBE_CONCURRENCY))
        await Promise.all(
          batch.map(async folder => {
            if (!(await probe([folder], PROBE_TIMEOUT_MS))) unresponsive.add(folder);
          }),
        );
      return unresponsive;
    },
    async isResponsive(folder) {
      const lastResponse = respondedAt.get(folder);
      if (lastResponse !== undefined && now() - lastResponse < CACHE_TTL_MS) return true;
      return await probe([folder], SPIN_UP_TIMEOUT_MS);
    },
  };
}
