import {expect, test} from "vitest";
import {knowledgeEventLabel, parseKnowledgeActivity} from "./knowledge-activity.ts";

const page = {id: "0123ABCD-0000-0000-0000-0123456789ab", revision: 2};
const event = (op: string, outcome = "success", more = {}) => ({op, outcome, pages: [page], ...more});
const parse = (...events: unknown[]) => parseKnowledgeActivity({offered: false, events, dropped: 3});

test("drops malformed events and repeated write receipts, and keeps the rest", () => {
  const activity = parse(
    null,
    event("delete"),
    event("offered"),
    event("write"),
    event("write"),
    event("write", "failed"),
    event("write", "uncertain"),
    event("search", "success", {count: 2e6}),
  );
  expect(activity?.offered).toBe(true);
  expect(activity?.events.map(knowledgeEventLabel)).toEqual([
    "Page save succeeded",
    "Page save failed",
    "Page save: acknowledgment unconfirmed",
    "Search succeeded · 1000000 results",
  ]);
  expect(parse(event("offered", "failed"))?.offered).toBe(false);
  expect(parseKnowledgeActivity({events: []})).toBeNull();
});

test("bounds events, references and times", () => {
  expect(parse(...Array(30).fill(event("read")))).toMatchObject({events: {length: 24}, dropped: 3});
  const pages = [{id: "not-a-uuid", revision: 1}, ...Array(5).fill(page)];
  expect(parse(event("list", "success", {pages}))?.events[0]?.pages).toHaveLength(3);
  const times = [-5, 1e8, "soon", 12.6].map(at => event("read", "success", {at}));
  expect(parse(...times)?.events.map(({at}) => at)).toEqual([0, 86_400_000, 0, 13]);
});
