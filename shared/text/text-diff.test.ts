/*
 * Tests `diffTexts` in three ways: exact changes for small edits, a round trip over random texts,
 * and a time limit on a long file.
 */
import {expect, test} from "vitest";
import {createRandom} from "#scripts/fuzz/support/random.ts";
import {diffTexts, type TextChange} from "./text-diff.ts";

/**
 * Works from the last change to the first, because all offsets refer to the original text and an
 * earlier edit would shift the later ones.
 */
const apply = (text: string, changes: readonly TextChange[]): string =>
  changes.reduceRight(
    (result, {from, to, insert}) => result.slice(0, from) + insert + result.slice(to),
    text,
  );

// The two emoji share their first UTF-16 unit, yet the change must cover both units, 0 to 2, so
// that no pair is split.
test.for<[string, string, string, TextChange[]]>([
  [
    "lines added above and below",
    "a\nb\n",
    "0\na\nb\nc",
    [
      {from: 0, to: 0, insert: "0\n"},
      {from: 4, to: 4, insert: "c"},
    ],
  ],
  ["a line repeated at the top", "log 1\n", "log 2\nlog 1\n", [{from: 0, to: 0, insert: "log 2\n"}]],
  ["one word", "a\nlet x = 1;\nb", "a\nlet x = 12;\nb", [{from: 11, to: 11, insert: "2"}]],
  ["half of a surrogate pair", "\u{1F600}", "\u{1F601}", [{from: 0, to: 2, insert: "\u{1F601}"}]],
])("finds the smallest change: %s", ([, before, after, expected]) => {
  expect(diffTexts(before, after)).toEqual(expected);
});

test("the changes lead from one text to the other", () => {
  const random = createRandom(1);
  const randomText = () =>
    Array.from({length: random.number(12)}, () => random.pick(["a", "b", "c d", "\n", "\r\n", "\n\n"])).join(
      "",
    );
  // So few pieces make repeated lines, blank lines and mixed line endings common, where matching
  // lines up is hardest.
  for (let count = 0; count < 5000; count++) {
    const [before, after] = [randomText(), randomText()];
    expect(apply(before, diffTexts(before, after))).toBe(after);
  }
});

test("a long file with changes at both ends takes no more than linearithmic time", () => {
  const lines = Array.from({length: 50_000}, (_, index) => `line ${index}`).join("\n");
  const startedAt = performance.now();
  // The first and last characters differ, so no common start or end is trimmed and all the lines
  // go through the anchor search. The unchanged middle must still separate the two changes.
  expect(diffTexts(`a\n${lines}\nb`, `c\n${lines}\nd`)).toHaveLength(2);
  // Quadratic time would be minutes.
  expect(performance.now() - startedAt).toBeLessThan(5000);
});
