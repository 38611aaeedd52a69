import {nearbySecretSpans} from "./secrets/contexts/nearby-secrets.ts";
import {tokensWithoutPrefix} from "./secrets/formats/known-tokens.ts";
import {hidePrivateKeyLines, privateKeySpans} from "./secrets/formats/private-keys.ts";
import {secretSpans} from "./secrets/secret-search.ts";
import {hideSpans} from "./secrets/spans.ts";

/** Limits for one read of a project's conversation history. */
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

/** Matches whole ANSI escape sequences: a remnant would be noise, and could keep a coloured secret from matching. */
const CONTROL_TEXT = new RegExp(
  String.raw`\x1b\[[0-?]*[ -/]*[@-~]|\x1b\][^\x07\x1b\n]*(?:\x07|\x1b\\)|\x1b[ -/]+[0-~]|${CONTROL_CHARACTER.source}`,
  "g",
);

/** Removes control characters, except line breaks and tabs. */
export function stripControl(text: string): string {
  return CONTROL_CHARACTER.test(text) ? text.replace(CONTROL_TEXT, "") : text;
}

/** Fast path: no rule matches a single short word, which most JSON keys and many values are. */
const SHORT_WORD = /^[\w-]{0,19}$/;

const SEARCHES = [privateKeySpans, tokensWithoutPrefix, secretSpans, nearbySecretSpans];
/** Redacting one secret can reveal the context of another, which one or two more passes find. */
const MAX_PASSES = 8;

/**
 * Redacts private keys, tokens of known providers, credentials in headers, URLs and command lines, and values assigned
 * to names such as password. Idempotent, and linear in the length of any input.
 *
 * Transcript copies resume at an offset into the redacted text, so the output of this function and of `stripControl` is
 * a persistent format: changing it makes every copied session start over.
 */
export function redactSecrets(text: string): string {
  if (SHORT_WORD.test(text)) return text;
  let redacted = text;
  for (let pass = 0; pass < MAX_PASSES; pass++) {
    const next = SEARCHES.reduce((result, search) => hideSpans(result, search(result)), redacted);
    if (next === redacted) break;
    redacted = next;
  }
  return redacted;
}

/** Redacts each string of a list, and also private keys that are split across them, as in the lines of a diff hunk. */
export function redactSecretsInList(texts: readonly string[]): string[] {
  return hidePrivateKeyLines(texts).map(redactSecrets);
}
