/*
 * Checks that `joinWaitlist` ignores case when looking for duplicates, trims and appends new
 * addresses, and returns null for other text.
 */
import assert from "node:assert/strict";
import {test} from "node:test";
import "./waitlist.js";

test("an address joins only once", () => {
  assert.equal(joinWaitlist(["ada@example.com"], "Ada@Example.com").length, 1);
});

test("a new address joins at the end", () => {
  assert.equal(joinWaitlist(["ada@example.com"], " bo@example.com ").at(-1), "bo@example.com");
});

test("rejects text that is no address", () => {
  assert.equal(joinWaitlist([], "ada"), null);
});
