/*
 * Tests threads, messages, attachments, conflicts and browser handoffs over HTTP against a started
 * service. Most tests begin with `openShared`, which gives two members one room, and then check
 * what each of them may do. Agent runs go on after the request that starts them, so their effects
 * are polled for. Where a test needs a state that it does not create by request, it calls the
 * modules on `service.core` directly.
 */
import {randomUUID} from "node:crypto";
import {expect, test} from "vitest";
import {createExampleProject} from "../examples/example-project.ts";
import {rooms} from "../projects/rooms.ts";
import {startTestService} from "../testing/client.ts";
import {collaboration} from "../workspace/collaboration.ts";
import {messages} from "./messages.ts";
import {threads} from "./threads.ts";

const MODEL = "openai/gpt-5.1-codex";

/**
 * Ada creates the room and Bo joins by invitation, so the returned `threadId` names a thread that
 * Ada owns and Bo can only see as a member.
 */
async function openShared(options = {}) {
  const {service, request, post} = await startTestService(options);
  const ada = service.signIn("ada@lumora.test", "Ada");
  const bo = service.signIn("bo@lumora.test", "Bo");
  const {room, inviteCode} = (await request("POST", "/rooms", ada.token, {name: "Duo", template: "blank"}))
    .body;
  await request("POST", "/join", bo.token, {inviteCode});
  const path = `/rooms/${room.id}`;
  // Fetches the room anew on each call, always as Ada, which makes it suitable for polling.
  const current = async () => (await request("GET", path, ada.token)).body;
  // Each call makes a new `clientId`, so two drafts are two messages. To test a retry, send the
  // same draft again. `more` is spread last and can override any field.
  const draft = (threadId: string, more: object) => ({
    clientId: randomUUID(),
    threadId,
    content: "Hello",
    modelId: MODEL,
    askAgent: false,
    ...more,
  });
  return {service, request, post, ada, bo, room, path, current, draft, threadId: room.threads[0].id};
}

test("only the thread owner can prompt its agent or accept context from other threads", async () => {
  const {request, post, ada, bo, path, current, draft, threadId} = await openShared();
  // Both requests come from Bo in Ada's thread. Only `askAgent` differs, and it alone decides
  // between 403 and 200.
  expect((await post(`${path}/messages`, bo.token, draft(threadId, {askAgent: true}))).status).toBe(403);
  expect((await post(`${path}/messages`, bo.token, draft(threadId, {content: "May I?"}))).status).toBe(200);

  const own = (await request("POST", `${path}/threads`, bo.token, {})).body;
  // Posted twice with one `clientId`, and the second post must return the id of the first.
  const offer = {
    sourceThreadId: own.id,
    targetThreadId: threadId,
    content: "Use blue",
    clientId: randomUUID(),
  };
  const first = await post(`${path}/session-messages`, bo.token, offer);
  expect((await post(`${path}/session-messages`, bo.token, offer)).body.id).toBe(first.body.id);
  const decide = (token: string, decision: string) =>
    request("PATCH", `${path}/session-messages/${first.body.id}`, token, {decision});
  // Bo made the offer, but the decision belongs to Ada as the owner of the target thread. Once she
  // has accepted it, a second decision is a conflict.
  expect((await decide(bo.token, "accepted")).status).toBe(403);
  expect((await decide(ada.token, "accepted")).status).toBe(200);
  expect((await decide(ada.token, "declined")).status).toBe(409);

  // The accepted text reaches the agent with Ada's next prompt. The draft itself says only
  // "Hello", so "Use blue" in the reply must come from the offer.
  await post(`${path}/messages`, ada.token, draft(threadId, {askAgent: true}));
  await expect
    .poll(async () => (await current()).messages.at(-1))
    .toMatchObject({
      status: "complete",
      content: expect.stringContaining("Use blue"),
    });
  // Bo's plain message in Ada's thread is also listed, as a pending item addressed to her.
  // `toMatchObject` compares the length of arrays, so there must be exactly these two.
  expect((await current()).sessionMessages).toMatchObject([
    {content: "May I?", status: "pending", recipientId: ada.user.id},
    {content: "Use blue", deliveredAt: expect.any(String)},
  ]);
});

