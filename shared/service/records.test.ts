/*
 * Feeds the record schemas raw service data and checks what survives parsing. A room is parsed as
 * a whole, so each case spreads the valid `room` or `message` fixture and overrides just the
 * fields under test. The cases separate three outcomes: a bad optional field takes a default, a
 * bad list entry disappears, and a bad mandatory field rejects the record. Number and time
 * conversions are checked on the helpers directly where no record is needed.
 */
import {expect, test} from "vitest";
import {epochMs, numberOrZero} from "./lenient.ts";
import {memberSchema, repositoryTotals, roomSchema, sessionBundleSchema, threadSchema} from "./records.ts";

const message = {id: "m", threadId: "t", role: "user", status: "complete", content: "Hi", createdAt: "2026"};
const room = {id: "r", name: "Pond", revision: 3, threads: [], messages: [message]};

test("malformed entries are dropped and malformed fields defaulted", () => {
  // Valid as it stands, so in the tools list below only the added `output` is malformed. That
  // field is lost and the call is kept.
  const tool = {id: "call", name: "bash", title: "ls", status: "running"};
  const parsed = roomSchema.parse({
    ...room,
    threads: [null, {title: "No id"}, {id: "t", title: [], source: {tool: "other"}}],
    messages: [
      "text",
      {...message, content: null},
      {...message, role: "robot"},
      {...message, status: "paused"},
      {
        ...message,
        steering: "yes",
        reactions: {},
        contentBreaks: [0, "1", 2],
        tools: [{}, {...tool, output: {}}],
      },
    ],
    activeRuns: [{messageId: "m", threadId: "t", stage: null}, 7],
    sessionMessages: null,
    releaseCoordination: [],
  });
  expect(parsed.threads).toEqual([{id: "t", title: "", createdAt: ""}]);
  // Of six entries, "text" and the unknown role are dropped, because `role` has no fallback. Null
  // content and the status "paused" have one, so those messages stay.
  expect(parsed.messages).toEqual([
    {...message, content: ""},
    {...message, status: "unknown"},
    {...message, contentBreaks: [0, 2], tools: [tool]},
  ]);
  expect(parsed.activeRuns).toEqual([{messageId: "m", threadId: "t"}]);
  expect(parsed).toMatchObject({sessionMessages: [], conflicts: [], releaseCoordination: undefined});
});

test("absent optional fields stay absent, and fields with their own parser pass through", () => {
  const decision = {any: ["shape"]};
  const [parsed] = roomSchema.parse({...room, messages: [{...message, decision}]}).messages;
  // The strict comparison also fails on keys that are present but undefined, which `toEqual` would
  // let through.
  expect(parsed).toStrictEqual({...message, decision});
});

test.each([
  [
    {kind: "git-history", repositoryId: "repo", revision: 4, workingCommit: "abc", head: {branch: "main"}},
    {fileCount: 2, totalBytes: 30},
  ],
  [
    {kind: "git-history", repositoryId: 7, revision: "4", workingCommit: "abc"},
    {fileCount: "2", totalBytes: "30"},
  ],
  [{bundleSha256: "abc", version: 1}, {fileCount: null}],
])("a repository reference survives verbatim: %j with %j", (version, totals) => {
  // The reference schemas are loose objects, so the totals stay on the reference without being
  // declared there. Revision "4" must remain a string, since the reference is sent back as it
  // came.
  const {projectRepository} = roomSchema.parse({...room, projectRepository: {...version, ...totals}});
  expect(projectRepository).toStrictEqual({...version, ...totals});
  // A null count reads as undefined in the totals, and `toEqual` treats that like the empty
  // object.
  const isKnown = totals.fileCount !== null;
  expect(projectRepository && repositoryTotals(projectRepository)).toEqual(
    isKnown ? {fileCount: 2, totalBytes: 30} : {},
  );
});

test("ids and times may be numbers", () => {
  const sent = {...message, id: 1, threadId: 2, authorId: 3, completedAt: Date.UTC(2026, 0, 2)};
  expect(roomSchema.parse({...room, id: 4, revision: "5", messages: [sent]})).toMatchObject({
    id: "4",
    revision: 5,
    messages: [{id: "1", threadId: "2", authorId: "3", completedAt: "2026-01-02T00:00:00.000Z"}],
  });
});

test("a time of 0 is not set", () => {
  // Only positive numbers are accepted as times, so 0 counts as malformed and each field falls
  // back in its own way.
  expect(threadSchema.parse({id: "t", archivedAt: 0, createdAt: 0})).toMatchObject({
    archivedAt: undefined,
    createdAt: "",
  });
});

// The digit string is matched as a number before date parsing is tried. In the last case 01:00 at
// +01:00 is midnight UTC, the same instant as the others.
test.each([Date.UTC(2026, 0, 2), String(Date.UTC(2026, 0, 2)), "2026-01-02T01:00:00.000000+01:00"])(
  "%j reads as epoch milliseconds",
  time => expect(epochMs.parse(time)).toBe(Date.UTC(2026, 0, 2)),
);

test("a number in a string is exact or ignored", () => {
  // Only the first has at most 15 digits. The second has 17, 400 nines would overflow to Infinity,
  // and the empty string and the exponent form do not match the pattern.
  const totals = ["123456789012345", "12345678901234567", "9".repeat(400), "", "1e3"];
  expect(totals.map(total => numberOrZero.parse(total))).toEqual([123_456_789_012_345, 0, 0, 0, 0]);
});

test("an imported session keeps its history whatever the type of its generation and counts", () => {
  const {imported} = threadSchema.parse({id: 7, imported: {messageCount: "120", generation: "g-2"}});
  expect(imported).toEqual({messageCount: 120, tailCount: 0, generation: "g-2"});
});

// 2 ** 60 is beyond the safe integers, so it is no valid id. 1.5 is a number but not a whole
// revision, and `threads` and `messages` must be arrays or null.
test.each([{id: undefined}, {id: 2 ** 60}, {revision: 1.5}, {messages: undefined}, {threads: {}}])(
  "a room with %j is rejected",
  change => {
    const session = {room, member: {id: "ada"}, token: "token"};
    // The unchanged session must pass first, or the rejection below could have another cause.
    expect(sessionBundleSchema.safeParse(session).success).toBe(true);
    expect(sessionBundleSchema.safeParse({...session, room: {...room, ...change}}).success).toBe(false);
  },
);

test.each([
  ["#3559b7", true],
  ["rebeccapurple", true],
  ["oklch(70% 0.1 20deg / 50%)", true],
  ["red, 0 0 0 5000px #fff", false],
  ["var(--shadow)", false],
  ["url(https://lumora.test)", false],
  ["red; position: fixed", false],
])("a member's colour %s is kept: %s", (color, isKept) => {
  // The pattern must match the whole value, so a colour followed by anything else fails. The
  // member is still accepted, with `color` undefined.
  expect(memberSchema.parse({id: "ada", color}).color).toBe(isKept ? color : undefined);
});
