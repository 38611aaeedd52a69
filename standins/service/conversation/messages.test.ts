import {randomUUID} from "node:crypto";
import {io} from "socket.io-client";
import {expect, onTestFinished, test} from "vitest";
import {startTestService} from "../testing/client.ts";
import {runs} from "./runs.ts";

const MODEL = "anthropic/claude-sonnet-4.5";

async function openProject() {
  const {service, request, post} = await startTestService();
  const {token, user} = service.signIn("ada@lumora.test", "Ada");
  const {room, inviteCode} = (await request("POST", "/rooms", token, {name: "Saturday", template: "blank"}))
    .body;
  const threadId: string = room.threads[0].id;
  const draft = (content: string) => ({
    clientId: randomUUID(),
    threadId,
    content,
    modelId: MODEL,
    askAgent: true,
  });
  const current = async () => (await request("GET", `/rooms/${room.id}`, token)).body;
  /** Waits for the latest reply to reach one of these statuses. */
  const reply = async (...statuses: string[]) => {
    let found: {id: string; status: string; content: string; tools?: {status: string}[]} | undefined;
    await expect
      .poll(async () => {
        found = (await current()).messages.findLast(
          (message: {role: string}) => message.role === "assistant",
        );
        return found?.status;
      })
      .toSatisfy(status => statuses.includes(status));
    if (!found) throw new Error("There is no reply.");
    return found;
  };
  const path = `/rooms/${room.id}`;
  return {service, request, post, token, user, room, path, inviteCode, threadId, draft, current, reply};
}

test("requires encryption bound to the request, and deduplicates messages by client id", async () => {
  const {request, post, path, token, draft, current} = await openProject();
  const message = draft("Hello");
  expect((await request("POST", `${path}/messages`, token, message)).status).toBe(415);
  for (const changes of [
    {typ: "JWE"},
    {kid: "other"},
    {tobble: 2},
    {method: "PUT"},
    {path: `/api${path}/steer`},
    {auth: "other"},
  ])
    expect((await post(`${path}/messages`, token, message, changes)).status).toBe(400);
  expect((await post(`${path}/messages`, token, {...message, surprise: true})).status).toBe(400);
  expect((await post(`${path}/messages`, token, {...message, harnessId: "codex"})).status).toBe(422);

  const first = await post(`${path}/messages`, token, message);
  expect(first).toMatchObject({status: 200, body: {role: "user", content: "Hello", authorName: "Ada"}});
  expect((await post(`${path}/messages`, token, message)).body.id).toBe(first.body.id);
  expect((await post(`${path}/messages`, token, {...message, content: "Other"})).status).toBe(409);
  const {messages, threads} = await current();
  expect(messages).toHaveLength(2);
  expect(threads[0]).toMatchObject({title: "Hello", titlePending: false});
});

test("the room socket and the run stream deliver the same reply in order", async () => {
  const {service, request, post, path, token, room, draft, reply} = await openProject();
  const events: [
    string,
    {runProgress?: {sequence: number}; offset: number; text: string; status?: string},
  ][] = [];
  const socket = io(service.address(), {
    auth: {roomId: room.id, token, repositoryVersion: 2},
    forceNew: true,
  });
  onTestFinished(() => void socket.disconnect());
  socket.onAny((name, payload) => events.push([name, payload]));
  await expect.poll(() => events.length).toBe(2);

  runs(service.core).hold();
  await post(`${path}/messages`, token, draft("Hello"));
  const {id} = await reply("streaming");
  const {enabled, streams} = (await request("GET", `${path}/run-streams`, token)).body;
  expect(enabled).toBe(true);
  expect(streams).toMatchObject([{runId: id, expiresAt: expect.any(Number)}]);
  const open = (capability: string) =>
    fetch(`${service.address()}/api/runs/${id}/stream`, {
      headers: {Authorization: `Bearer ${token}`, "x-tobble-generation-capability": capability},
    });
  expect((await open("other")).status).toBe(403);
  const stream = await open(streams[0].capability);
  runs(service.core).release();

  const frames = (await stream.text())
    .split("\n\n")
    .filter(block => block !== "")
    .map(block => JSON.parse(block.replace(/^data: /, "")));
  let content = frames[0].message.content;
  for (const {append} of frames.slice(1)) {
    expect(append.offset).toBe(content.length);
    content += append.text;
  }
  const final = await reply("complete");
  expect(content).toBe(final.content);
  expect(frames.at(-1)).toMatchObject({
    message: {status: "complete", tools: [{name: "glob", status: "complete"}]},
  });
  expect(frames.at(-1)).not.toHaveProperty("activeRun");
  const sequences = frames.map(frame => frame.order.sequence);
  expect(sequences).toEqual(sequences.toSorted((a, b) => a - b));

  await expect.poll(() => events.at(-1)).toMatchObject(["snapshot", {activeRuns: []}]);
  const chunks = events.flatMap(([name, payload]) => (name === "message:stream" ? [payload] : []));
  expect(chunks.map(({text}) => text).join("")).toBe(final.content);
  expect(new Set(events.map(([name]) => name))).toEqual(
    new Set([
      "snapshot",
      "presence",
      "message:stage",
      "message:activity",
      "message:update",
      "message:stream",
    ]),
  );
});

