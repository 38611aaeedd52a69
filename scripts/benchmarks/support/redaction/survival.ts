import {createRandom} from "#scripts/fuzz/support/random.ts";
import {REDACTED} from "#shared/secrets/spans.ts";
import {sanitized} from "#shell/transcripts/archive/archive-record-content.ts";
import type {SecretContext} from "./secret-contexts.ts";
import {rowWithText, rowWithToolCall} from "./transcript-rows.ts";

/** A shorter remainder, such as the last punctuation mark of a password, does not help anybody. */
const MIN_REMAINDER = 4;

export interface Survival {
  readonly samples: number;
  readonly survivors: readonly {
    readonly kind: string;
    readonly remainder: string;
    readonly record: string;
  }[];
}

/**
 * Puts fresh secrets into every phrasing of a context and returns those that survive the sanitising of archive records.
 * To find a secret in any encoding, each record is compared with the same record around another secret.
 */
export function measureSurvival({kinds, samples}: SecretContext, seed: number, rounds: number): Survival {
  const random = createRandom(seed);
  const survivors: {kind: string; remainder: string; record: string}[] = [];
  let count = 0;
  for (const [kind, create] of Object.entries(kinds))
    for (const sample of samples)
      for (let round = 0; round < rounds; round++, count++) {
        const rowSeed = random.number(2 ** 31);
        const [record = "", other = ""] = [create(random), create(random)].map(secret => {
          const value = sample(secret);
          const row = typeof value === "string" ? rowWithText : rowWithToolCall;
          return JSON.stringify(sanitized(row(createRandom(rowSeed), value), new Set()));
        });
        const remainder = differingPart(record, other).replaceAll(REDACTED, "");
        if (remainder.length >= MIN_REMAINDER) survivors.push({kind, remainder, record});
      }
  return {samples: count, survivors};
}

/** The middle of a text, without what it has in common with another text at its start and end. */
function differingPart(text: string, other: string): string {
  let start = 0;
  while (start < text.length && text[start] === other[start]) start++;
  let end = 0;
  while (end < Math.min(text.length, other.length) - start && text.at(-1 - end) === other.at(-1 - end)) end++;
  return text.slice(start, text.length - end);
}
