/** A text area reports every line break as LF. These functions keep a file's own endings across edits. */

export const toTextAreaValue = (raw: string): string => raw.replace(/\r\n?/g, "\n");

/** The ending of the first line, or LF. */
export const lineEndingOf = (raw: string): string => /\r\n?|\n/.exec(raw)?.[0] ?? "\n";

/** Converts an offset in the text area's value to one in the raw text. */
function rawOffset(raw: string, offset: number): number {
  let result = offset;
  for (let at = raw.indexOf("\r\n"); at !== -1 && at < result; at = raw.indexOf("\r\n", at + 2)) result++;
  return result;
}

/** A lone CR that ends up before an LF would merge with it into one line break. */
const join = (left: string, right: string): string =>
  left.endsWith("\r") && right.startsWith("\n") ? `${left}\n${right}` : left + right;

/**
 * Applies a text area's new `value` to the raw text as one splice, so untouched lines stay byte for byte.
 * `caret` is the end of the edit, which disambiguates neighbouring line breaks.
 */
export function spliceEdit(raw: string, value: string, caret: number, lineEnding: string): string {
  const previous = toTextAreaValue(raw);
  const shortest = Math.min(previous.length, value.length);
  const maxSuffix = Math.min(shortest, value.length - caret);
  let suffix = 0;
  while (suffix < maxSuffix && previous.at(-suffix - 1) === value.at(-suffix - 1)) suffix++;
  let prefix = 0;
  while (prefix < shortest - suffix && previous[prefix] === value[prefix]) prefix++;
  // After an undo or a drop, the caret may be beyond the edit.
  while (suffix < shortest - prefix && previous.at(-suffix - 1) === value.at(-suffix - 1)) suffix++;

  const inserted = value.slice(prefix, value.length - suffix).replaceAll("\n", lineEnding);
  const before = raw.slice(0, rawOffset(raw, prefix));
  return join(join(before, inserted), raw.slice(rawOffset(raw, previous.length - suffix)));
}
