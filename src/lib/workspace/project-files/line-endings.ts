import {lineEndingsIn, normalizeLineEndings, prevailingLineEnding} from "#src/lib/text/line-endings.ts";

const BYTE_ORDER_MARK = "\ufeff";

/** Replaces `removed` at an offset of the file's text. */
interface Edit {
  readonly at: number;
  readonly removed: string;
  readonly inserted: string;
}

const apply = (text: string, {at, removed, inserted}: Edit): string =>
  text.slice(0, at) + inserted + text.slice(at + removed.length);

/** Converts an offset in the text area's value to one in the file's text. */
function fileOffset(text: string, offset: number): number {
  let result = offset;
  for (let at = text.indexOf("\r\n"); at !== -1 && at < result; at = text.indexOf("\r\n", at + 2)) result++;
  return result;
}

/** A lone CR that ends up before an LF would merge with it into one line break. */
const join = (left: string, right: string): string =>
  left.endsWith("\r") && right.startsWith("\n") ? `${left}\n${right}` : left + right;

/**
 * Finds the one edit that leads to the text area's new `value`, so untouched lines stay byte for byte. `caret` is the
 * end of the edit, which disambiguates neighbouring line breaks.
 */
function findEdit(text: string, value: string, caret: number, lineEnding: string): Edit {
  const previous = normalizeLineEndings(text);
  const shortest = Math.min(previous.length, value.length);
  const maxSuffix = Math.min(shortest, value.length - caret);
  let suffix = 0;
  while (suffix < maxSuffix && previous.at(-suffix - 1) === value.at(-suffix - 1)) suffix++;
  let prefix = 0;
  while (prefix < shortest - suffix && previous[prefix] === value[prefix]) prefix++;
  // After a drop, the caret may be beyond the edit.
  while (suffix < shortest - prefix && previous.at(-suffix - 1) === value.at(-suffix - 1)) suffix++;

  const [at, end] = [fileOffset(text, prefix), fileOffset(text, previous.length - suffix)];
  const [before, after] = [text.slice(0, at), text.slice(end)];
  const inserted = value.slice(prefix, value.length - suffix).replaceAll("\n", lineEnding);
  const result = join(join(before, inserted), after);
  return {at, removed: text.slice(at, end), inserted: result.slice(at, result.length - after.length)};
}

/**
 * Translates between a file's text and a text area, which reports every line break as LF. The browser's undo only
 * brings back the text area's value, so this remembers the edits. A byte-order mark stays out of the text area.
 */
export function createTextAreaMapping(original: string) {
  const mark = original.startsWith(BYTE_ORDER_MARK) ? BYTE_ORDER_MARK : "";
  const toValue = (content: string): string => normalizeLineEndings(content.slice(mark.length));
  const [originalText, originalValue] = [original.slice(mark.length), toValue(original)];
  const lineEnding = prevailingLineEnding(lineEndingsIn(original));
  const history: {readonly edit: Edit; readonly previousLength: number}[] = [];

  /** One undo of the browser can cover many edits. Returns undefined if none of them started from `value`. */
  function undo(text: string, value: string): string | undefined {
    let result = text;
    for (const [index, {edit, previousLength}] of [...history.entries()].reverse()) {
      const {at, removed, inserted} = edit;
      result = apply(result, {at, removed: inserted, inserted: removed});
      if (previousLength !== value.length || normalizeLineEndings(result) !== value) continue;
      history.length = index;
      return result;
    }
    return undefined;
  }

  function edit(text: string, value: string, caret: number): string {
    const found = findEdit(text, value, caret, lineEnding);
    // A text that looks like the original is the original.
    const isRestored = value === originalValue && apply(text, found) !== originalText;
    const change = isRestored ? {at: 0, removed: text, inserted: originalText} : found;
    history.push({edit: change, previousLength: normalizeLineEndings(text).length});
    return apply(text, change);
  }

  return {
    toValue,

    /** Returns the file's text after an `input` event. `caret` is the end of the text area's selection. */
    update(content: string, value: string, caret: number, isUndo: boolean): string {
      const text = content.slice(mark.length);
      return mark + ((isUndo ? undo(text, value) : undefined) ?? edit(text, value, caret));
    },
  };
}
