/*
 * Checks the progress reports that `createRunLabels` holds for each reply: which report wins, what
 * is refused, and when entries expire, get evicted or are pruned by a snapshot. Every test opens
 * its own tables through `openLabels` and counts notifications, since a report that changes
 * nothing must not wake subscribers.
 */
import {afterEach, beforeEach, expect, test, vi} from "vitest";
import {createRunLabels} from "./run-labels.ts";

// Entries expire by time, so the fake clock must be in place before a test creates its tables.
beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

function openLabels() {
  const labels = createRunLabels();
  const listener = vi.fn();
  labels.subscribe(listener);
  /** The number of notifications since the last call. */
  const notifications = () => {
    // Reading the count also resets it, so each expectation covers just the steps since the
    // previous one.
    const {length} = listener.mock.calls;
    listener.mockClear();
    return length;
  };
  return {...labels, notifications};
}
const TEN_MINUTES = 600_000;

test("the later stage wins, and the last one stays readable after it is cleared", () => {
  const {applyStageEvent, runStage, lastRunStage, notifications} = openLabels();
  const emitReport = (stage: unknown, at: number, etaMs?: number) =>
    applyStageEvent({messageId: "m", stage, at, etaMs});
  emitReport("workspace-preparing", 7, 2_000);
  // Timestamp 5 is older than the held 7, so this report loses although it arrives later.
  emitReport("thinking", 5);
  // Timestamp 9 is newer than the held 7, so these fail on the word itself: a capital, an empty
  // string, 41 characters where 40 fit, and two values that are not strings.
  for (const word of ["Thinking", "", `a${"-".repeat(40)}`, 1, undefined]) emitReport(word, 9);
  expect(notifications()).toBe(1);
  const stage = {stage: "workspace-preparing", at: 7, etaMs: 2_000};
  expect(runStage("m")).toEqual(stage);

  vi.advanceTimersByTime(TEN_MINUTES / 2);
  // A repeat of the same stage and estimate is not stored, so the entry keeps timestamp 7 and its
  // original expiry time, five minutes from here.
  emitReport("workspace-preparing", 8, 2_000);
  expect([runStage("m"), notifications()]).toEqual([stage, 0]);
  vi.advanceTimersByTime(TEN_MINUTES / 2);
  expect([runStage("m"), lastRunStage("m")]).toEqual([undefined, undefined]);

  emitReport("thinking", 9);
  // A null stage at an equal timestamp clears the current stage, but the last one stays.
  emitReport(null, 9);
  expect([runStage("m"), lastRunStage("m")]).toEqual([undefined, {stage: "thinking", at: 9}]);
  applyStageEvent({messageId: "", stage: "thinking", at: 1});
  applyStageEvent({messageId: "m", stage: "thinking", at: Number.NaN});
  applyStageEvent([]);
  expect(runStage("")).toBeUndefined();
});

test("trims, limits and orders activity labels", () => {
  const {applyActivityEvent, activityLabel, notifications} = openLabels();
  const emitReport = (label: unknown, at: number) => applyActivityEvent({messageId: "m", label, at});
  // Clearing a label that does not exist is no change; 61 characters exceed the limit by one, and
  // blank text trims to nothing.
  emitReport(null, 1);
  emitReport("a".repeat(61), 1);
  emitReport(" \n ", 1);
  expect(notifications()).toBe(0);
  emitReport("  Reading \n the  plan ", 5);
  // This equals the held label once its whitespace is collapsed, and has the same timestamp, so
  // nothing changes.
  emitReport("Reading the plan", 5);
  emitReport("Older", 4);
  emitReport(null, 4);
  expect([activityLabel("m"), notifications()]).toEqual(["Reading the plan", 1]);
  // At an equal timestamp, a different text still replaces the label.
  emitReport("Testing", 5);
  expect(activityLabel("m")).toBe("Testing");
  emitReport(null, 5);
  expect([activityLabel("m"), notifications()]).toEqual([undefined, 2]);
});

test("keeps 256 replies and evicts the least recently changed", () => {
  const {applyStageEvent, runStage, lastRunStage} = openLabels();
  for (let index = 0; index < 256; index++)
    applyStageEvent({messageId: `m${index}`, stage: "thinking", at: 1});
  // This change makes "m0" recent, so the 257th reply pushes out "m1" instead.
  applyStageEvent({messageId: "m0", stage: "writing", at: 2});
  applyStageEvent({messageId: "new", stage: "thinking", at: 1});
  expect([runStage("m0"), runStage("m1"), lastRunStage("m1")]).toMatchObject([
    {stage: "writing"},
    undefined,
    undefined,
  ]);
});

test("a snapshot clears its room's finished runs and leaves other rooms alone", () => {
  const {syncActivityLabels, syncRunStages, activityLabel, runStage, lastRunStage, notifications} =
    openLabels();
  const run = (messageId: string, words: object = {}) => ({messageId, threadId: "t", ...words});
  const working = {activity: {label: "Working", at: 1}, stage: {stage: "thinking", at: 1}};
  const all = ["ended", "waiting", "elsewhere"].map(id => run(id, working));
  // Three reports in one call cause a single notification, hence two for both calls.
  syncActivityLabels(all);
  syncRunStages(all);
  expect(notifications()).toBe(2);

  // "elsewhere" is not among this room's messages, so its reports must survive although no run
  // here lists it.
  const messages = [{id: "ended"}, {id: "waiting"}];
  // "waiting" is still active but reports no stage: it loses its current stage and keeps its label
  // and last stage.
  const entries = [run("waiting"), run("staged", working)];
  syncActivityLabels(entries, messages);
  syncRunStages(entries, messages);
  expect(notifications()).toBe(2);
  const seen = ["ended", "waiting", "elsewhere", "staged"].map(id => [
    activityLabel(id),
    runStage(id)?.stage,
    lastRunStage(id)?.stage,
  ]);
  expect(seen).toEqual([
    [undefined, undefined, undefined],
    ["Working", undefined, "thinking"],
    ["Working", "thinking", "thinking"],
    ["Working", "thinking", "thinking"],
  ]);
  syncActivityLabels(entries, messages);
  syncRunStages(entries, messages);
  expect(notifications()).toBe(0);
});
