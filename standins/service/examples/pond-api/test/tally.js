/*
 * Moves an injected clock to midnight UTC to check that the new day's count starts at zero.
 */
import assert from "node:assert/strict";
import {test} from "node:test";
import {createTally} from "../src/tally.js";

test("counts start again at midnight", () => {
  let time = new Date("2026-04-01T23:59:00Z");
  const tally = createTally(() => time);
  tally.add("mallard");
  time = new Date("2026-04-02T00:00:00Z");
  assert.equal(tally.today().mallard, 0);
});
