import {describe, expect, test} from "vitest";
import type {Message} from "#shared/service/records.ts";
import {testMember, testMessage, testUserMessage} from "#src/testing/records.ts";
import {buildTranscriptEntries, type TranscriptState} from "./transcript-entries.ts";
import {isSameRow, type RowContext, transcriptRows} from "./transcript-rows.ts";
import {sliceTranscript} from "./transcript-slices.ts";

const reply = (content: string, more: Partial<Message> = {}) => testMessage({content, ...more});
const placedAt = (id: string, contentOffset: number, runId = "m") =>
  testUserMessage({id, content: id, runBoundary: {runId, contentOffset}});

/** "key=text", with ^ on a message's first part and $ on its last. */
const layout = ({entries}: TranscriptState) =>
  entries.map(
    ({key, message, start, end, first, last}) =>
      `${first ? "^" : ""}${key}=${message.content.slice(start, end)}${last ? "$" : ""}`,
  );

describe("splitting a reply", () => {
  test("a message keeps its place from the local copy to the service's, while the reply grows", () => {
    const pending = testUserMessage({id: "local", content: "u"});
    let state = buildTranscriptEntries([reply("abc")]);
    state = buildTranscriptEntries([reply("abc")], pending, state);
    expect(layout(state)).toEqual(["^m=abc$", "^local=u$"]);
    expect(state.entries.map(entry => entry.pending)).toEqual([false, true]);

    state = buildTranscriptEntries([reply("abcde")], pending, state);
    expect(layout(state)).toEqual(["^m:before:local=abc", "^local=u$", "m=de$"]);

    state = buildTranscriptEntries([reply("abcdefg"), placedAt("u", 6)], undefined, state);
    expect(layout(state)).toEqual(["^m:before:u=abc", "^u=u$", "m=defg$"]);
  });

  test("a message that arrives together with new text goes after what was already shown", () => {
    const before = buildTranscriptEntries([reply("abc")]);
    const after = buildTranscriptEntries([reply("abcde"), testUserMessage()], undefined, before);
    expect(layout(after)).toEqual(["^m:before:u=abc", "^u=Hello$", "m=de$"]);
  });

  test.each<[string, Message[], string[]]>([
    ["inside a surrogate pair", [reply("a🦆b"), placedAt("u", 2)], ["^m:before:u=a", "^u=u$", "m=🦆b$"]],
    [
      "out of order",
      [reply("abcd"), placedAt("u", 3), placedAt("v", 1)],
      ["^m:before:u=abc", "^u=u$", "^v=v$", "m=d$"],
    ],
    ["after blank text", [reply(" \nab"), placedAt("u", 2)], ["^u=u$", "^m=ab$"]],
    ["in an empty reply", [reply(""), placedAt("u", 0)], ["^u=u$", "^m=$"]],
    ["beyond the end", [reply("ab"), placedAt("u", 9)], ["^m=ab$", "^u=u$"]],
    ["at an invalid offset", [reply("ab"), placedAt("u", 0.5)], ["^m=ab$", "^u=u$"]],
    ["in a later reply", [placedAt("u", 1), reply("ab")], ["^u=u$", "^m=ab$"]],
    ["in another session", [reply("ab", {threadId: "other"}), placedAt("u", 1)], ["^m=ab$", "^u=u$"]],
  ])("a boundary %s", (_, messages, expected) => {
    expect(layout(buildTranscriptEntries(messages))).toEqual(expected);
  });
});

describe("rows", () => {
  const context: RowContext = {
    member: testMember({role: "editor"}),
    members: [],
    activeRunIds: [],
    arriving: new Set(),
  };
  const rowsOf = (messages: Message[], pending?: Message) =>
    transcriptRows(buildTranscriptEntries(messages, pending), context);
  const fromMira = testUserMessage({id: "mira", authorId: "mira", authorName: "Mira"});

  test("groups a member's consecutive messages, which are sending while any of them is", () => {
    const rows = rowsOf([fromMira, testUserMessage()], testUserMessage({id: "local"}));
    expect(rows.map(row => row.group)).toEqual([
      {previous: false, next: false, sending: false},
      {previous: false, next: true, sending: true},
      {previous: true, next: false, sending: true},
    ]);
  });

  test("an editor can cancel only a queued reply to their own message", () => {
    const rows = rowsOf([
      fromMira,
      reply("", {id: "a", status: "queued"}),
      testUserMessage(),
      reply("", {status: "queued"}),
    ]);
    expect([rows[1], rows[3]]).toMatchObject([
      {canCancel: false, requester: "Mira", older: true},
      {canCancel: true, requester: undefined, older: false},
    ]);
  });

  test("only the growing reply's row changes, even when a page is prepended", () => {
    const prompt = testUserMessage();
    const before = rowsOf([prompt, reply("a")]);
    const after = rowsOf([fromMira, prompt, reply("ab")]).slice(1);
    expect(after.map((row, index) => isSameRow(row, before[index]))).toEqual([true, false]);
  });
});

describe("slices", () => {
  const history = (from: number, to: number) =>
    buildTranscriptEntries(
      Array.from({length: to - from}, (_, index) => testUserMessage({id: `u${from + index}`})),
    ).entries;
  const sliceOf = ({entries, slices}: ReturnType<typeof sliceTranscript>, key: string) =>
    slices.find(({start, end}) => entries.slice(start, end).some(entry => entry.key === key));

  test("mounts the end and the restored position at once, and defers the rest", () => {
    const sliced = sliceTranscript(history(0, 500), undefined, "u100");
    const deferred = ["u0", "u100", "u300", "u499"].map(key => sliceOf(sliced, key)?.deferred);
    expect(deferred).toEqual([true, false, true, false]);
  });

  test("keeps every entry in its slice when messages are prepended and appended", () => {
    const before = sliceTranscript(history(50, 100), undefined);
    const after = sliceTranscript(history(0, 110), before);
    for (const {key} of before.entries) expect(sliceOf(after, key)?.key).toBe(sliceOf(before, key)?.key);
    expect(after.slices.flatMap(({start, end}) => after.entries.slice(start, end))).toEqual(after.entries);
    expect(sliceOf(after, "u49")?.deferred).toBe(false);
  });
});
