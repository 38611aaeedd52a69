import {isDeepStrictEqual} from "node:util";
import * as z from "zod/mini";
import type {Period} from "#shared/bridge/local-projects.ts";
import {validAbsolute} from "#shared/files/plain-files.ts";
import {createSerialQueue} from "#shared/serial-queue.ts";
import {boundedRead} from "../files/bounded-read.ts";
import {replacePrivateFile} from "../files/private-files.ts";
import type {CheckoutIdentity} from "./checkout-identity.ts";
import {
  type FolderStats,
  folderIdentitySchema,
  isSameDirectory,
  isSameFolder,
  oldestTrace,
  readContent,
  readStats,
} from "./folder-identity.ts";

const MAX_PATHS = 1_000;
const MAX_FOLDERS_PER_PATH = 8;
const FILE_BYTES = 16 * 1024 * 1024;
const SAVE_INTERVAL_MS = 600_000;

const folderSchema = z.extend(folderIdentitySchema, {
  /**
   * The periods in which the folder was at the path: the estimated start, and when a scan found it there. A period ends
   * when another folder's begins.
   */
  periods: z.array(z.object({startedAt: z.number(), foundAt: z.number()})),
});
type KnownFolder = Readonly<z.infer<typeof folderSchema>>;

const historySchema = z.object({
  version: z.literal(1),
  /** By path. The present folder comes last. */
  paths: z.record(z.string(), z.array(folderSchema)),
});

/** A folder's place in the history of its path. */
export interface FolderPresence {
  readonly stats: FolderStats;
  /** When the folder was found at the path; differs between the folders there. */
  readonly since: number;
  /** Whatever was recorded for the path in these periods belongs to this folder. */
  readonly recorded: readonly Period[];
  /** Conversations that began at the path in these periods belong to this folder. */
  readonly inUse: readonly Period[];
}

export interface FolderHistory {
  /** Reads the file on the first call. Never rejects. */
  load(): Promise<void>;
  /** Recognises the available folder at a path, or records a new one. */
  observe(identity: CheckoutIdentity): Promise<FolderPresence>;
  /** Identifies the folder at a path in other records: the path itself, unless the folder replaced another one. */
  keyOf(path: string): Promise<string>;
  /** Never rejects. */
  save(): Promise<void>;
}

function periodsOf(
  folders: readonly KnownFolder[],
  folder: KnownFolder,
  start: "startedAt" | "foundAt",
): readonly Period[] {
  const all = folders
    .flatMap(owner => owner.periods.map(period => ({owner, ...period})))
    .sort((a, b) => a.foundAt - b.foundAt);
  return all.flatMap((period, index) =>
    period.owner === folder ? [{from: period[start], to: all[index + 1]?.[start]}] : [],
  );
}

function presenceOf(folders: readonly KnownFolder[], folder: KnownFolder): FolderPresence {
  return {
    stats: folder.stats,
    since: folder.periods.at(-1)?.foundAt ?? 0,
    recorded: periodsOf(folders, folder, "foundAt"),
    inUse: periodsOf(folders, folder, "startedAt"),
  };
}

const hasCommits = ({content}: KnownFolder) => content.commits.length > 0;

/** When the folder replaced `former`, at the earliest. */
function replacedAt(former: KnownFolder, {folder, repository}: FolderStats): number {
  const isSamePlace = isSameDirectory(former.stats.folder, folder);
  return Math.max(former.seenAt, (isSamePlace ? repository : folder)?.createdAt ?? 0);
}

async function findKnown(
  folders: readonly KnownFolder[],
  identity: CheckoutIdentity,
  stats: FolderStats,
): Promise<{readonly former?: KnownFolder; readonly isUnclear: boolean}> {
  // A scan during a new clone finds a repository without commits. Once it has some, it is recognised by them.
  const candidates = folders.toReversed().sort((a, b) => Number(hasCommits(b)) - Number(hasCommits(a)));
  let isUnclear = false;
  for (const folder of candidates) {
    const isSame = await isSameFolder(folder, identity, stats);
    if (isSame) return {former: folder, isUnclear: false};
    isUnclear ||= isSame === undefined;
  }
  return {isUnclear};
}

