/*
 * Checks how replies from snapshots, socket events and run-stream frames are merged into one room.
 * The first tests pass plain records straight to the merge functions; the later ones use
 * `openRoom`, which keeps one room in a closure and sends it events one after another, so the
 * order of their statements matters. Many assertions use `toBe` rather than `toEqual`, because
 * returning the very same object is how the merge functions report that nothing newer arrived.
 */
import {expect, test, vi} from "vitest";
import type {Message, Room} from "#shared/service/records.ts";
import {isSameJson, keepEqualEntries} from "#src/lib/state/equal-entries.ts";
import {testMessage, testOrder, testRoom, testThread} from "#src/testing/records.ts";
import {
  applyStreamDelta,
  mergeRoomSnapshot,
  mergeSnapshotKeepingStreams,
  mergeStreamingMessage,
  overlayRunStreams,
  type RunStreamFrame,
} from "./room-merge.ts";
import {createRoomUpdates} from "./room-updates.ts";
import {advanceRunStreamOrder, type RunOrders} from "./run-order.ts";

// The calls share one `orders` map, so each expectation depends on what the earlier ones stored.
test("accepts a run's output only in order", () => {
  const orders: RunOrders = new Map();
  const passes = (order: unknown) => advanceRunStreamOrder(orders, "m", order);
  for (const change of [
    {sequence: 0},
    {sequence: 1.5},
    {generation: ""},
    {incarnation: ""},
    {runId: "other"},
  ])
    expect(passes({...testOrder(5), ...change})).toBe(false);
  // The refused orders above stored nothing: an absent order passes only while the reply has no
  // order yet, as the last call below shows.
  expect(passes(undefined)).toBe(true);
  // Sequence 5 is stored, a repeated 5 passes as equal, 4 is older and refused, and 9 moves the
  // order on.
  expect([5, 5, 4, 9].map(sequence => passes(testOrder(sequence)))).toEqual([true, true, false, true]);
  // A high sequence does not help when the generation or incarnation differs from the stored one.
  expect(passes(testOrder(99, {generation: "g2"}))).toBe(false);
  expect(passes(testOrder(99, {incarnation: "i2"}))).toBe(false);
  expect(passes(undefined)).toBe(false);
  expect(orders.get("m")).toEqual(testOrder(9));
});

/**
 * Offset 5 is the length of "Hello", so without a change this delta starts exactly where the text
 * ends.
 */
const delta = {messageId: "m", threadId: "t", offset: 5, text: " you"};

// An undefined result means that the message must come back untouched. For offset 3 with "lo you",
// two characters overlap the five already held; "lo" matches them, so just " you" is appended.
// Offset 6 would leave a gap, and "a" at offset 4 contradicts the held "o".
test.each([
  ["continues the text", {}, "Hello you"],
  ["repeats and continues", {offset: 3, text: "lo you"}, "Hello you"],
  ["begins past the end of the text", {offset: 6}, undefined],
  ["conflicts with the current text", {offset: 4, text: "a you"}, undefined],
  ["adds nothing", {offset: 0, text: "Hello"}, undefined],
  ["belongs to another session", {threadId: "other"}, undefined],
  ["belongs to another reply", {messageId: "other"}, undefined],
  ["is too long", {text: " ".repeat(100_001)}, undefined],
  ["has an invalid offset", {offset: -1}, undefined],
])("a delta that %s", (_, change, content) => {
  const message = testMessage({content: "Hello"});
  const applied = applyStreamDelta(message, {...delta, ...change});
  // Identity matters here: an equal copy would still cause a re-render.
  if (content === undefined) expect(applied).toBe(message);
  else expect(applied.content).toBe(content);
});

test("keeps the longer of two copies of a streaming reply", () => {
  const held = testMessage({content: "Hello you", contentBreaks: [0, 5], modelCompletedAt: "then"});
  const shorter = testMessage({content: "Hello", contentBreaks: [0]});
  // The held text extends "Hello", so its text and longer list of breaks survive, along with the
  // completion time that the incoming copy lacks.
  expect(mergeStreamingMessage(held, shorter)).toEqual({...shorter, ...held});
  const other = testMessage({content: "Bye", modelCompletedAt: "now"});
  // "Hello you" does not begin with "Bye", so neither text extends the other and the incoming copy
  // wins.
  expect(mergeStreamingMessage(held, other)).toBe(other);
  const ended = testMessage({content: "H", status: "complete"});
  // A finished copy wins even though its text "H" is a prefix of the held text.
  expect(mergeStreamingMessage(held, ended)).toBe(ended);
  expect(mergeStreamingMessage(undefined, shorter)).toBe(shorter);
});

/**
 * Frames are based on room revision 1 unless changed, so a room at revision 2 makes them out of
 * date.
 */
const frame = (sequence: number, change: Partial<RunStreamFrame> = {}): RunStreamFrame => ({
  message: testMessage({content: `frame ${sequence}`}),
  order: testOrder(sequence),
  roomRevision: 1,
  ...change,
});
const run = {messageId: "m", threadId: "t"};

