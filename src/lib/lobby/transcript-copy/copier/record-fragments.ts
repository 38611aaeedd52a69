/*
 * Rebuilds long records that were split into text fragments and passes ordinary records through.
 * Text is gathered per record until the final fragment, then parsed as JSON. Text that cannot be
 * parsed or is incomplete yields an "unsupported" record with a message, so the gap stays visible.
 */
import type {HistoryArchiveRecord} from "#shared/bridge/transcripts.ts";

const UNPARSABLE = "This saved message could not be displayed.";
const UNFINISHED = "Part of a long saved message is still loading.";

type WholeRecord = Omit<HistoryArchiveRecord, "fragment">;

const unsupported = (first: WholeRecord, message: string): WholeRecord => ({
  ...first,
  kind: "unsupported",
  data: {message},
});

/** Joins the fragments of long records, in file order. Duplicates and out-of-order fragments are dropped. */
export function reassembleFragments(records: readonly HistoryArchiveRecord[]): WholeRecord[] {
  const whole: WholeRecord[] = [];
  const seen = new Set<string>();
  const open = new Map<string, {readonly first: WholeRecord; text: string}>();

  for (const {fragment, ...record} of records) {
    if (seen.has(record.id)) continue;
    seen.add(record.id);
    if (record.kind !== "record-fragment" || !fragment) {
      whole.push(record);
      continue;
    }
    const {sourceId, revision, byteOffset} = record.provenance;
    // Fragments have ids of their own, so the place where the record starts in a given revision
    // ties them together.
    const key = JSON.stringify([sourceId, revision, byteOffset]);
    const gathered = open.get(key) ?? {first: record, text: ""};
    open.set(key, gathered);
    // After 100 gathered characters only a fragment at offset 100 fits. If the final fragment is
    // dropped here, the record stays open and ends up as unfinished.
    if (fragment.characterOffset !== gathered.text.length || typeof record.data !== "string") continue;
    gathered.text += record.data;
    if (!fragment.complete) continue;
    open.delete(key);
    try {
      whole.push({...gathered.first, kind: fragment.recordKind, data: JSON.parse(gathered.text)});
    } catch {
      whole.push(unsupported(gathered.first, UNPARSABLE));
    }
  }

  for (const {first} of open.values()) whole.push(unsupported(first, UNFINISHED));
  // Long records are added when they complete and unfinished ones last, so file order has to be
  // restored.
  return whole.sort((a, b) => a.provenance.byteOffset - b.provenance.byteOffset);
}
