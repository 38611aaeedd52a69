/*
 * Feeds `fetchBytes` hand-made responses and fetch functions that never look at the abort signal,
 * so only its own size checks and timers can end a download. The first table runs on the real
 * clock, the second on a fake one.
 */
import {afterEach, expect, test, vi} from "vitest";
import {fetchBytes} from "./download.ts";

afterEach(() => vi.useRealTimers());

const URL = "https://feed.test/a.zip";

test.each([
  ["Download failed", "1234", {status: 404}],
  ["Unexpected download size", "1234", {headers: {"content-length": "5"}}],
  ["Unexpected download size", "1234", {headers: {"content-length": "3"}}],
  ["Download exceeded the expected size", "12345", {}],
  ["Download size mismatch", "123", {}],
])("fails with %s", async (message, body, init) => {
  const download = fetchBytes(async () => new Response(body, init), URL, {limit: 4, exact: true});
  await expect(download).rejects.toThrow(message);
});

const never = () => new Promise<never>(() => {});
/**
 * One byte every 29 s stays inside the 30 s idle limit, and about 20 bytes in ten minutes stay
 * below `limit`, so nothing but the total timeout can fire.
 */
const trickle = (controller: ReadableStreamDefaultController) =>
  new Promise<void>(resolve => setTimeout(() => resolve(controller.enqueue(Buffer.alloc(1))), 29_000));

test.each([
  ["Download did not respond", 30_000, never],
  ["Download stalled", 30_000, async () => new Response(new ReadableStream({pull: never}))],
  ["Download timed out", 600_000, async () => new Response(new ReadableStream({pull: trickle}))],
])("%s after %i ms, even if fetch ignores the abort", async (message, ms, fetch) => {
  vi.useFakeTimers();
  const onError = vi.fn();
  fetchBytes(fetch, URL, {limit: 1000}).catch(onError);
  await vi.advanceTimersByTimeAsync(ms - 1);
  expect(onError).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(1);
  expect(onError).toHaveBeenCalledWith(new Error(message));
});
