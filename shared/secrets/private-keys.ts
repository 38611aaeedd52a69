import type {Span} from "./spans.ts";

const PEM_LABEL = "[A-Z0-9 ]*PRIVATE KEY(?: BLOCK)?-----";
const PUTTY_OPENING = "PuTTY-User-Key-File-[23]:";

/** The opening line of a private key, in PEM form or as PuTTY saves it. */
export const PRIVATE_KEY_TEXT = new RegExp(`-----BEGIN ${PEM_LABEL}|${PUTTY_OPENING}`);

const BOUNDARY = new RegExp(
  `-----(?:BEGIN|END) ${PEM_LABEL}|${PUTTY_OPENING}|Private-(?:MAC|Hash): *[0-9A-Fa-f]*`,
  "g",
);

/** A text without any of these holds no key. */
const QUICK_SIGN = /-----(?:BEGIN|END) [A-Z0-9 ]*PRIVATE KEY|PuTTY-User-Key/;

/** What lies further apart are two lines that somebody wrote about, such as constants of a program. */
const KEY_LENGTH = 16_384;
/** Shorter runs are words and paths; keys are written in lines of 64 characters and more. */
const KEY_LINE_LENGTH = 60;
/** Room for the headers between an opening line and the key, and for line numbers or quotes between lines. */
const GAP_LENGTH = 400;
const BASE64_RUN = /[A-Za-z0-9+/=]+/g;
const LAST_LINE = /(?:\s|\\+[nrt])+[A-Za-z0-9+/=]+(?=[ \t]*(?:[\r\n\\"'`]|$))/y;
const LINES_BEFORE = /(?<=(?<lines>(?:[A-Za-z0-9+/=]{16,}(?:\s|\\+[nrt])+)+))/y;

/**
 * The private keys in a text, each from its opening line to its closing one. Where the text was cut before or behind
 * one of them, a key is what goes on like one.
 */
export function* privateKeySpans(text: string): Generator<Span> {
  if (!QUICK_SIGN.test(text)) return;
  let opening: Span | undefined;
  for (const {0: boundary, index: start} of text.matchAll(BOUNDARY)) {
    const end = start + boundary.length;
    const isOpening = PRIVATE_KEY_TEXT.test(boundary);
    if (opening) {
      const isWhole = !isOpening && end - opening.start <= KEY_LENGTH;
      yield {start: opening.start, end: isWhole ? end : endOfCutKey(text, opening.end, start)};
    } else if (!isOpening) {
      LINES_BEFORE.lastIndex = start;
      const lines = LINES_BEFORE.exec(text)?.groups?.lines;
      if (lines) yield {start: start - lines.length, end};
    }
    opening = isOpening ? {start, end} : undefined;
  }
  if (opening) yield {start: opening.start, end: endOfCutKey(text, opening.end, text.length)};
}

function endOfCutKey(text: string, from: number, limit: number): number {
  let end = from;
  BASE64_RUN.lastIndex = from;
  for (let run = BASE64_RUN.exec(text); run; run = BASE64_RUN.exec(text)) {
    if (run.index - end > GAP_LENGTH || run.index >= limit) break;
    if (run[0].length >= KEY_LINE_LENGTH) end = BASE64_RUN.lastIndex;
  }
  LAST_LINE.lastIndex = end;
  if (LAST_LINE.test(text)) end = LAST_LINE.lastIndex;
  return Math.min(end, limit);
}
