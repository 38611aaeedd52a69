import {hideKnownCredentials} from "./secrets/known-credentials.ts";
import {namedSecretSpans} from "./secrets/named-secrets.ts";
import {privateKeySpans} from "./secrets/private-keys.ts";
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

/**
 * Terminal sequences go whole: what is left of one would stand as noise in the text, or hide a secret that it
 * colours. Tabs and line breaks are text.
 */
const CONTROL_TEXT =
  /\x1b\[[0-?]*[ -/]*[@-~]|\x1b\][^\x07\x1b\n]*(?:\x07|\x1b\\)|\x1b[ -/]+[0-~]|[\0-\x08\x0b\x0c\x0e-\x1f\x7f-\x9f]/g;

/** The text without its control characters. Line breaks and tabs stay. */
export function stripControl(text: string): string {
  return text.replace(CONTROL_TEXT, "");
}

/**
 * The text with every secret in it replaced: private keys, the tokens of known providers, credentials in headers and
 * addresses, and the values of names such as password.
 *
 * Copies of transcripts go on where they ended, at a position in this very text. So these rules and `stripControl`
 * are a format: a change of what they answer makes every copied session start over. They run on the loop that every
 * window waits for, and take time in proportion to the text, whatever it holds.
 */
export function redactSecrets(text: string): string {
  const withoutKeys = hideSpans(text, privateKeySpans(text));
  const withoutTokens = hideKnownCredentials(withoutKeys);
  return hideSpans(withoutTokens, namedSecretSpans(withoutTokens));
}
