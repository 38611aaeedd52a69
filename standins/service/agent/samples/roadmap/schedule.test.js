/*
 * Checks `schedule` on three tasks: Launch needs Design and Build, so it starts in week 3, when
 * the longer one ends.
 */
import assert from "node:assert/strict";
import {test} from "node:test";
import "./schedule.js";

const [design, , launch] = schedule([
  {name: "Design", weeks: 1, needs: []},
  {name: "Build", weeks: 3, needs: []},
  {name: "Launch", weeks: 1, needs: ["Design", "Build"]},
]);

test("work starts when its last dependency ends", () => {
  assert.equal(launch.start, 3);
});

test("work keeps its duration", () => {
  assert.equal(design.end, design.start + 1);
});
