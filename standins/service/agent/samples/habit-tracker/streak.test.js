/*
 * Checks `streak` with today still open, with an unbroken run up to today, and with yesterday
 * missed too.
 */
import assert from "node:assert/strict";
import {test} from "node:test";
import "./streak.js";

test("today does not break a streak until it is over", () => {
  assert.equal(streak([true, true, false]), 2);
});

test("counts back from today", () => {
  assert.equal(streak([false, true, true, true]), 3);
});

test("a missed day resets it", () => {
  assert.equal(streak([true, false, false]), 0);
});