test("attachments upload idempotently, attach to messages and download intact", async () => {
  const {service, request, post, ada, path, draft, threadId} = await openShared();
  const upload = {
    id: randomUUID(),
    name: "résumé.txt",
    mimeType: "text/plain",
    data: Buffer.from("Quack").toString("base64"),
  };
  const {body: attachment} = await request("POST", `${path}/attachments`, ada.token, upload);
  expect(attachment).toEqual({id: upload.id, name: "résumé.txt", mimeType: "text/plain", size: 5});
  // Empty data would be refused for a new id. Getting the first attachment back shows that a
  // repeated id is answered before the size check.
  expect((await request("POST", `${path}/attachments`, ada.token, {...upload, data: ""})).body).toEqual(
    attachment,
  );
  // The text is empty, so this also checks that an attachment alone is enough for a message.
  const sent = await post(
    `${path}/messages`,
    ada.token,
    draft(threadId, {content: "", attachments: [upload.id]}),
  );
  expect(sent.body.attachments).toEqual([attachment]);
  expect((await post(`${path}/messages`, ada.token, draft(threadId, {attachments: ["none"]}))).status).toBe(
    404,
  );
  // The message above marked the file as sent, which blocks its deletion.
  expect((await request("DELETE", `${path}/attachments/${upload.id}`, ada.token)).status).toBe(409);
  // Uses `fetch` directly, because the test needs the headers and the raw body.
  const download = await fetch(`${service.address()}/api${path}/attachments/${upload.id}`, {
    headers: {Authorization: `Bearer ${ada.token}`},
  });
  expect(download.headers.get("content-disposition")).toContain("r%C3%A9sum%C3%A9.txt");
  expect(await download.text()).toBe("Quack");
});

test("paginates the history of an imported thread", async () => {
  const {service, request, ada, room, path, threadId} = await openShared();
  // The modules take the stored `Room` object, not the JSON that the API returned.
  const stored = rooms(service.core).accessFor(ada.user, room.id).room;
  // Creates `old-0` to `old-119`, one millisecond apart, so that their order by time is the order
  // of their numbers.
  const history = Array.from({length: 120}, (_, index) => ({
    id: `old-${index}`,
    threadId,
    role: "user" as const,
    content: `Line ${index}`,
    createdAt: new Date(index).toISOString(),
    status: "complete" as const,
    origin: {tool: "codex" as const, sessionId: "s", importedAt: new Date(0).toISOString()},
  }));
  messages(service.core).importHistory(stored, threads(service.core).find(stored, threadId), history, 20);
  const page = async (before: string) =>
    (await request("GET", `${path}/threads/${threadId}/messages?before=${before}&limit=50`, ada.token)).body;
  // The 50 messages before `old-100` are `old-50` to `old-99`, and older ones remain.
  const later = await page("old-100");
  expect([later.messages[0].id, later.messages.length, later.hasMore]).toEqual(["old-50", 50, true]);
  // Exactly 50 messages are left. The page is full and yet `hasMore` must be false, so a full page
  // alone cannot be the sign that more follow.
  const first = await page("old-50");
  expect([first.messages[0].id, first.messages.length, first.hasMore]).toEqual(["old-0", 50, false]);
  expect(await page("none")).toHaveProperty("error");
});

test("a file conflict stays open until a member resolves it", async () => {
  const {service, request, post, ada, bo, room, path, current, draft, threadId} = await openShared();
  const stored = rooms(service.core).accessFor(ada.user, room.id).room;
  const documents = collaboration(service.core);
  // Must exist before the command runs, or the script would create the file with its own notes and
  // "mine" would not be the current version.
  await documents.writeFile(stored, "plan.md", "mine");
  // Waits for exactly one open conflict. The second call works only because the first conflict has
  // been resolved by then.
  const changeByAgent = async () => {
    await post(
      `${path}/messages`,
      ada.token,
      draft(threadId, {askAgent: true, content: "/conflict plan.md"}),
    );
    await expect.poll(async () => (await current()).conflicts).toHaveLength(1);
    return (await current()).conflicts[0];
  };
  // Bo resolves what Ada's agent caused, which shows that any member may choose, not just the
  // owner of the thread.
  const choose = (id: string, resolution: string) =>
    request("POST", `${path}/conflicts/${id}`, bo.token, {resolution});

  const first = await changeByAgent();
  expect(first).toMatchObject({path: "plan.md", authorName: "Ada", current: "mine"});
  expect((await choose(first.id, "keep-current")).status).toBe(200);
  expect(await documents.readFiles(stored)).toEqual({"plan.md": "mine"});
  // A resolved conflict is gone, so a late second choice gets 404 and cannot overwrite the file.
  expect((await choose(first.id, "use-incoming")).status).toBe(404);
  // Takes the expected text from the conflict itself, so the test does not depend on the wording
  // in the script.
  const {id, incoming} = await changeByAgent();
  await choose(id, "use-incoming");
  expect(await documents.readFiles(stored)).toEqual({"plan.md": incoming});
});

