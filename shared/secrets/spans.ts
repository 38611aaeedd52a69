/** A half-open range of UTF-16 code units. */
export interface Span {
  readonly start: number;
  readonly end: number;
}

/** Replaces every secret. No rule may match it, so that redaction is idempotent. */
export const REDACTED = "[redacted]";

/** Replaces each span with the marker. Spans must be sorted and must not overlap. */
export function hideSpans(text: string, spans: Iterable<Span>): string {
  let hidden = "";
  let kept = 0;
  for (const {start, end} of spans) {
    hidden += text.slice(kept, start) + REDACTED;
    kept = end;
  }
  return kept === 0 ? text : hidden + text.slice(kept);
}
