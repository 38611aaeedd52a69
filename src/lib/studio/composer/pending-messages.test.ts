import {expect, test} from "vitest";
import {createTestStorage} from "#src/lib/storage/testing/fake-storage.ts";
import {testUserMessage} from "#src/testing/records.ts";
import {createPendingMessageStore, pendingClientIds} from "./pending-messages.ts";
import {reconcilePendingSend} from "./pending-send.ts";

const SCOPE = {accountId: "ada", projectId: "r", threadId: "t"};
const KEY = 'lumora:pending-message:["ada","r","t"]';
const FIELDS = {modelId: "acme/one", askAgent: true};

const storedValue = (changes: object = {}) =>
  JSON.stringify({
    draft: " Hi ",
    submission: {...FIELDS, clientId: "c1", threadId: "t", content: "Hi", ...changes},
  });

test("the same draft reuses its submission, also in another window; any other draft gets a new one", () => {
  const {area} = createTestStorage();
  const first = createPendingMessageStore(area).prepare(SCOPE, "Hi", FIELDS);
  const other = createPendingMessageStore(area);
  expect(other.prepare(SCOPE, "Hi", {...FIELDS, modelId: "acme/two"})).toEqual(first);

  const edited = other.prepare(SCOPE, "Hi ", FIELDS);
  expect(edited.submission.content).toBe("Hi");
  expect(edited.submission.clientId).not.toBe(first.submission.clientId);
  expect(pendingClientIds(area)).toEqual(new Set([edited.submission.clientId]));

  expect(other.discard(SCOPE, first.submission.clientId)).toBeUndefined();
  expect(other.discard(SCOPE, edited.submission.clientId)).toEqual(edited);
  expect(area.length).toBe(0);
});

test.each([
  ["broken JSON", "{"],
  ["content that is not the draft", storedValue({content: "Other"})],
  ["another session", storedValue({threadId: "elsewhere"})],
  ["an empty client id", storedValue({clientId: ""})],
  ["an unknown harness", storedValue({harnessId: "other"})],
  ["an effort without a revision", storedValue({options: {kind: "effort", effort: "high"}})],
])("ignores a stored value with %s", (_, value) => {
  const {area} = createTestStorage({[KEY]: value});
  expect(createPendingMessageStore(area).matching(SCOPE, " Hi ")).toBeUndefined();
});

test("migrates from session storage without overwriting local storage", () => {
  const otherKey = KEY.replace('"r"', '"r2"');
  const local = createTestStorage({[otherKey]: "kept"});
  const session = createTestStorage({[KEY]: storedValue(), [otherKey]: "stale", unrelated: "1"});
  const store = createPendingMessageStore(local.area, session.area);
  expect(store.matching(SCOPE, " Hi ")?.submission.clientId).toBe("c1");
  expect(local.values.get(otherKey)).toBe("kept");
  expect([...session.values.keys()]).toEqual(["unrelated"]);
});

test("falls back to memory while storage is full, until another window changes the key", () => {
  const {area, values, setFull} = createTestStorage();
  const store = createPendingMessageStore(area);
  setFull(true);
  const message = store.prepare(SCOPE, "Hello", FIELDS);
  values.set(KEY, storedValue());
  store.invalidate("unrelated");
  expect(store.matching(SCOPE, "Hello")).toBe(message);
  store.invalidate(KEY);
  expect(store.matching(SCOPE, " Hi ")).toBeDefined();

  store.prepare(SCOPE, "Hello", FIELDS);
  store.invalidate(null);
  expect(store.matching(SCOPE, "Hello")).toBeUndefined();
});

test("only the stored steer can be turned into an ordinary message", () => {
  const store = createPendingMessageStore(createTestStorage({[KEY]: storedValue({steerRunId: "m"})}).area);
  expect(store.queueRejectedSteering(SCOPE, "c2")).toBeUndefined();
  expect(store.queueRejectedSteering(SCOPE, "c1")).toStrictEqual(JSON.parse(storedValue()));
  expect(store.queueRejectedSteering(SCOPE, "c1")).toBeUndefined();
});

test("the optimistic message is hidden only by a new, identical message of the same author", () => {
  const message = testUserMessage({id: "local", attachments: []});
  const pending = {previousIds: new Set(["earlier"]), message};
  const lookalikes = [
    testUserMessage({id: "earlier"}),
    testUserMessage({authorId: "grace"}),
    testUserMessage({attachments: [{id: "f", name: "f", size: 1, mimeType: "text/plain"}]}),
  ];
  expect(reconcilePendingSend(pending, "t", lookalikes).message).toBe(message);
  expect(reconcilePendingSend(pending, "t", [testUserMessage()]).message).toBeUndefined();
  expect(reconcilePendingSend(pending, "other", [])).toEqual({clearComposer: false, message: undefined});
});
