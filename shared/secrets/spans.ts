/** A half-open range of UTF-16 code units. */
export interface Span {
  readonly start: number;
  readonly end: number;
}

/** Replaces every secret. No rule may match it, so that redaction is idempotent. */
export const REDACTED = "[redacted]";

/** Replaces each span with the marker, in order. Skips a span that starts before the end of the previous one. */
export function hideSpans(text: string, spans: Iterable<Span>): string {
  const kept: string[] = [];
  let end = 0;
  for (const span of spans) {
    if (span.start < end) continue;
    kept.push(text.slice(end, span.start));
    end = span.end;
  }
  return end === 0 ? text : [...kept, text.slice(end)].join(REDACTED);
}