test("a run accepts steering, waits for an answer, then starts the queued request", async () => {
  const {request, post, path, token, threadId, draft, current, reply} = await openProject();
  await post(`${path}/messages`, token, draft("/question"));
  const {id} = await reply("streaming");
  const queued = (await post(`${path}/messages`, token, draft("And then this"))).body;
  expect(queued.runBoundary.runId).toBe(id);

  const asked = async () =>
    (await request("GET", `${path}/threads/${threadId}/questions`, token)).body.questions;
  await expect.poll(asked).toMatchObject([{status: "pending"}]);
  const [question] = await asked();
  const answerPath = `${path}/threads/${threadId}/questions/${question.id}/answer`;
  const answer = (optionIds: string[]) =>
    post(answerPath, token, {answers: [{questionId: "mood", optionIds, text: null}]});
  expect((await answer(["none"])).status).toBe(422);

  const steer = {clientId: randomUUID(), threadId, content: "Keep it short", steerRunId: id};
  expect((await post(`${path}/steer`, token, steer)).body.steering).toEqual({runId: id});
  expect((await answer(["warm"])).body.question.status).toBe("answered");
  expect((await answer(["warm"])).status).toBe(200);
  expect((await answer(["fresh"])).status).toBe(409);

  await expect.poll(async () => (await current()).activeRuns).toEqual([]);
  const {messages} = await current();
  expect(messages.map((message: {status: string}) => message.status)).toEqual(messages.map(() => "complete"));
  const [, first] = messages;
  expect(first.content).toContain("You chose “Warm”");
  expect(first.content).toContain("Understood: “Keep it short”");
  expect((await post(`${path}/steer`, token, {...steer, clientId: randomUUID()})).body.code).toBe(
    "steering_finished",
  );
});

test("cancelling a live or queued run requires permission", async () => {
  const {service, request, post, path, token, inviteCode, draft, current, reply} = await openProject();
  const bo = service.signIn("bo@lumora.test", "Bo");
  await request("POST", "/join", bo.token, {inviteCode});
  runs(service.core).hold();
  await post(`${path}/messages`, token, draft("A long story"));
  const {id} = await reply("streaming");
  await post(`${path}/messages`, token, draft("Another"));
  const queued = await reply("queued");
  expect((await request("POST", `${path}/cancel`, bo.token, {messageId: queued.id})).status).toBe(403);
  expect((await request("POST", `${path}/cancel`, token, {messageId: queued.id})).status).toBe(200);

  expect((await request("POST", `${path}/cancel`, token, {messageId: id})).body.code).toBe(
    "run_route_unavailable",
  );
  expect((await post(`${path}/cancel`, token, {messageId: id})).status).toBe(200);
  const {messages, activeRuns} = await current();
  expect(messages.map((message: {status: string}) => message.status)).toEqual([
    "complete",
    "cancelled",
    "complete",
    "cancelled",
  ]);
  expect(activeRuns).toEqual([]);
});
