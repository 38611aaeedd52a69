import {expect, test} from "vitest";
import {fakeService, withRequest} from "#src/testing/fake-service.ts";
import {listAllPages} from "./knowledge-client.ts";
import {testPage} from "./testing/pages.ts";

function walk(nextCursor: (part: number) => string | number | null, query?: string) {
  const queries: string[] = [];
  fakeService({
    "GET /rooms/r/memory/pages": withRequest(({url}) => {
      const part = queries.push(new URL(url).search);
      return {
        pages: Array.from({length: 100}, (_, n) => testPage(`${part}.${n}`)),
        nextCursor: nextCursor(part),
      };
    }),
  });
  return {queries, pages: listAllPages("r", query, new AbortController().signal)};
}

test("follows the cursors through exactly 2,000 pages", async () => {
  const {queries, pages} = walk(part => [`c&1`, 0][part - 1] ?? (part < 20 ? part : ""), "two words");
  expect(await pages).toHaveLength(2000);
  const query = "?archived=true&limit=100&query=two+words";
  expect(queries.slice(0, 3)).toEqual([query, `${query}&after=c%261`, `${query}&after=0`]);
});

test.for([
  {name: "a list beyond 2,000 pages", nextCursor: String, requests: 20},
  {name: "a repeated cursor", nextCursor: () => "same", requests: 2},
])("gives up on $name", async ({nextCursor, requests}) => {
  const {queries, pages} = walk(nextCursor);
  await expect(pages).rejects.toThrow("The page list changed while loading. Refresh to try again.");
  expect(queries).toHaveLength(requests);
});
