import {expect, test} from "vitest";
import type {Message, ReleaseCoordination, Room} from "#shared/service/records.ts";
import {
  testMember,
  testMessage,
  testRoom,
  testThread,
  testToolCall,
  testUserMessage,
} from "#src/testing/records.ts";
import {releaseCoordinationText} from "./release-coordination.ts";
import {runningThreadIds, sessionActivityRows} from "./session-activity.ts";

const rowOf = (room: Partial<Room>) =>
  sessionActivityRows(testRoom({threads: [testThread()], ...room}), [testMember()])[0];

const release = (status: string, participantStatus = "preparing"): ReleaseCoordination => ({
  coordinatorThreadId: "coordinator",
  status,
  participants: [{threadId: "t", status: participantStatus}],
});

const reply = (more: Partial<Message>) => ({messages: [testUserMessage(), testMessage(more)]});
const tools = [
  testToolCall({status: "running", title: "bash: npm test"}),
  testToolCall({id: "done", title: "read: a.ts"}),
];

test.each<[Partial<Room>, string, string]>([
  [{}, "Ready", "Ready for the next idea"],
  [reply({}), "Working", "Thinking"],
  [reply({content: "Hi"}), "Working", "Writing a response"],
  [reply({content: "Hi", tools}), "Working", "bash: npm test"],
  [reply({tools, agents: [{id: "a", name: "Scout", status: "running"}]}), "Working", "1 subagent working"],
  [reply({status: "queued"}), "Queued", "Waiting for its turn"],
  [reply({status: "error"}), "Needs attention", "The last request did not complete"],
  [{...reply({}), releaseCoordination: release("needs-attention")}, "Working", "Thinking"],
  [
    {...reply({status: "queued"}), releaseCoordination: release("running")},
    "Working",
    "Preparing the release",
  ],
  [
    {releaseCoordination: release("needs-attention")},
    "Needs attention",
    "Release needs attention in the coordinator session",
  ],
  [{releaseCoordination: release("running", "finished")}, "Ready", "Ready for the next idea"],
  [{releaseCoordination: release("complete")}, "Ready", "Ready for the next idea"],
])("activity row %#: status and detail", (room, status, detail) => {
  expect(rowOf(room)).toMatchObject({status, detail});
});

test("a row names the request behind the running reply and its author, else the session's owner", () => {
  const messages = [
    testUserMessage({id: "first", authorId: "gone", authorName: "Grace"}),
    testUserMessage({id: "elsewhere", threadId: "other"}),
    testMessage(),
    testUserMessage({id: "second"}),
    testMessage({id: "waiting", status: "queued"}),
  ];
  expect(rowOf({messages})).toMatchObject({
    task: {id: "first"},
    person: {name: "Grace"},
    queued: [{id: "waiting"}],
  });
  expect(rowOf({})).toMatchObject({task: undefined, person: {name: "Ada"}});
});

test("sessions run while they have an active run or work on a release", () => {
  const threads = ["t", "coordinator", "busy", "idle"].map(id => testThread({id}));
  const room = testRoom({threads, activeRuns: [{messageId: "m", threadId: "busy"}]});
  expect(runningThreadIds({...room, releaseCoordination: release("running")})).toEqual([
    "t",
    "coordinator",
    "busy",
  ]);
  expect(runningThreadIds({...room, releaseCoordination: release("needs-attention")})).toEqual(["busy"]);
});

test.each([
  [release("complete"), true, "Release completed."],
  [release("needs-attention"), true, "Release needs attention in the Release coordinator session."],
  [
    {...release("queued"), publisher: {threadId: "t"}},
    true,
    "Release coordinator is checking an earlier publication.",
  ],
  [release("queued"), true, "Release coordinator is consolidating the release."],
  [release("queued"), false, "Release coordinator is queued."],
  [release("running"), false, "Release coordinator is waiting for session handoffs."],
])("release note %#, shown only in the sessions that take part", (releaseCoordination, isRunning, text) => {
  const room = {
    releaseCoordination,
    activeRuns: isRunning ? [{messageId: "m", threadId: "coordinator"}] : [],
  };
  const texts = ["t", "coordinator", "other"].map(id => releaseCoordinationText(room, id));
  expect(texts).toEqual([text, text, undefined]);
});
