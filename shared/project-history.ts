import {privateKeySpans} from "./secrets/private-keys.ts";
import {secretSpans} from "./secrets/secret-search.ts";
import {hideSpans} from "./secrets/spans.ts";

/** What one read of a project's conversations may hold. */
export const PROJECT_HISTORY_LIMITS = Object.freeze({
  threads: 50,
  messagesPerThread: 500,
  messages: 5_000,
  totalBytes: 8_388_608,
  messageChars: 20_000,
  toolsPerMessage: 100,
  toolTitleChars: 200,
});

const CONTROL_CHARACTER = /[\0-\x08\x0b\x0c\x0e-\x1f\x7f-\x9f]/;

/**
 * Terminal sequences go whole: what is left of one would stand as noise in the text, or hide a secret that it
 * colours.
 */
const CONTROL_TEXT = new RegExp(
  String.raw`\x1b\[[0-?]*[ -/]*[@-~]|\x1b\][^\x07\x1b\n]*(?:\x07|\x1b\\)|\x1b[ -/]+[0-~]|${CONTROL_CHARACTER.source}`,
  "g",
);

/** The text without its control characters. Line breaks and tabs stay. */
export function stripControl(text: string): string {
  return CONTROL_CHARACTER.test(text) ? text.replace(CONTROL_TEXT, "") : text;
}

/** Nothing this short and plain is a secret. Most keys of records, and many of their values, are. */
const SHORT_WORD = /^[\w-]{0,19}$/;

/**
 * The text with every secret in it replaced: private keys, the tokens of known providers, credentials in headers,
 * addresses and command lines, and the values of names such as password.
 *
 * Copies of transcripts go on where they ended, at a position in this very text. So these rules and `stripControl`
 * are a format: a change of what they answer makes every copied session start over. They take time in proportion to
 * the text, whatever it holds, and leave their own answers as they are.
 */
export function redactSecrets(text: string): string {
  if (SHORT_WORD.test(text)) return text;
  const withoutKeys = hideSpans(text, privateKeySpans(text));
  return hideSpans(withoutKeys, secretSpans(withoutKeys));
}