test("overlays frames only on live replies and updates their active runs", () => {
  const room = testRoom({messages: [testMessage()], activeRuns: [run], runStages: []});
  const overlay = (streamFrame: RunStreamFrame, orders?: RunOrders, base: Room = room) =>
    overlayRunStreams(base, new Map([["m", streamFrame]]), orders);
  const staged = {stage: "thinking", at: 1};
  const activeRun = {...run, steeringSupported: true};

  // An applied frame first drops the room's own entry for the run, so the version with
  // `steeringSupported` replaces the plain one instead of joining it.
  const overlaid = overlay(frame(2, {activeRun, stage: staged}));
  expect(overlaid).toMatchObject({
    messages: [{content: "frame 2"}],
    activeRuns: [activeRun],
    runStages: [{messageId: "m", stage: staged}],
  });
  // The frame carries the message object already in the room, as an equal copy would count as a
  // change.
  expect(
    overlay(frame(2, {activeRun, stage: staged, message: overlaid.messages[0]}), undefined, overlaid),
  ).toBe(overlaid);
  // The frame still names an active run, but its message is finished, so the run is dropped and
  // not added back.
  const ended = overlay(frame(3, {message: testMessage({status: "complete"}), activeRun}));
  expect(ended).toMatchObject({messages: [{status: "complete"}], activeRuns: []});

  // An older frame changes no text, but adds a run that the room does not list.
  const ahead = testRoom({revision: 2, messages: room.messages});
  expect(overlay(frame(2, {activeRun}), undefined, ahead)).toEqual({
    ...ahead,
    activeRuns: [activeRun],
    runStages: [],
  });
  // The frame's sequence 2 is behind the held 3, and it brings no run or stage to add.
  expect(overlay(frame(2), new Map([["m", testOrder(3)]]))).toBe(room);
  // Frames are looked up just for live replies, so this one cannot revive the settled reply or
  // list its run.
  const settled = testRoom({messages: [testMessage({status: "complete"})]});
  expect(overlay(frame(2, {activeRun}), undefined, settled)).toBe(settled);
});

test("a snapshot never restarts a finished reply or rolls back a streamed one", () => {
  // A held order marks the reply as streamed, which protects its text from snapshots that are not
  // newer.
  const orders: RunOrders = new Map([["m", testOrder(5)]]);
  const merge = (held: Message, heldRevision: number, shown: Message, revision: number) =>
    mergeSnapshotKeepingStreams(
      testRoom({revision: heldRevision, messages: [held]}),
      testRoom({revision, messages: [shown]}),
      new Map(),
      orders,
    ).messages[0];
  const [streamed, shown] = [testMessage({content: "Streamed text"}), testMessage({content: "Other"})];
  const ended = testMessage({content: "Ended", status: "complete"});
  // A settled reply stays even against a newer snapshot that shows it streaming.
  expect(merge(ended, 11, shown, 12)).toBe(ended);
  // At equal revisions the streamed text stays; one revision later, the snapshot's text replaces
  // it.
  expect(merge(streamed, 12, shown, 12)).toBe(streamed);
  expect(merge(streamed, 11, shown, 12)).toBe(shown);
  // Preserved copies stand in for live messages alone, so a finished reply in the snapshot gets
  // through at an equal revision.
  expect(merge(streamed, 12, ended, 12)).toBe(ended);
  const room = testRoom({revision: 12, messages: [streamed]});
  expect(mergeRoomSnapshot(room, testRoom({revision: 10}))).toBe(room);
});

test("equal parts of a new record keep their identity", () => {
  const held = [testMessage({id: "a", agents: [{name: "Read", input: [1, null]}]}), testMessage({id: "b"})];
  // The clone is equal in content but shares no objects, so getting `held` back proves that the
  // old list was reused.
  expect(keepEqualEntries(held, structuredClone(held))).toBe(held);
  const changed = keepEqualEntries(held, [
    structuredClone(held[0] ?? testMessage()),
    testMessage({id: "b", content: "x"}),
  ]);
  expect([changed[0] === held[0], changed[1]?.content]).toEqual([true, "x"]);
  // Each pair needs its own check: equal key counts with different names, an empty array against
  // an empty object, null against an object, and lists of different lengths.
  for (const [a, b] of [
    [{a: undefined}, {b: 1}],
    [[], {}],
    [{a: null}, {a: {}}],
    [[1, 2], [1]],
  ])
    expect(isSameJson(a, b)).toBe(false);
});

/** A room wired to `createRoomUpdates`. */
function openRoom(change: Partial<Room>) {
  // `write` replaces this variable, so the tests read it through the `room` and `text` functions;
  // a destructured value would go stale.
  let room = testRoom(change);
  // Without these spies, the updates would write to the label tables that the whole module shares.
  const labels = {
    applyActivityEvent: vi.fn(),
    applyStageEvent: vi.fn(),
    syncActivityLabels: vi.fn(),
    syncRunStages: vi.fn(),
  };
  const updates = createRoomUpdates({
    read: () => room,
    write: next => {
      room = next;
    },
    labels,
  });
  return {...updates, labels, room: () => room, text: () => room.messages.map(({content}) => content)};
}