/**
 * Remembers which folders have been at each path, so that what was recorded for one is not applied to another that took
 * its place. Without a usable file, or for a path seen for the first time, the present folder counts as the only one
 * since its oldest content was made.
 */
export function createFolderHistory(file: string | undefined, now: () => number): FolderHistory {
  const paths = new Map<string, readonly KnownFolder[]>();
  const observing = new Map<string, Promise<FolderPresence>>();
  const enqueueWrite = createSerialQueue();
  let loading: Promise<void> | undefined;
  let hasNews = false;
  let savedAt = 0;

  async function read(): Promise<void> {
    if (!validAbsolute(file)) return;
    try {
      // The names that earlier versions gave these fields.
      const text = (await boundedRead(file, FILE_BYTES))
        .toString("utf8")
        .replaceAll('"marks":', '"stats":')
        .replaceAll('"stays":', '"periods":')
        .replaceAll('"cameAt":', '"startedAt":');
      const data = historySchema.parse(JSON.parse(text));
      for (const [path, folders] of Object.entries(data.paths)) paths.set(path, folders);
    } catch {
      // The first run, or a damaged file.
    }
  }

  async function write(): Promise<void> {
    if (!validAbsolute(file) || (!hasNews && now() - savedAt < SAVE_INTERVAL_MS)) return;
    hasNews = false;
    savedAt = now();
    // The least recently seen paths come first.
    for (const path of [...paths.keys()].slice(0, -MAX_PATHS)) paths.delete(path);
    try {
      const text = JSON.stringify({version: 1, paths: Object.fromEntries(paths)});
      await replacePrivateFile(file, text, {flush: true});
    } catch {
      hasNews = true;
    }
  }

  async function recognise(identity: CheckoutIdentity): Promise<FolderPresence> {
    const {path, git, gitRoot} = identity;
    const stats = await readStats(identity);
    const folders = paths.get(path) ?? [];
    const last = folders.at(-1);
    const {former, isUnclear} = await findKnown(folders, identity, stats);
    // Until this is resolved, nothing that was recorded applies.
    if (last && isUnclear) return {...presenceOf(folders, last), stats, recorded: [], inUse: []};

    const time = now();
    // The clock can have been ahead when the folder was found, or be behind now.
    const periods = (former?.periods ?? []).map(({startedAt, foundAt}) => ({
      startedAt: Math.min(startedAt, time),
      foundAt: Math.min(foundAt, time),
    }));
    // An earlier version may have recorded a folder that was replaced before this one was first seen.
    if (!last) periods.push({startedAt: 0, foundAt: await oldestTrace(identity, stats)});
    else if (former !== last) {
      const foundAt = Math.max(time, last.seenAt);
      periods.push({startedAt: Math.min(foundAt, replacedAt(last, stats)), foundAt});
    }
    // Every commit in the main working tree changes the Git directory itself.
    const isUnchanged =
      former && hasCommits(former) && isDeepStrictEqual(former.stats.repository, stats.repository);
    const content = gitRoot === undefined || isUnchanged ? undefined : await readContent(gitRoot, identity);
    const folder: KnownFolder = {
      stats: {repository: git ? former?.stats.repository : undefined, ...stats},
      content: content ?? former?.content ?? {commits: []},
      seenAt: time,
      periods,
    };
    const present = [...folders.filter(other => other !== former), folder].slice(-MAX_FOLDERS_PER_PATH);
    paths.delete(path);
    paths.set(path, present);
    hasNews ||= former !== last || !isDeepStrictEqual(former?.content, folder.content);
    return presenceOf(present, folder);
  }

  const load = () => {
    loading ??= read();
    return loading;
  };

  return {
    load,
    async keyOf(path) {
      await load();
      // Zero for the first folder that was found at the path.
      const startedAt = paths.get(path)?.at(-1)?.periods[0]?.startedAt;
      return startedAt ? `${path}\0${startedAt}` : path;
    },
    observe(identity) {
      const {path} = identity;
      const running = observing.get(path) ?? recognise(identity).finally(() => observing.delete(path));
      observing.set(path, running);
      return running;
    },
    save: () => enqueueWrite(write),
  };
}
