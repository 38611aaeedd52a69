/** Latin text needs no help. */
const LONG_WORD_PART = /([^\s\0-\u02ff]{1000})(?=\S)/u;

/**
 * Splits a text inside its very long words, where a `<wbr>` must let the line break. Without one, the layout engine takes
 * quadratic time for scripts such as Arabic and Thai: seconds for 30,000 letters.
 */
export const splitLongWords = (text: string): string[] =>
  LONG_WORD_PART.test(text) ? text.split(LONG_WORD_PART).filter(Boolean) : [text];
