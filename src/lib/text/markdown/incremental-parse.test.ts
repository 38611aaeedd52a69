import {expect, test} from "vitest";
import {createRandom} from "#scripts/fuzz/support/random.ts";
import {type ParsedMarkdown, parseMarkdown, planParse} from "./incremental-parse.ts";
import {type MarkdownBlocks, splitMarkdownBlocks} from "./markdown-blocks.ts";

const signatures = ({blocks}: MarkdownBlocks) => blocks.map(block => block.signature);

/** Lines whose meaning depends on their neighbours. */
// biome-ignore format: a table
const LINES = [
  "", "", "", "", "", "", "text", "more **bold", "still** text", "# heading", "#tag", "===", "---", "- item", "  - nested",
  "  continued", "-", "1. one", "2. two", "> quote", ">", "```js", "```", "~~~", "    indented", "\ttabbed", "| a | b |",
  "| - | - |", "a | b", "<div>", "</div>", "<!--", "-->", "<script>", "</script>", "- [ ] task", "[link]", "note[^1]",
];
const DEFINITIONS = ["[link]: /to", "> [link]:", "[^1]: footnote", "- [li\nnk]: /to", "[key: string]: a b"];

test("parsing a text as it grows gives the same blocks as parsing it whole", () => {
  const random = createRandom(1);
  let resumed = 0;
  for (let round = 0; round < 150; round++) {
    const lines = Array.from({length: 24}, () => random.pick(random.oneIn(50) ? DEFINITIONS : LINES));
    const text = lines.join(random.oneIn(5) ? "\r\n" : "\n");
    let parsed: ParsedMarkdown | undefined;
    for (let end = 0; end < text.length; end += 1 + random.number(16)) {
      const source = text.slice(0, end);
      if (planParse(source, parsed).tail !== source) resumed++;
      parsed = parseMarkdown(source, parsed);
      expect(signatures(parsed), JSON.stringify(source)).toEqual(signatures(splitMarkdownBlocks(source)));
    }
  }
  expect(resumed).toBeGreaterThan(300);
});

test("reuses finished blocks, unless the text was replaced or gains a definition", () => {
  const first = parseMarkdown("See [docs].\n\nTwo\n\nThree\n\nFo");
  expect(planParse(`${first.source}ur`, first).tail).toBe("Three\n\nFour");
  expect(parseMarkdown(`${first.source}ur`, first).blocks[0]).toBe(first.blocks[0]);
  expect(planParse("See [this].\n\nTwo\n\nThree\n\nFour", first).tail).toMatch(/^See/);
  expect(parseMarkdown(`${first.source}\n\n[docs]: /docs`, first).blocks[0]?.signature).toContain('"/docs"');
});
