import {createBinaryRuns} from "./binary-runs.ts";
import {COMMAND_SECRETS} from "./command-secrets.ts";
import {CONTEXTUAL_CREDENTIALS} from "./contextual-credentials.ts";
import {KNOWN_TOKENS, TOKENS_BY_POSITION} from "./known-tokens.ts";
import {NAMED_SECRETS} from "./named-secrets.ts";
import type {SecretRule} from "./secret-rule.ts";
import type {Span} from "./spans.ts";
import {UNNAMED_SECRETS} from "./unnamed-secrets.ts";
import {createWordSearch} from "./word-search.ts";

/**
 * Finds secrets in text. Where secrets occur is kept apart from what they look like:
 * - where: names (`secret-names.ts`, and how a value may follow one in `named-secrets.ts`, `value-links.ts` and
 *   `columns.ts`), commands (`command-secrets.ts`), headers and URLs (`contextual-credentials.ts`), and accounts, calls
 *   and forms (`unnamed-secrets.ts`)
 * - what: known formats (`known-tokens.ts`, `private-keys.ts`) and conspicuous values (`appearance.ts`)
 * The less a context suggests a secret, the more the value has to look like one: near a mere hint (`nearby-secrets.ts`),
 * only generated values count.
 *
 * The fields of tool calls are checked as text too, so there is one set of tables. `npm run bench -- redaction` measures
 * which secrets survive in each context, and how much harmless text changes.
 *
 * A change to any of these tables makes copied conversations start over: a copy resumes at an offset into the redacted
 * text, so each conversation whose text changes is uploaded again. Collect changes instead of releasing them singly.
 */

/** Of several rules for a keyword, the first that finds a secret wins. */
const RULES: readonly SecretRule[] = [
  ...TOKENS_BY_POSITION,
  ...KNOWN_TOKENS,
  ...CONTEXTUAL_CREDENTIALS,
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