test("an older snapshot keeps the order of a run that has started since", () => {
  const {snapshot, delta: stream, text} = openRoom({revision: 12, messages: [testMessage()]});
  const emitDelta = (sequence: number, offset: number, words: string) =>
    stream({messageId: "m", threadId: "t", offset, text: words, runProgress: testOrder(sequence)});
  // "One " is four characters long, so the second piece starts at 4 and the third, further down,
  // at 8.
  emitDelta(1, 0, "One ");
  emitDelta(2, 4, "two ");
  snapshot(testRoom({revision: 10}));
  // Without its order, the reply would accept the late delta below as the newest.
  stream({messageId: "m", threadId: "t", offset: 8, text: "without an order"});
  // At the same revision the shorter "One " does not roll back the reply, so the piece at offset 8
  // still fits.
  snapshot(testRoom({revision: 12, messages: [testMessage({content: "One "})]}));
  emitDelta(3, 8, "three");
  expect(text()).toEqual(["One two three"]);
  snapshot(testRoom({revision: 13, messages: [testMessage({status: "complete", content: "Done"})]}));
  expect(text()).toEqual(["Done"]);
});

test("a snapshot whose lists are null does not empty the project", () => {
  const {snapshot, room} = openRoom({threads: [testThread()], messages: [testMessage()]});
  const held = room();
  // The null lists fall back to the held ones, while the other fields, here revision and name,
  // come from the snapshot.
  snapshot({...testRoom({revision: 2, name: "Renamed"}), threads: null, messages: null});
  expect(room()).toEqual({...held, revision: 2, name: "Renamed"});
});

test("a reply streams when its id is a number", () => {
  const {message, delta: stream, text} = openRoom({});
  const runProgress = (sequence: number) => ({...testOrder(sequence), runId: 7});
  message({...testMessage({content: "One"}), id: 7, runProgress: runProgress(1)});
  // The numeric id must match the one stored from the message event; offset 3 is the length of
  // "One".
  stream({messageId: 7, threadId: "t", offset: 3, text: " two", runProgress: runProgress(2)});
  expect(text()).toEqual(["One two"]);
});

test("a reply with an unknown status can still start to stream", () => {
  const {message, snapshot, text} = openRoom({messages: [testMessage({status: "unknown"})]});
  message(testMessage({content: "Hi"}));
  expect(text()).toEqual(["Hi"]);
  // This returns the reply to the unknown status, so that the next snapshot tests the same rule on
  // the snapshot path.
  snapshot(testRoom({messages: [testMessage({status: "unknown"})]}));
  snapshot(testRoom({revision: 2, messages: [testMessage({content: "Hi again"})]}));
  expect(text()).toEqual(["Hi again"]);
});

test("applies message updates in order and ignores those older than the room", () => {
  const {message, frame: stream, room, labels, snapshot} = openRoom({revision: 3});
  // The event raises the room from revision 3 to 4, and its `runProgress` is used for ordering but
  // not stored on the message.
  message({...testMessage({content: "Hi"}), runProgress: testOrder(2), roomRevision: 4});
  expect(room()).toMatchObject({revision: 4, messages: [{content: "Hi"}]});
  expect(room().messages[0]).not.toHaveProperty("runProgress");
  // Three events are ignored for different reasons: sequence 1 is behind 2, revision 3 is behind
  // 4, and the last fails validation.
  message({...testMessage({content: "late"}), runProgress: testOrder(1)});
  message({...testMessage({content: "old", status: "complete"}), roomRevision: 3});
  message({id: "broken"});
  expect(room().messages.map(({content}) => content)).toEqual(["Hi"]);

  const activeRun = {...run, activity: {label: "Reading", at: 1}, stage: {stage: "thinking", at: 1}};
  stream("m", frame(3, {activeRun, roomRevision: 4}));
  expect(room()).toMatchObject({messages: [{content: "frame 3"}], activeRuns: [activeRun]});
  // The reports nested in the active run carry no ids, so the frame's message and thread ids are
  // added to them.
  expect(labels.applyActivityEvent).toHaveBeenCalledWith({
    label: "Reading",
    at: 1,
    messageId: "m",
    threadId: "t",
  });
  expect(labels.applyStageEvent).toHaveBeenCalledWith({
    stage: "thinking",
    at: 1,
    messageId: "m",
    threadId: "t",
  });
  stream("m", frame(2, {roomRevision: 4}));
  expect(room().messages[0]?.content).toBe("frame 3");

  // This update has no order although one is held; that blocks live updates but not a finished
  // one.
  message({...testMessage({content: "Done", status: "complete"}), roomRevision: 5});
  // Sequence 9 is in order, yet a live update cannot restart a settled reply.
  message({...testMessage({content: "again"}), runProgress: testOrder(9)});
  // Null withdraws the frame and writes the room again, which must leave the finished text alone.
  stream("m", null);
  expect(room()).toMatchObject({revision: 5, messages: [{content: "Done", status: "complete"}]});
  // An invalid snapshot is dropped before the labels are reconciled.
  snapshot({id: "broken"});
  expect(labels.syncRunStages).not.toHaveBeenCalled();
});