test("a browser handoff serves frames to the thread owner and accepts their input", async () => {
  const {request, post, ada, bo, path, current, draft, threadId} = await openShared();
  await post(`${path}/messages`, ada.token, draft(threadId, {askAgent: true, content: "/sign-in"}));
  const list = `${path}/threads/${threadId}/browser-handoffs`;
  const handoffs = async () => (await request("GET", list, ada.token)).body.handoffs;
  await expect.poll(handoffs).toMatchObject([{status: "live", mode: "login", loginSite: "shop.example"}]);
  // Bo is a member of the room, but the handoff belongs to the owner of the thread.
  expect((await request("GET", list, bo.token)).status).toBe(403);
  const [{id}] = await handoffs();

  // Asks for a frame newer than `after` and lets the service hold the request for up to ten
  // seconds until there is one.
  const frame = async (after: number) =>
    (await request("GET", `${list}/${id}/frame?after=${after}&waitMs=10000`, ada.token)).body;
  const first = await frame(0);
  // A JPEG file starts with the bytes `ff d8`.
  expect(Buffer.from(first.jpeg, "base64").subarray(0, 2)).toEqual(Buffer.of(0xff, 0xd8));
  const send = (...events: object[]) => request("POST", `${list}/${id}/inputs`, ada.token, {events});
  expect((await send({type: "key", key: "F1"})).status).toBe(400);
  // Deliberately not awaited: the request is sent before the inputs, so that it can be waiting
  // when the picture changes.
  const next = frame(first.seq);
  // Two events in one request must raise the sequence number by just one.
  await send({type: "navigate", url: "https://accounts.example/"}, {type: "type", text: "Ada"});
  expect(await next).toMatchObject({seq: first.seq + 1, host: "accounts.example"});

  const done = (domains: string[]) => request("POST", `${list}/${id}/done`, ada.token, {domains});
  // A domain that the run did not propose is refused, and the handoff stays open for the valid
  // choice that follows. After that one, finishing again is a conflict.
  expect((await done(["elsewhere.example"])).status).toBe(422);
  expect((await done(["shop.example"])).status).toBe(200);
  expect((await done([])).status).toBe(409);
  await expect
    .poll(async () => (await current()).messages.at(-1))
    .toMatchObject({status: "complete", content: expect.stringContaining("saved for shop.example")});
});

test("an injected fault affects only the next matching request", async () => {
  const {service, post, ada, path, current, draft, threadId} = await openShared();
  // Created once and sent repeatedly, so each attempt carries the same `clientId`.
  const message = draft(threadId, {});
  const send = () => post(`${path}/messages`, ada.token, message);
  service.injectFault("POST", /\/messages$/, {respond: {status: 503, body: {error: "Busy"}}});
  expect((await send()).body).toEqual({error: "Busy"});
  // The connection drops before the request is handled, so the room must still be empty
  // afterwards.
  service.injectFault("POST", /\/messages$/, {disconnect: "before"});
  await expect(send()).rejects.toThrow("fetch failed");
  expect((await current()).messages).toHaveLength(0);
  // Here the message is stored and only the response is lost. The retry must succeed without
  // adding a second message, hence the length of 1.
  service.injectFault("POST", /\/messages$/, {disconnect: "after"});
  await expect(send()).rejects.toThrow("fetch failed");
  expect((await send()).status).toBe(200);
  expect((await current()).messages).toHaveLength(1);
  // The last recorded request is the `GET` made by `current`, so the final `POST` is the one
  // before it.
  expect(service.requests.at(-2)).toMatchObject({method: "POST", body: message, status: 200});
});

test("the example project has messages in every thread, and shared files", async () => {
  const {service, request} = await startTestService();
  const {token, user} = service.signIn("ada@lumora.test", "Ada");
  await createExampleProject(service.core, user);
  const listed: {id: string; name: string}[] = (await request("GET", "/rooms", token)).body.rooms;
  const id = String(listed.find(({name}) => name === "Welcome to Lumora")?.id);
  const {threads, messages} = (await request("GET", `/rooms/${id}`, token)).body;
  // Comparing sets checks both directions: no thread lacks a message, and no message points to an
  // unknown thread.
  expect(new Set(messages.map((message: {threadId: string}) => message.threadId))).toEqual(
    new Set(threads.map((thread: {id: string}) => thread.id)),
  );
  // The name is wrapped in an array because `toHaveProperty` would read the dot in a plain string
  // as a nested path.
  expect(
    await collaboration(service.core).readFiles(rooms(service.core).accessFor(user, id).room),
  ).toHaveProperty(["index.html"]);
});
