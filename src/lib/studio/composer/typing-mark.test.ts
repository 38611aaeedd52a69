import {expect, onTestFinished, test, vi} from "vitest";
import {createTypingMark} from "./typing-mark.ts";

test("publishes only changes, and expires 2.2 s after the last key press", () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const published: unknown[] = [];
  const setTyping = createTypingMark(() => ({
    getLocalState: () => ({typing: published.at(-1)}),
    setLocalStateField: (_field, value) => void published.push(value),
  }));

  setTyping(true);
  vi.advanceTimersByTime(2000);
  setTyping(true);
  vi.advanceTimersByTime(2199);
  expect(published).toEqual([true]);
  vi.advanceTimersByTime(1);
  expect(published).toEqual([true, false]);
});
