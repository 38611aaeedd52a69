/* Lengths count UTF-16 code units, as the service does. */

/** Control characters other than tab and line breaks, and lone surrogates. */
const UNPRINTABLE = /[\u0000-\u0008\u000b\u000c\u000e-\u001f\u007f-\u009f\p{Surrogate}]/gu;

export const splitsSurrogatePair = (text: string, offset: number): boolean =>
  (text.codePointAt(offset - 1) ?? 0) > 0xffff;

/** The first `length` code units, or one fewer if that would split a surrogate pair. */
export function takeCodeUnits(text: string, length: number): string {
  return text.slice(0, splitsSurrogatePair(text, length) ? length - 1 : length);
}

/** Truncates to at most `limit` code units, including the ellipsis. */
export function clipText(text: string, limit: number): string {
  return text.length <= limit ? text : `${takeCodeUnits(text, limit - 1).trimEnd()}…`;
}

/** Collapses whitespace into a single line and truncates it. */
export function shortLine(text: string, limit: number): string {
  return clipText(text.replace(/\s+/g, " ").trim(), limit);
}

/** `shortLine` for untrusted text. */
export function cleanLine(text: string, limit: number): string {
  return shortLine(text.replace(UNPRINTABLE, ""), limit);
}

/** Like `cleanLine`, but keeps line breaks. */
export function cleanText(text: string, limit: number): string {
  return clipText(text.replace(UNPRINTABLE, "").replace(/\r\n?/g, "\n").trim(), limit);
}

/** The first non-blank line, trimmed. */
export function firstLine(text: string): string {
  return /\S.*/.exec(text)?.[0].trimEnd() ?? "";
}

export const capitalize = (text: string): string => text.replace(/^./su, first => first.toUpperCase());

/** "1 step", "2 steps" */
export function countText(count: number, word: string, plural = `${word}s`): string {
  return `${count} ${count === 1 ? word : plural}`;
}

/** Counts without splitting, which would allocate a string for every line of a long file. */
export function countLines(text: string): number {
  let count = 1;
  for (let at = text.indexOf("\n"); at !== -1; at = text.indexOf("\n", at + 1)) count++;
  return count;
}
