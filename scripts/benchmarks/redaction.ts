/**
 * Measures transcript redaction: secrets that survive, harmless lines that change, and speed.
 *
 *   npm run bench -- redaction [--seed 1] [--show "command options"] [--megabytes 64]
 *
 * `--show` prints what survives in a context, or the changed lines of a harmless text.
 */
import {parseArgs} from "node:util";
import {redactSecrets, stripControl} from "#shared/project-history.ts";
import {REDACTED} from "#shared/secrets/spans.ts";
import {HARMLESS_TEXT} from "./support/redaction/harmless-text.ts";
import {HELD_OUT_CONTEXTS} from "./support/redaction/held-out-contexts.ts";
import {SECRET_CONTEXTS} from "./support/redaction/secret-contexts.ts";
import {measureSurvival} from "./support/redaction/survival.ts";
import {timeRedaction} from "./support/redaction/timing.ts";

const {values: options} = parseArgs({
  options: {
    seed: {type: "string", default: "1"},
    show: {type: "string"},
    megabytes: {type: "string", default: "64"},
  },
});
const SECRETS_PER_PHRASING = 25;
const MAX_SHOWN = 100;
const MAX_SHOWN_LENGTH = 300;

const percent = (part: number, whole: number) => `${((100 * part) / whole).toFixed(2)} %`.padStart(9);

function printSurvival(title: string, contexts: typeof SECRET_CONTEXTS): void {
  console.log(`\n${title}`);
  for (const [name, context] of Object.entries(contexts)) {
    const {samples, survivors} = measureSurvival(context, Number(options.seed), SECRETS_PER_PHRASING);
    const kinds = Map.groupBy(survivors, ({kind}) => kind);
    const worst = [...kinds].sort(([, a], [, b]) => b.length - a.length).slice(0, 3);
    const detail = worst.map(([kind, {length}]) => `${kind} ${length}`).join(", ");
    console.log(`  ${name.padEnd(32)}${percent(survivors.length, samples)} of ${samples}   ${detail}`);
    if (options.show === name)
      for (const {kind, remainder, record} of survivors.slice(0, MAX_SHOWN))
        console.log(`    ${kind}: ${remainder}   in   ${record.slice(-MAX_SHOWN_LENGTH)}`);
  }
}

/** Returns the lines of a text that redaction changes. */
function changedLines(text: string): readonly string[] {
  const lines = text.split("\n");
  const redacted = redactSecrets(text).split("\n");
  // A redacted private key spans several lines, which leaves the remaining ones unaligned.
  if (lines.length !== redacted.length) return redacted.filter(line => line.includes(REDACTED));
  return lines.filter((line, index) => line !== redacted[index]);
}

printSurvival("Secrets that survive, by context", SECRET_CONTEXTS);
printSurvival("Secrets that survive in held-out phrasings", HELD_OUT_CONTEXTS);

console.log("\nHarmless lines that change");
for (const [name, read] of Object.entries(HARMLESS_TEXT)) {
  const texts = read().map(stripControl);
  const changed = texts.flatMap(changedLines);
  const lines = texts.reduce((sum, text) => sum + text.split("\n").length, 0);
  console.log(`  ${name.padEnd(32)}${percent(changed.length, lines)} of ${lines}`);
  if (options.show === name)
    for (const line of changed.slice(0, MAX_SHOWN)) console.log(`    ${line.slice(0, MAX_SHOWN_LENGTH)}`);
}

timeRedaction(Number(options.megabytes) * 1_000_000);
