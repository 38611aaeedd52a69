import {expect, test} from "vitest";
import {indexPages, isDraftOrDescendant, pagePathLabel, visibleTreePages} from "./page-tree.ts";
import {testPage} from "./testing/pages.ts";

const leaf = testPage("leaf", {parentId: "old"});
const loop = testPage("loop", {parentId: "pool"});
const pages = indexPages([
  leaf,
  testPage("root"),
  testPage("old", {parentId: "root", archived: true}),
  testPage("gone", {parentId: "root", archived: true}),
  testPage("orphan", {parentId: "missing"}),
  loop,
  testPage("pool", {parentId: "loop"}),
]);

test("the tree keeps orphans and archived ancestors, and leaves out cycles", () => {
  const outline = (showArchived: boolean, ...expanded: string[]) =>
    visibleTreePages(pages, showArchived, new Set(expanded)).map(
      ({page, level}) => "-".repeat(level) + page.id,
    );
  expect(outline(false, "old")).toEqual(["root", "orphan"]);
  expect(outline(false, "root", "old")).toEqual(["root", "-old", "--leaf", "orphan"]);
  expect(outline(true, "root")).toEqual(["root", "-old", "-gone", "orphan"]);
});

test("the tree stops at 17 levels", () => {
  const chain = indexPages(Array.from({length: 18}, (_, n) => testPage(`${n}`, {parentId: `${n - 1}`})));
  expect(visibleTreePages(chain, false, new Set(chain.keys())).at(-1)).toMatchObject({
    level: 16,
    hasChildren: true,
  });
});

test("paths and descendants follow the parents and survive a cycle", () => {
  expect([leaf, loop].map(page => pagePathLabel(page, pages))).toEqual(["root / old", "pool"]);
  expect(
    [...pages.values()].filter(page => isDraftOrDescendant(page, "old", pages)).map(({id}) => id),
  ).toEqual(["leaf", "old"]);
});
