import {runBriefly, TimeoutError} from "./brief-run.ts";

/** Without a sign of life for this long, a disk counts as one that may never answer. */
const PATIENCE_MS = 1_500;
/** Somebody who wants this very folder also waits for a disk that wakes up. */
const LONG_PATIENCE_MS = 10_000;
const REMEMBERED_MS = 30_000;
const ASKED_AT_ONCE = 32;
const LIST_BYTES = 4 * 1024 * 1024;

export interface DiskCheck {
  /** The folders among these whose disks are silent. */
  silentFolders(folders: readonly string[]): Promise<ReadonlySet<string>>;
  /** Whether the disk of a folder answers, or did a moment ago. */
  isAnswering(folder: string): Promise<boolean>;
}

/**
 * Tells which folders can be touched. A call into a disk that is gone, such as a network disk out of reach, may last
 * for minutes, and a few of them block every file access of this process. So another program, one that can be left
 * behind, goes first.
 */
export function createDiskCheck({run = runBriefly, now = Date.now} = {}): DiskCheck {
  const answeredAt = new Map<string, number>();

  /** Whether the disks of all these folders answer in time, be the folders there or not. */
  const answers = async (folders: readonly string[], timeoutMs: number) => {
    // The dot makes the program look at the folder and not at a link to it.
    const looking = run("ls", ["-d", ...folders.map(folder => `${folder}/.`)], {
      timeoutMs,
      maxBytes: LIST_BYTES,
    });
    const isSilent = await looking.then(
      () => false,
      error => error instanceof TimeoutError,
    );
    for (const folder of folders)
      if (isSilent) answeredAt.delete(folder);
      else answeredAt.set(folder, now());
    return !isSilent;
  };
  return {
    async silentFolders(folders) {
      const silent = new Set<string>();
      // One question for all is enough nearly always.
      if (folders.length === 0 || (await answers(folders, PATIENCE_MS))) return silent;
      for (let index = 0; index < folders.length; index += ASKED_AT_ONCE)
        await Promise.all(
          folders.slice(index, index + ASKED_AT_ONCE).map(async folder => {
            if (!(await answers([folder], PATIENCE_MS))) silent.add(folder);
          }),
        );
      return silent;
    },
    async isAnswering(folder) {
      const answered = answeredAt.get(folder);
      if (answered !== undefined && now() - answered < REMEMBERED_MS) return true;
      return await answers([folder], LONG_PATIENCE_MS);
    },
  };
}
