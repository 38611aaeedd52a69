/*
 * Drives a running test service over HTTP to check which combinations of harness, model and effort
 * a message may use, and how usage and compaction follow from finished runs. Both tests call
 * openProject for a service, room and thread of their own, so neither sees the other's revisions
 * or totals.
 */
import {randomUUID} from "node:crypto";
import {expect, test} from "vitest";
import {startTestService} from "../testing/client.ts";

const SONNET = "anthropic/claude-sonnet-4.5";

async function openProject() {
  const {service, request, post} = await startTestService();
  const {token} = service.signIn("ada@lumora.test", "Ada");
  const {room} = (await request("POST", "/rooms", token, {name: "Saturday", template: "blank"})).body;
  const threadId: string = room.threads[0].id;
  const draft = {threadId, content: "Hello", modelId: SONNET, askAgent: true};
  return {
    context: `/rooms/${room.id}/threads/${threadId}/context`,
    get: async (path: string) => (await request("GET", path, token)).body,
    post: (path: string, body: object) => request("POST", path, token, body),
    // The fields are spread last, so a test can override any default, even the fresh clientId.
    send: async (fields: object = {}) =>
      (await post(`/rooms/${room.id}/messages`, token, {...draft, clientId: randomUUID(), ...fields})).status,
    thread: async () => (await request("GET", `/rooms/${room.id}`, token)).body.threads[0],
  };
}

test("refuses a model that the harness cannot run, and an effort from other options", async () => {
  const {get, send} = await openProject();
  const {capabilityRevision} = await get(`/harnesses/pi/options?modelId=${SONNET}`);
  const options = {kind: "effort", effort: "high", capabilityRevision};
  expect(await send({harnessId: "codex"})).toBe(422);
  expect(await send({harnessId: "pi", modelId: "mistralai/mistral-large"})).toBe(422);
  // The revision was fetched for pi, and the harness id is part of the fingerprint, so the same
  // options are stale for opencode.
  expect(await send({harnessId: "opencode", options})).toBe(409);
  // The revision is current here, so the check reaches the effort itself, which is not among the
  // default levels.
  expect(await send({harnessId: "pi", options: {...options, effort: "max"}})).toBe(422);
  expect(await send({harnessId: "pi", options})).toBe(200);
});

test("usage grows with every run, and a compaction applies once, to the revision that it names", async () => {
  const {context, get, post, send, thread} = await openProject();
  await send();
  await send();
  // Usage is recorded when a run settles, so wait until both runs have raised the revision.
  await expect.poll(async () => (await get(context)).capability.sessionRevision).toBe(2);
  expect((await thread()).usage.requests).toBe(4);

  const expected = {
    expectedNativeSessionId: (await get(context)).capability.nativeSessionId,
    expectedSessionRevision: 2,
  };
  const compact = (requestId: string) => post(`${context}/compact`, {requestId, ...expected});
  const requestId = randomUUID();
  const first = await compact(requestId);
  expect(first.body.status).toBe("complete");
  // A repeated request id returns the stored result, although the revision has moved on to 3.
  expect(await compact(requestId)).toEqual(first);
  expect((await compact(randomUUID())).status).toBe(409);
});
