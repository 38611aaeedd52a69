import type {TranscriptEntry} from "./transcript-entries.ts";

/** A slice is mounted in one task, so these bound that task's length. */
const SLICE_MAX_ENTRIES = 6;
const SLICE_MAX_CHARS = 5000;
/** Slices within this estimated distance of where the reader starts are mounted at once. */
const EAGER_HEIGHT_PX = 2400;

const ENTRY_HEIGHT_PX = 90;
const HEIGHT_PER_CHAR_PX = 0.35;

/** Consecutive entries that are mounted together. */
export interface TranscriptSlice {
  readonly key: string;
  readonly start: number;
  readonly end: number;
  /** Off-screen when it was created: it can mount later, and skip layout until it is scrolled to. */
  readonly deferred: boolean;
  readonly estimatedHeight: number;
}

/** The slice at the end, which receives every new message. All others are keyed by their last entry. */
const LAST_SLICE = "";

const charsOf = ({start, end}: TranscriptEntry) => end - start;

/** Slices `entries` from the end. The reader starts at the end, or at the entry with `anchorKey`. */
function sliceHistory(entries: readonly TranscriptEntry[], anchorKey: string | undefined): TranscriptSlice[] {
  const slices = [];
  let distance = 0;
  let anchorDistance = 0;
  for (let end = entries.length; end > 0; ) {
    let start = end;
    let chars = 0;
    for (const entry of entries.slice(Math.max(0, end - SLICE_MAX_ENTRIES), end).reverse()) {
      if (start < end && chars + charsOf(entry) > SLICE_MAX_CHARS) break;
      if (entry.key === anchorKey) anchorDistance = distance;
      chars += charsOf(entry);
      start--;
    }
    const estimatedHeight = Math.round((end - start) * ENTRY_HEIGHT_PX + chars * HEIGHT_PER_CHAR_PX);
    slices.push({key: entries[end - 1]?.key ?? LAST_SLICE, start, end, estimatedHeight, distance});
    distance += estimatedHeight;
    end = start;
  }
  return slices.reverse().map(({distance, ...slice}) => ({
    ...slice,
    deferred: distance > EAGER_HEIGHT_PX && Math.abs(distance - anchorDistance) > EAGER_HEIGHT_PX,
  }));
}

export interface SlicedTranscript {
  readonly entries: readonly TranscriptEntry[];
  readonly slices: readonly TranscriptSlice[];
}

/**
 * Divides a transcript into slices, so that a long session opens without rendering all of it. An entry stays in its
 * slice from one call to the next, because moving to another would remount it.
 */
export function sliceTranscript(
  entries: readonly TranscriptEntry[],
  previous: SlicedTranscript | undefined,
  anchorKey?: string,
): SlicedTranscript {
  const firstId = previous?.entries[0]?.message.id;
  const firstKnown = entries.findIndex(entry => entry.message.id === firstId);
  if (!previous || firstKnown < 0) {
    const slices = sliceHistory(entries, anchorKey);
    return {
      entries,
      slices: slices.map(slice => (slice.end === entries.length ? {...slice, key: LAST_SLICE} : slice)),
    };
  }

  const slices = sliceHistory(entries.slice(0, firstKnown), undefined);
  const known = new Map(previous.slices.map(slice => [slice.key, slice]));
  let start = firstKnown;
  for (let index = firstKnown; index < entries.length; index++) {
    const key = index === entries.length - 1 ? LAST_SLICE : entries[index]?.key;
    const slice = key === undefined ? undefined : known.get(key);
    if (!slice) continue;
    slices.push({...slice, start, end: index + 1});
    start = index + 1;
  }
  return {entries, slices};
}
