import {afterEach, beforeEach, expect, onTestFinished, test, vi} from "vitest";
import type {ApiOptions} from "#src/lib/service/api.ts";
import {testChannel, testChatMessage} from "../testing/chat-records.ts";
import {latestSocket} from "../testing/fake-sockets.ts";
import {conversationOf, createHumanChatClient} from "./human-chat-client.ts";

const requests = vi.hoisted((): (PromiseWithResolvers<unknown> & {path: string; body: unknown})[] => []);

vi.mock("socket.io-client", () => import("../testing/fake-sockets.ts"));
vi.mock("#src/lib/service/api.ts", async original => ({
  ...(await original()),
  api(path: string, {body}: ApiOptions) {
    const response = Promise.withResolvers();
    requests.push({...response, path, body});
    return response.promise;
  },
}));

beforeEach(() => void vi.useFakeTimers());
afterEach(() => {
  requests.length = 0;
  vi.useRealTimers();
});

const MIRA = testChannel();
const ADA = {id: "ada", name: "Ada"};

/** Settles the oldest open request. */
async function respond(response: object): Promise<void> {
  const request = requests.shift();
  if (!request) throw new Error("No request is open.");
  if (response instanceof Error) request.reject(response);
  else request.resolve(response);
  await vi.advanceTimersByTimeAsync(0);
}

function start(channels: readonly unknown[] = [MIRA]) {
  const client = createHumanChatClient(ADA.id);
  onTestFinished(client.connect("token"));
  const socket = latestSocket("/human-chat");
  socket.receive("human-chat:state", {channels});
  return {
    client,
    socket,
    conversation: () => conversationOf(client.store.get(), MIRA),
    sequences: () => conversationOf(client.store.get(), MIRA).messages.map(({sequence}) => sequence),
    toasts: () => client.notices.store.get().toasts.map(({key, message}) => `${key} ${message.sequence}`),
    deliver: (message: object, id = MIRA.id) =>
      socket.receive("human-chat:message", {channel: {kind: "friend", id}, message}),
  };
}

test("drops malformed channels and messages", () => {
  const {client, socket, deliver, sequences} = start([{kind: "friend"}, null, {...MIRA, lastMessage: 1}]);
  deliver({id: "no-author", sequence: 1});
  socket.receive("human-chat:message", undefined);
  expect(client.store.get().channels).toEqual([MIRA]);
  expect(sequences()).toEqual([]);
  socket.receive("human-chat:state", {});
  expect(client.store.get()).toMatchObject({connected: true, channels: []});
});

test.each([
  ["succeeds", {message: testChatMessage(1, {author: ADA, requestId: "r"})}],
  ["fails", new Error("Failed to fetch")],
])("a send that the socket confirms first appears once when its request then %s", async (_, response) => {
  const {client, deliver, conversation, sequences} = start();
  void client.send(MIRA, "Hi", "r");
  deliver(testChatMessage(1, {author: ADA, requestId: "r"}));
  await respond(response);
  expect(conversation().pending).toEqual([]);
  expect(sequences()).toEqual([1]);
});

test("an outage clears confirmed messages but keeps unconfirmed ones until they are confirmed", async () => {
  const {client, socket, deliver, conversation, sequences, toasts} = start();
  deliver(testChatMessage(1));
  for (const id of ["lost", "slow", "failed"]) void client.send(MIRA, id, id);
  await respond(new Error("Failed to fetch"));
  socket.receive("human-chat:unavailable");
  expect([client.store.get().channels, sequences(), toasts(), socket.active]).toEqual([[], [], [], false]);
  await respond({message: testChatMessage(3, {author: ADA, requestId: "slow"})});
  await respond(new Error("Try later."));

  client.setActive(MIRA, false);
  client.reconnect();
  socket.receive("human-chat:state", {channels: [MIRA]});
  expect(conversation().pending.map(({content}) => content)).toEqual(["lost", "failed"]);
  await respond({messages: [testChatMessage(2, {author: ADA, requestId: "lost"})], hasMore: false});
  expect(conversation().pending).toEqual([
    {requestId: "failed", content: "failed", status: "failed", error: "Try later."},
  ]);
});

