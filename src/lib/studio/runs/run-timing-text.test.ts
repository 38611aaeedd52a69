import {expect, test} from "vitest";
import {formatReplyTiming, formatRunTrace} from "./run-timing-text.ts";

test.each([
  [
    {totalMs: 12_000, firstTextMs: 9000, phases: {model: 3449, queued: 200, run: "?"}},
    "Queued 0.2s · Model 3.4s · First text 9s · Total 12s",
  ],
  [{totalMs: 12_000, firstTextMs: 10_000, phases: {}}, "Total 12s"],
  [{totalMs: 5000, firstTextMs: 2900}, "First text 2.9s · Total 5s"],
  [{phases: {model: 1000}}, ""],
])("the timing of %j reads %j", (summary, text) => {
  expect(formatReplyTiming(summary)).toBe(text);
});

test("a trace lists its measured fields in a fixed order, then the counts", () => {
  const summary = {totalMs: 20.6, workspaceResumeMs: 3, vmMs: null, requests: 1, toolSteps: 2, overlap: true};
  expect(formatRunTrace(summary)).toBe(
    "checkout.workspace 3 ms\ntotal 21 ms\n1 model request, 2 tool steps, overlapping runs",
  );
});
