import {expect, test} from "vitest";
import {createWordSearch} from "./word-search.ts";

test("finds nested and overlapping words case-insensitively", () => {
  const words = ["she", "he", "hers", "sk-", "sk-ant-"];
  const scan = createWordSearch(words)("uSHErs éshe sk-ant-x");
  const found: unknown[] = [];
  for (let hit = scan.next(); hit; hit = scan.next()) found.push([words[hit.word], hit.end]);
  expect(found).toEqual([
    ["she", 4],
    ["hers", 6],
    ["she", 11],
    ["sk-", 15],
    ["sk-ant-", 19],
  ]);

  const again = createWordSearch(words)("she she");
  again.skipTo(1);
  expect(again.next()).toEqual({word: 1, end: 3});
  expect(again.next()).toEqual({word: 0, end: 7});
  expect(again.next()).toBeUndefined();
});
