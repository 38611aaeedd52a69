import {expect, test} from "vitest";
import {
  bindingCookieSaveSchema,
  guestFrameUploadSchema,
  guestInputWaitSchema,
  guestOutcomeSchema,
  handoffCookieSaveSchema,
  handoffDoneRequestSchema,
  handoffInputBatchSchema,
  handoffStartRequestSchema,
} from "./handoff-requests.ts";

const guest = {id: "handoff_1", secret: "s3cret"};
const scroll = {type: "scroll", dy: 1};
const cookie = {
  name: "sid",
  value: "1",
  domain: ".example.test",
  path: "/",
  expires: -1,
  httpOnly: true,
  secure: true,
  sameSite: "Lax",
};

test.for([
  {
    name: "a start request",
    schema: handoffStartRequestSchema,
    valid: {clientId: "c1", mode: "login", url: null, reason: "r".repeat(200)},
    invalid: [{url: "file:///etc/passwd"}, {reason: "r".repeat(201)}, {clientId: "../c1"}],
  },
  {
    name: "a frame",
    schema: guestFrameUploadSchema,
    valid: {...guest, seq: 0, width: 4096, height: 1, url: "", title: "", jpeg: "A".repeat(546_138)},
    invalid: [{jpeg: "A".repeat(546_139)}, {width: 0}, {seq: 0.5}],
  },
  {
    name: "an input wait",
    schema: guestInputWaitSchema,
    valid: {...guest, after: 0, waitMs: 15_000},
    invalid: [{waitMs: 15_001}, {after: -1}],
  },
  {
    name: "an outcome",
    schema: guestOutcomeSchema,
    valid: {...guest, outcome: "failed"},
    invalid: [{secret: ""}],
  },
  {
    name: "a cookie save",
    schema: bindingCookieSaveSchema,
    valid: {binding: "b1", cookies: Array(1200).fill(cookie)},
    invalid: [{cookies: Array(1201).fill(cookie)}, {cookies: [{...cookie, sameSite: "lax"}]}],
  },
  {
    name: "an input batch",
    schema: handoffInputBatchSchema,
    valid: {events: Array(16).fill(scroll)},
    invalid: [{events: []}, {events: Array(17).fill(scroll)}],
  },
  {
    name: "a done request",
    schema: handoffDoneRequestSchema,
    valid: {domains: ["example.test"]},
    invalid: [{domains: ["Example.test"]}],
  },
])("accepts $name up to its limits, and without unknown fields", ({schema, valid, invalid}) => {
  expect(schema.safeParse(valid).success).toBe(true);
  for (const change of [...invalid, {extra: 1}])
    expect(schema.safeParse({...valid, ...change}).success, Object.keys(change).join()).toBe(false);
});

test("drops unknown cookie attributes", () => {
  const save = {handoffId: guest.id, secret: guest.secret, cookies: [{...cookie, priority: "High"}]};
  expect(handoffCookieSaveSchema.parse(save).cookies).toEqual([cookie]);
});
