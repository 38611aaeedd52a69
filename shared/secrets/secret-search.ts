import {CONTEXTUAL_CREDENTIALS} from "./contextual-credentials.ts";
import {KNOWN_TOKENS} from "./known-tokens.ts";
import {NAMED_SECRETS} from "./named-secrets.ts";
import type {SecretRule} from "./secret-rule.ts";
import type {Span} from "./spans.ts";
import {createWordSearch} from "./word-search.ts";

const RULES: readonly SecretRule[] = [...KNOWN_TOKENS, ...CONTEXTUAL_CREDENTIALS, ...NAMED_SECRETS];
const WORDS = [...new Set(RULES.flatMap(({words}) => words))].map(word => ({
  length: word.length,
  rules: RULES.filter(({words}) => words.includes(word)),
  word,
}));
const search = createWordSearch(WORDS.map(({word}) => word));

/** Yields the secrets in a text, in order. One pass finds the keywords; rules run only where one occurs. */
export function* secretSpans(text: string): Generator<Span> {
  const scan = search(text);
  for (let hit = scan.next(); hit; hit = scan.next()) {
    const {length = 0, rules = []} = WORDS[hit.word] ?? {};
    for (const {find} of rules) {
      const secrets = find(text, hit.end - length, hit.end);
      yield* secrets;
      const last = secrets.at(-1);
      if (last === undefined) continue;
      scan.skipTo(last.end);
      break;
    }
  }
}
