/** A part of a text, from its first code unit to the one after its last. */
export interface Span {
  readonly start: number;
  readonly end: number;
}

/** Stands in the place of every secret. No rule takes it for a secret again. */
export const REDACTED = "[redacted]";

/** The text with every span replaced. Spans come in order and do not overlap. */
export function hideSpans(text: string, spans: Iterable<Span>): string {
  let hidden = "";
  let kept = 0;
  for (const {start, end} of spans) {
    hidden += text.slice(kept, start) + REDACTED;
    kept = end;
  }
  return kept === 0 ? text : hidden + text.slice(kept);
}
