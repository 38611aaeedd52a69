import {COMMAND_SECRETS} from "./contexts/command-secrets.ts";
import {HEADER_AND_URL_SECRETS} from "./contexts/header-and-url-secrets.ts";
import {NAMED_SECRETS} from "./contexts/named-secrets.ts";
import {UNNAMED_SECRETS} from "./contexts/unnamed-secrets.ts";
import {createBinaryRuns} from "./formats/binary-runs.ts";
import {KNOWN_TOKENS, TOKENS_BY_POSITION} from "./formats/known-tokens.ts";
import type {SecretRule} from "./secret-rule.ts";
import type {Span} from "./spans.ts";
import {createWordSearch} from "./word-search.ts";

/**
 * Finds secrets in text. Where they occur (`contexts/`) is kept apart from what they look like (`formats/`). The less a
 * context suggests a secret, the more the value has to look like one.
 *
 * To cover another phrasing, add it to the benchmark's `secret-contexts.ts` and then to one of these tables:
 * - a name, such as `passphrase`: `secret-names.ts`
 * - what stands between a name and its value, as in "the password for … is …": `value-links.ts`
 * - a command that takes a secret as an option or reads it: `command-secrets.ts`
 * - a header or a URL: `header-and-url-secrets.ts`
 * - an account, a call or a form field without the name of a secret: `unnamed-secrets.ts`
 * - a token that its provider's format identifies anywhere: `known-tokens.ts`
 *
 * `nearby-secrets.ts` finds only generated values, near mere hints. `appearance.ts` decides which values are conspicuous
 * or harmless in all contexts. Tool calls are checked as text too, so there is one set of tables.
 *
 * `npm run bench -- redaction` measures which secrets survive in each context, and how much harmless text changes.
 * Sentences that must stay readable are in its `prose.md`.
 *
 * A change to any of these tables makes copied conversations start over: a copy resumes at an offset into the redacted
 * text, so each conversation whose text changes is uploaded again. Collect changes instead of releasing them singly.
 */

/** Of several rules for a keyword, the first that finds a secret wins. */
const RULES: readonly SecretRule[] = [
  ...TOKENS_BY_POSITION,
  ...KNOWN_TOKENS,
  ...HEADER_AND_URL_SECRETS,
  ...COMMAND_SECRETS,
  ...UNNAMED_SECRETS,
  ...NAMED_SECRETS,
];
/** The search reports only the longest keyword at an offset, which therefore also runs the rules of its suffixes. */
const WORDS = [...new Set(RULES.flatMap(({words}) => words))].map(word => ({
  word,
  rules: RULES.map(({words, find}) => ({
    length: Math.max(0, ...words.filter(each => word.endsWith(each)).map(({length}) => length)),
    find,
  })).filter(({length}) => length > 0),
}));
const search = createWordSearch(WORDS.map(({word}) => word));

/** Yields the secrets in a text, in order. One pass finds the keywords; rules run only where one occurs. */
export function* secretSpans(text: string): Generator<Span> {
  const scan = search(text);
  const endOfBinary = createBinaryRuns(text);
  for (let hit = scan.next(); hit; hit = scan.next()) {
    const {word = "", rules = []} = WORDS[hit.word] ?? {};
    const binaryEnd = endOfBinary(hit.end - word.length);
    if (binaryEnd !== undefined) {
      scan.skipTo(binaryEnd);
      continue;
    }
    for (const {length, find} of rules) {
      const secrets = find(text, hit.end - length, hit.end);
      yield* secrets;
      const last = secrets.at(-1);
      if (last === undefined) continue;
      // A secret may also precede its keyword.
      scan.skipTo(Math.max(hit.end, last.end));
      break;
    }
  }
}