test("toasts only new messages: one per channel, three at most, for ten seconds", () => {
  const {socket, deliver, toasts} = start([testChannel({lastMessage: testChatMessage(5)})]);
  deliver(testChatMessage(5));
  deliver(testChatMessage(6, {author: ADA}));
  socket.receive("disconnect");
  deliver(testChatMessage(7));
  socket.receive("human-chat:state", {channels: [testChannel({lastMessage: testChatMessage(8)})]});
  deliver(testChatMessage(8));
  expect(toasts()).toEqual([]);

  for (const id of ["a", "b", "c", "d"]) deliver(testChatMessage(1), id);
  vi.advanceTimersByTime(5000);
  deliver(testChatMessage(2), "b");
  expect(toasts()).toEqual(["friend:c 1", "friend:d 1", "friend:b 2"]);
  vi.advanceTimersByTime(5020);
  expect(toasts()).toEqual(["friend:b 2"]);
});

test.each([
  {muted: false, viewing: false, toastCount: 1, announced: true},
  {muted: false, viewing: true, toastCount: 0, announced: true},
  {muted: true, viewing: false, toastCount: 0, announced: false},
  {muted: true, viewing: true, toastCount: 0, announced: true},
])("notices with muted $muted and viewing $viewing", ({muted, viewing, toastCount, announced}) => {
  const {client, deliver, toasts} = start();
  client.notices.setMuted(muted);
  client.setActive(MIRA, viewing);
  deliver(testChatMessage(1, {content: "x".repeat(201)}));
  expect(toasts()).toHaveLength(toastCount);
  expect(client.notices.store.get().announcement?.text).toBe(
    announced ? `Mira: ${"x".repeat(200)}…` : undefined,
  );
});

test("a reload after a reconnect replaces older pages, keeps newer messages, and outranks a late page", async () => {
  const {client, socket, deliver, sequences} = start();
  const page = (...numbers: number[]) => ({messages: numbers.map(n => testChatMessage(n)), hasMore: true});
  client.setActive(MIRA, false);
  await respond(page(4, 5));
  void client.load(MIRA, true);
  void client.load(MIRA, true);
  expect(requests.map(({path}) => path)).toEqual(["/human-chat/friends/mira/messages?limit=50&before=4"]);
  await respond(page(2, 3));
  expect(sequences()).toEqual([2, 3, 4, 5]);

  void client.load(MIRA, true);
  socket.receive("disconnect");
  socket.receive("human-chat:state", {channels: [MIRA]});
  deliver(testChatMessage(10));
  requests.reverse();
  await respond(page(8, 9));
  await respond(page(1));
  expect(sequences()).toEqual([8, 9, 10]);
});

test("after a reconnect, nothing is marked read until the missed messages have loaded", async () => {
  const {client, socket, deliver, conversation} = start();
  client.setActive(MIRA, true);
  await respond({messages: [testChatMessage(1)], hasMore: true});
  await vi.advanceTimersByTimeAsync(180);
  await respond({lastReadSequence: 1});

  socket.receive("disconnect");
  socket.receive("human-chat:state", {channels: [testChannel({lastMessage: testChatMessage(2)})]});
  await respond(new Error("Failed to fetch"));
  deliver(testChatMessage(3));
  void client.load(MIRA, true);
  await vi.advanceTimersByTimeAsync(1000);
  expect(requests).toEqual([]);
  expect(conversation().error).toBe("Failed to fetch");

  void client.load(MIRA);
  await respond({messages: [1, 2, 3].map(sequence => testChatMessage(sequence)), hasMore: false});
  await vi.advanceTimersByTimeAsync(180);
  expect(requests.map(({body}) => body)).toEqual([{through: 3}]);
});

test("marks read only while the user is looking, one at a time, and retries a failure on return", async () => {
  const {client, deliver} = start();
  const marksAfter = async (ms: number) => {
    await vi.advanceTimersByTimeAsync(ms);
    return requests.map(({body}) => body);
  };
  client.setActive(MIRA, false);
  await respond({messages: [testChatMessage(1)], hasMore: false});
  expect(await marksAfter(1000)).toEqual([]);

  client.setActive(MIRA, true);
  expect(await marksAfter(179)).toEqual([]);
  expect(await marksAfter(1)).toEqual([{through: 1}]);
  deliver(testChatMessage(2));
  expect(await marksAfter(1000)).toEqual([{through: 1}]);
  await respond({lastReadSequence: 1});
  expect(await marksAfter(180)).toEqual([{through: 2}]);

  await respond(new Error("Failed to fetch"));
  expect(await marksAfter(1000)).toEqual([]);
  expect(client.store.get().readError).toMatch(/^Read status could not be saved/);
  client.setActive(MIRA, false);
  client.setActive(MIRA, true);
  expect(await marksAfter(180)).toEqual([{through: 2}]);
  await respond({lastReadSequence: 2});
  expect(await marksAfter(1000)).toEqual([]);
  expect(client.store.get().readError).toBe("");
});
