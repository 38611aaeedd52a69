/** Remembers, per account and folder, which project the folder became. Every window of the account shares it. */

import * as z from "zod/mini";
import {type DiscoveredCheckout, includesTime} from "#shared/bridge/local-projects.ts";
import type {FullImportSummary} from "#shared/bridge/project-copies.ts";
import {lenient, lenientString, nonEmptyString} from "#shared/service/lenient.ts";
import {sameOrigin} from "#src/lib/service/addresses.ts";
import {accountKey} from "#src/lib/storage/preferences.ts";
import type {StorageArea} from "#src/lib/storage/web-storage.ts";
import {commitIdSchema} from "#src/lib/workspace/sync/project-sync-status.ts";

const MAX_ENTRIES = 200;
const MAX_PATH_LENGTH = 4096;

const repositoryId = z.int().check(z.positive());
const repositoryName = z.string().check(z.regex(/^(?!\.\.?$)[\w.-]{1,100}$/));
const attempt = {
  attemptId: z.string().check(z.regex(/^[\w-]{1,128}$/)),
  repository: z.object({id: repositoryId, owner: repositoryName, name: repositoryName}),
};

export const githubConversionSchema = z.union([
  z.object({...attempt, state: z.literal("pending"), commit: lenientString}),
  z.object({...attempt, state: z.literal("complete"), commit: commitIdSchema}),
]);
/** The recovery record of a conversion: the only proof of which repository an interrupted attempt used. */
export type GithubConversion = Readonly<z.infer<typeof githubConversionSchema>>;

const isDateTime = (text: string) => !Number.isNaN(Date.parse(text));
const isCheckoutPath = (path: string) => path.length >= 1 && path.length <= MAX_PATH_LENGTH;

const entrySchema = z.object({
  roomId: nonEmptyString.check(z.maxLength(200)),
  serverUrl: nonEmptyString,
  /** For a copied folder, when the copy began. */
  importedAt: z.string().check(z.refine(isDateTime)),
  conversationsComplete: z.boolean(),
  /** A repository was prepared, but the folder is not connected yet. */
  githubPendingLink: lenient(z.object({repositoryId})),
  githubConversion: lenient(githubConversionSchema),
});
export type ImportedCheckoutEntry = Readonly<z.infer<typeof entrySchema>>;

export interface ImportedCheckouts {
  readonly version: 2;
  /** By checkout path. */
  readonly entries: Readonly<Record<string, ImportedCheckoutEntry>>;
}

type Entries = readonly (readonly [string, ImportedCheckoutEntry])[];

const recordOf = (entries: Entries): ImportedCheckouts => ({
  version: 2,
  entries: Object.fromEntries(entries),
});

const storedSchema = z.object({version: z.literal(2), entries: z.record(z.string(), z.unknown())});

function normalize(value: unknown): ImportedCheckouts {
  const stored = Object.entries(storedSchema.safeParse(value).data?.entries ?? {});
  return recordOf(
    stored.flatMap(([path, raw]) => {
      const {data: entry} = entrySchema.safeParse(raw);
      return entry && isCheckoutPath(path) ? [[path, entry] as const] : [];
    }),
  );
}

export interface ImportedCheckoutsStore {
  readonly read: () => ImportedCheckouts;
  /** Fails silently; read the record back to be sure. */
  readonly write: (record: ImportedCheckouts) => void;
  /** Applies `change` to a fresh read, because another window may have written since the last one. */
  readonly update: (change: (record: ImportedCheckouts) => ImportedCheckouts) => void;
}

export function importedCheckoutsStore(
  storage: StorageArea | undefined,
  accountId: string,
): ImportedCheckoutsStore {
  const key = accountKey(accountId, "imported-checkouts-v2");

  const read = () => {
    try {
      return normalize(JSON.parse(storage?.getItem(key) ?? "null"));
    } catch {
      return recordOf([]);
    }
  };

  const write = (record: ImportedCheckouts) => {
    try {
      storage?.setItem(key, JSON.stringify(record));
    } catch {
      // The import still works; the folder just offers it again.
    }
  };

  return {
    read,
    write,
    update(change) {
      const record = read();
      const changed = change(record);
      if (changed !== record) write(changed);
    },
  };
}

/** An entry for a folder that is linked now and whose conversations are still to be copied. */
export function newEntry(
  roomId: string,
  serverUrl: string,
  pendingRepositoryId?: number,
  importedAt = new Date().toISOString(),
): ImportedCheckoutEntry {
  return {
    roomId,
    serverUrl,
    importedAt,
    conversationsComplete: false,
    ...(pendingRepositoryId !== undefined && {githubPendingLink: {repositoryId: pendingRepositoryId}}),
  };
}

