import * as z from "zod/mini";
import {filteredList} from "#shared/service/lenient.ts";

export const LOCAL_FILES_DEFAULT_KEY = "lumora:local-files-default";

const MAX_DECIDED = 1000;

const recordSchema = z.object({
  /** Only sessions created from this time on start with local files allowed. */
  since: z.string(),
  /** The scope keys of sessions that are never turned on by default again, oldest first. */
  decided: filteredList(z.string()),
});

type LocalFilesDefaultRecord = z.infer<typeof recordSchema>;

function store(record: LocalFilesDefaultRecord): LocalFilesDefaultRecord {
  localStorage.setItem(LOCAL_FILES_DEFAULT_KEY, JSON.stringify(record));
  return record;
}

/** Starts a record if there is none. Returns undefined if storage fails, which leaves every session off. */
export function readLocalFilesDefaultRecord(): LocalFilesDefaultRecord | undefined {
  try {
    const {data} = recordSchema.safeParse(
      JSON.parse(localStorage.getItem(LOCAL_FILES_DEFAULT_KEY) ?? "null"),
    );
    return data ?? store({since: new Date().toISOString(), decided: []});
  } catch {
    return undefined;
  }
}

export function recordLocalFilesDecision(scopeKey: string): void {
  const record = readLocalFilesDefaultRecord();
  if (!record || record.decided.includes(scopeKey)) return;
  const decided = [...record.decided, scopeKey];
  // A session whose key is dropped must not count as new again: the user may have turned it off.
  const since = decided.length > MAX_DECIDED ? new Date().toISOString() : record.since;
  try {
    store({since, decided: decided.slice(-MAX_DECIDED)});
  } catch {
    // The session stays undecided.
  }
}

export function isNewSinceLocalFilesDefault(scopeKey: string, createdAt: string | undefined): boolean {
  const record = readLocalFilesDefaultRecord();
  if (!record || !createdAt || record.decided.includes(scopeKey)) return false;
  return Date.parse(createdAt) >= Date.parse(record.since);
}

/**
 * The policy that new sessions start with local files allowed. Returns true at most once per session, and only if
 * that could be recorded: otherwise the session would be turned on again after the user turned it off.
 */
export function claimLocalFilesDefault(scopeKey: string, createdAt: string | undefined): boolean {
  if (!isNewSinceLocalFilesDefault(scopeKey, createdAt)) return false;
  recordLocalFilesDecision(scopeKey);
  return !isNewSinceLocalFilesDefault(scopeKey, createdAt);
}
