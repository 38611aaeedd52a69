/** Longer than the base64 of keys and tokens, and than any word or path without punctuation. */
const MIN_LENGTH = 200;

const IS_BASE64 = Array.from({length: 128}, (_, code) => /[A-Za-z\d+/]/.test(String.fromCharCode(code)));
/** A run that goes on, as in `…password=hunter2`, is not just data. */
const BOUNDARY = /={0,2}(?![\w=%-])/y;

/**
 * Finds embedded binary data such as screenshots. The names of secrets occur in it by chance, but a secret behind a name
 * would need punctuation, which base64 does not have. So there is no need to trust a label such as `data:image/png`.
 *
 * Returns a function that returns the end of the data around an index, or undefined. Indexes must not decrease.
 */
export function createBinaryRuns(text: string): (index: number) => number | undefined {
  let end = 0;
  let isBinary = false;
  const isBase64At = (index: number) => IS_BASE64[text.charCodeAt(index)] === true;
  return index => {
    if (index >= end) {
      // The letter of an escape such as `\n` is not part of the data, and a word at the start of a run is no accident.
      if (!isBase64At(index - 1) || text[index - 2] === "\\") return undefined;
      let start = index - 1;
      while (index - start < MIN_LENGTH && isBase64At(start - 1)) start--;
      end = index;
      while (isBase64At(end)) end++;
      BOUNDARY.lastIndex = end;
      isBinary = end - start >= MIN_LENGTH && BOUNDARY.test(text);
    }
    return isBinary ? end : undefined;
  };
}