/** Sets the path's entry and keeps the most recently imported entries. */
export function withEntry(
  record: ImportedCheckouts,
  path: string,
  entry: ImportedCheckoutEntry,
): ImportedCheckouts {
  const entries = Object.entries({...record.entries, [path]: entry});
  entries.sort(([, a], [, b]) => Date.parse(b.importedAt) - Date.parse(a.importedAt));
  return recordOf(entries.slice(0, MAX_ENTRIES));
}

export function withoutEntry(record: ImportedCheckouts, path: string): ImportedCheckouts {
  return record.entries[path]
    ? recordOf(Object.entries(record.entries).filter(([key]) => key !== path))
    : record;
}

export function withoutPendingLink(record: ImportedCheckouts, path: string): ImportedCheckouts {
  const entry = record.entries[path];
  if (!entry?.githubPendingLink) return record;
  const {githubPendingLink: _, ...connected} = entry;
  return {...record, entries: {...record.entries, [path]: connected}};
}

export function withConversationsComplete(
  record: ImportedCheckouts,
  path: string,
  value: boolean,
): ImportedCheckouts {
  const entry = record.entries[path];
  if (!entry || entry.conversationsComplete === value) return record;
  return {...record, entries: {...record.entries, [path]: {...entry, conversationsComplete: value}}};
}

/** The path's entry, if it names this project on this service. */
export function entryFor(
  record: ImportedCheckouts,
  path: string,
  roomId: string,
  serverUrl: string,
): ImportedCheckoutEntry | undefined {
  const entry = record.entries[path];
  return entry?.roomId === roomId && entry.serverUrl === serverUrl ? entry : undefined;
}

export type RecordedFolder = Pick<DiscoveredCheckout, "path" | "presence">;

/** The folder's project on this service. `roomIds` are the account's projects; null trusts the record. */
export function linkedRoomFor(
  record: ImportedCheckouts,
  folder: RecordedFolder,
  serverUrl: string,
  roomIds: ReadonlySet<string> | null,
): string | undefined {
  const entry = record.entries[folder.path];
  if (entry?.serverUrl !== serverUrl) return undefined;
  // Another folder may have taken the path since.
  if (!includesTime(folder.presence, Date.parse(entry.importedAt))) return undefined;
  return !roomIds || roomIds.has(entry.roomId) ? entry.roomId : undefined;
}

/** The path of a folder whose conversations have not all reached this project. */
export function incompleteConversationCopyFor(
  record: ImportedCheckouts,
  roomId: string,
  serverUrl: string,
): string | undefined {
  return Object.keys(record.entries).find(
    path => entryFor(record, path, roomId, serverUrl)?.conversationsComplete === false,
  );
}

interface UploadAcknowledgement {
  readonly importId: string;
  /** The folder already had a project in the record. */
  readonly wasRecorded: boolean;
}

/**
 * Records the finished uploads that the record lacks, because no window followed them or a crash lost the entry, and
 * lists them for acknowledgement.
 */
export function reconcileCompletedUploads(
  record: ImportedCheckouts,
  summaries: readonly FullImportSummary[],
  serverUrl: string,
  roomIds: ReadonlySet<string>,
  now: string,
): {readonly map: ImportedCheckouts; readonly acknowledge: readonly UploadAcknowledgement[]} {
  let map = record;
  const acknowledge: UploadAcknowledgement[] = [];
  for (const {importId, stage, roomId, serviceOrigin, checkoutPath, createdAt, updatedAt} of summaries) {
    if (stage !== "complete" || roomId === undefined) continue;
    if (!sameOrigin(serviceOrigin, serverUrl) || !isCheckoutPath(checkoutPath)) continue;
    const current = map.entries[checkoutPath];
    const isNamed = current?.roomId === roomId;
    // Another account's upload. Its owner may have lost the record in a crash, and still needs the receipt.
    if (!isNamed && !roomIds.has(roomId)) continue;
    // An older upload must not replace the path's current project.
    const isSuperseded =
      current?.serverUrl === serverUrl &&
      roomIds.has(current.roomId) &&
      !(createdAt && Date.parse(createdAt) > Date.parse(current.importedAt));
    const wasRecorded = isNamed || isSuperseded;
    if (!wasRecorded) {
      const importedAt = [createdAt, updatedAt].find(time => time && isDateTime(time)) ?? now;
      map = withEntry(map, checkoutPath, {roomId, serverUrl, importedAt, conversationsComplete: false});
    }
    acknowledge.push({importId, wasRecorded});
  }
  return {map, acknowledge};
}
