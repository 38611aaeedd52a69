export const DEFAULT_DRAFT_LIMIT = 32_000;

/** The draft and its selection when a dictation began. */
export interface SelectionSnapshot {
  readonly value: string;
  readonly selectionStart: number;
  readonly selectionEnd: number;
}

export interface DictationInsertion {
  readonly value: string;
  readonly inserted: boolean;
  /** Why the text was not inserted. */
  readonly reason: string | null;
}

/** Replaces the snapshot's selection with `text`, or appends it if the draft has changed since. */
export function insertDictation(
  snapshot: SelectionSnapshot,
  value: string,
  text: string,
  limit = DEFAULT_DRAFT_LIMIT,
): DictationInsertion {
  const unchanged = (reason: string) => ({value, inserted: false, reason});
  const speech = text.trim();
  if (speech === "") return unchanged("No speech was recognized. Your message is unchanged.");

  const start = value === snapshot.value ? Math.max(0, snapshot.selectionStart) : value.length;
  const before = value.slice(0, start);
  const after = value === snapshot.value ? value.slice(Math.max(start, snapshot.selectionEnd)) : "";
  const next = [
    before,
    /\S/.test(before.slice(-1)) ? " " : "",
    speech,
    /^[^\s,.;:!?)]/.test(after) ? " " : "",
    after,
  ].join("");

  if (next.length > limit)
    return unchanged(
      "The dictated text would exceed this message’s limit. Copy the preview or shorten your draft, then try again.",
    );
  return {value: next, inserted: true, reason: null};
}
