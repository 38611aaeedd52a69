import {hideSpans, type Span} from "../spans.ts";
import {endOfKeyLines, startOfKeyLines, unmarkedKeySpans} from "./key-lines.ts";

const PEM_LABEL = "[A-Z0-9 ]*PRIVATE KEY(?: BLOCK)?-----";
const PUTTY_OPENING = "PuTTY-User-Key-File-[23]:";

/** The opening line of a private key in PEM or PuTTY format. */
export const PRIVATE_KEY_TEXT = new RegExp(`-----BEGIN ${PEM_LABEL}|${PUTTY_OPENING}`);

const BOUNDARY = new RegExp(
  `-----(?:BEGIN|END) ${PEM_LABEL}|${PUTTY_OPENING}|Private-(?:MAC|Hash): *[0-9A-Fa-f]*`,
  "g",
);

/** A cheaper test that rules out most texts. */
const MAY_HAVE_BOUNDARY = /-----(?:BEGIN|END) [A-Z0-9 ]*PRIVATE KEY|PuTTY-User-Key|Private-MAC/;

/** Boundaries further apart than this do not enclose one key; they may be two constants in source code. */
const MAX_KEY_LENGTH = 16_384;

/** Yields the private keys in a text, in order, including excerpts that lack one boundary line or both. */
export function* privateKeySpans(text: string): Generator<Span> {
  let from = 0;
  for (const key of markedKeySpans(text)) {
    yield* unmarkedKeySpans(text, from, key.start);
    yield key;
    from = key.end;
  }
  yield* unmarkedKeySpans(text, from, text.length);
}

function* markedKeySpans(text: string): Generator<Span> {
  if (!MAY_HAVE_BOUNDARY.test(text)) return;
  let opening: Span | undefined;
  let previousEnd = 0;
  for (const {0: boundary, index: start} of text.matchAll(BOUNDARY)) {
    const end = start + boundary.length;
    const isOpening = PRIVATE_KEY_TEXT.test(boundary);
    const isComplete = opening !== undefined && !isOpening && end - opening.start <= MAX_KEY_LENGTH;
    if (opening) {
      previousEnd = isComplete ? end : endOfKeyLines(text, opening.end, start);
      yield {start: opening.start, end: previousEnd};
    }
    if (!isOpening && !isComplete) {
      const keyStart = startOfKeyLines(text, start, previousEnd);
      if (keyStart < start) yield {start: keyStart, end};
    }
    opening = isOpening ? {start, end} : undefined;
    previousEnd = end;
  }
  if (opening) yield {start: opening.start, end: endOfKeyLines(text, opening.end, text.length)};
}

/** The first character of a line in a diff hunk. The dashes of a PEM boundary are not one. */
const DIFF_MARKER = /^(?!-----[BE])[-+ \\]/;

/** Redacts private keys that span several strings of a list. Keeps the number of strings, and diff markers. */
export function hidePrivateKeyLines(lines: readonly string[]): readonly string[] {
  const keys = [...privateKeySpans(lines.join("\n"))];
  if (keys.length === 0) return lines;
  const markerLength = lines.every(line => DIFF_MARKER.test(line)) ? 1 : 0;
  let offset = 0;
  let next = 0;
  return lines.map(line => {
    const spans: Span[] = [];
    for (let key = keys[next]; key && key.start - offset < line.length; key = keys[++next]) {
      const start = Math.max(key.start - offset, markerLength);
      const end = Math.min(key.end - offset, line.length);
      if (start < end) spans.push({start, end});
      if (key.end - offset > line.length) break;
    }
    offset += line.length + 1;
    return hideSpans(line, spans);
  });
}
