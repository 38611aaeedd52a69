import {expect, test} from "vitest";
import {buildFileIndex, findFiles} from "./file-index.ts";

const indexOf = (paths: readonly string[]) =>
  buildFileIndex(
    paths.map(path => ({path, size: 1, mode: "100644"})),
    new AbortController().signal,
  );

test("a listing that is sorted in batches ends up in the locale's order", async () => {
  const paths = Array.from({length: 5003}, (_, n) => `${"aBéZ"[n % 4]}/${(n * 7919) % 5003}`);
  const index = await indexOf(paths);
  expect(index.map(({file}) => file.path)).toEqual(paths.toSorted(new Intl.Collator().compare));
});

test("search ignores case, and the page never goes beyond the last", async () => {
  const index = await indexOf([...Array.from({length: 61}, (_, n) => `SRC/Note${n}.md`), "README.md"]);
  expect(findFiles(index, "src/n", 7)).toMatchObject({count: 61, page: 1, pages: 2, files: {length: 1}});
  expect(findFiles(index, "src/n ", 1)).toEqual({count: 0, page: 0, pages: 1, files: []});
});
