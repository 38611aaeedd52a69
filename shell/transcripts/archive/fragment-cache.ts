import type {HistoryArchiveRecord, HistoryArchiveRecordKind} from "#shared/bridge/transcripts.ts";

/** A sanitised line, ready to return. */
export interface RecordEntry {
  readonly kind: HistoryArchiveRecordKind;
  readonly speaker: HistoryArchiveRecord["speaker"];
  /** The compact JSON of the sanitised row. */
  readonly text: string;
  readonly notices: readonly string[];
  /** Byte offset of the end of its line. */
  readonly end: number;
}

const MAX_BYTES = 67_108_864;

/** Caches fragmented records, so that each is read and sanitised once for all its fragments. */
export function createFragmentCache() {
  const entries = new Map<string, {readonly entry: RecordEntry; readonly bytes: number}>();
  let total = 0;

  const remove = (key: string) => {
    total -= entries.get(key)?.bytes ?? 0;
    entries.delete(key);
  };
  return {
    get: (key: string): RecordEntry | undefined => entries.get(key)?.entry,
    /** Evicts a record after its last fragment. */
    remove,
    cacheFragment(key: string, entry: RecordEntry): void {
      const bytes = Buffer.byteLength(entry.text);
      remove(key);
      if (bytes > MAX_BYTES) return;
      for (const oldest of entries.keys()) {
        if (total + bytes <= MAX_BYTES) break;
        remove(oldest);
      }
      entries.set(key, {entry, bytes});
      total += bytes;
    },
  };
}

export type FragmentCache = ReturnType<typeof createFragmentCache>;
