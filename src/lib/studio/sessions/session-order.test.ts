import {expect, test} from "vitest";
import {testMessage, testThread} from "#src/testing/records.ts";
import {isFreshWorkspace, pickActiveThread, sortThreadsByActivity} from "./session-order.ts";

const day = (n: number) => `2026-02-0${n}T00:00:00Z`;
const thread = (id: string, created: number, more = {}) => testThread({id, createdAt: day(created), ...more});

test("sorts by the latest activity, then by creation, then by id", () => {
  const threads = [
    testThread({id: "unparsable", createdAt: "soon"}),
    thread("b", 3),
    thread("a", 3),
    thread("older-tie", 1),
    thread("imported", 1, {imported: {messageCount: 1, tailCount: 1, generation: 1, lastActivityAt: day(5)}}),
    thread("finished-late", 1),
  ];
  const messages = [
    testMessage({threadId: "finished-late", createdAt: day(2), completedAt: day(6)}),
    testMessage({threadId: "finished-late", createdAt: day(2)}),
    testMessage({threadId: "older-tie", createdAt: day(3)}),
  ];
  expect(sortThreadsByActivity(threads, messages).map(({id}) => id)).toEqual([
    "finished-late",
    "imported",
    "a",
    "b",
    "older-tie",
    "unparsable",
  ]);
});

test.each([
  ["keeps a listed session", "old", false, "old"],
  ["keeps an archived session", "archived", false, "archived"],
  ["keeps a session that has not been listed yet", "just-created", false, "just-created"],
  ["replaces a deleted session with the newest active one", "deleted", false, "new"],
  ["fills an empty selection", "", false, "new"],
  ["follows the newest active session", "old", true, "new"],
])("pickActiveThread %s", (_, current, followNewest, expected) => {
  const threads = [thread("old", 1), thread("new", 2), thread("archived", 3, {archivedAt: day(4)})];
  const seen = new Set(["old", "new", "archived", "deleted"]);
  expect(pickActiveThread(seen, current, threads, [], followNewest)).toBe(expected);
});

test("a project is fresh only with one untitled, empty session", () => {
  const untitled = testThread({titlePending: true});
  expect(isFreshWorkspace({threads: [untitled], messages: []})).toBe(true);
  expect(isFreshWorkspace({threads: [untitled], messages: [testMessage()]})).toBe(false);
  expect(isFreshWorkspace({threads: [untitled, thread("other", 1)], messages: []})).toBe(false);
  expect(isFreshWorkspace({threads: [testThread()], messages: []})).toBe(false);
});
