import {afterEach, beforeEach, expect, test, vi} from "vitest";
import {createImportProgress, type ProgressFields, progressEvent} from "./import-progress.ts";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

function setUp() {
  const broadcast = vi.fn();
  const progress = createImportProgress({broadcast, now: () => Date.now()});
  return {
    sent: () => broadcast.mock.calls.map(([, event]) => event),
    startJob(importId: string) {
      const throttle = progress.createThrottle();
      return (fields: ProgressFields) =>
        throttle.report(progressEvent({importId, checkoutPath: "/app"}, fields));
    },
  };
}

test("coalesces events within a stage, and sends stage changes immediately", () => {
  const {sent, startJob} = setUp();
  const report = startJob("a");
  for (const completedBytes of [1, 2, 3, 4]) {
    report({stage: "uploading", completedBytes});
    vi.advanceTimersByTime(100);
  }
  report({stage: "paused", completedBytes: 5});
  vi.runAllTimers();
  expect(sent().map(event => event.completedBytes)).toEqual([1, 3, 5]);
});

test("never lowers the bytes of an import id, even across jobs", () => {
  const {sent, startJob} = setUp();
  startJob("a")({stage: "paused", completedBytes: 60, totalBytes: 100});
  startJob("a")({stage: "uploading", fraction: 0.1, completedBytes: 10, totalBytes: 100});
  startJob("renewed")({stage: "uploading", fraction: 0, totalBytes: 100});
  expect(sent().slice(1)).toMatchObject([
    {completedBytes: 60, fraction: 0.6},
    {completedBytes: 0, fraction: 0},
  ]);
});
