/*
 * Checks on a fake clock that raising a second toast cancels the first one's pending dismissal.
 */
import {expect, onTestFinished, test, vi} from "vitest";
import {currentToast, showToast} from "./toasts.ts";

test("a newer toast replaces the older one and gets its own six seconds", () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  showToast("One");
  vi.advanceTimersByTime(5000);
  showToast("Two");
  // The first toast's timer would have fired 1000 ms into this step.
  vi.advanceTimersByTime(5999);
  expect(currentToast.get()?.text).toBe("Two");
  vi.advanceTimersByTime(1);
  expect(currentToast.get()).toBeNull();
});
