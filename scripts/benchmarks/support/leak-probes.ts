import {setTimeout as sleep} from "node:timers/promises";
import type {Page} from "playwright-core";

export interface ResourceCounts {
  readonly heapMb: number;
  readonly listeners: number;
  readonly timers: number;
  readonly sockets: number;
}

export interface ResourceSample extends ResourceCounts {
  /** Sorted. A delay is usually enough to find the code that set the timer. */
  readonly timerDelaysMs: readonly number[];
}

/** Runs in the page before the app, and tracks the delays of pending timeouts and intervals. */
const TRACK_TIMERS = `{
  const pending = (window.pendingTimers = new Map());
  const {setTimeout, setInterval, clearTimeout} = window;
  window.setTimeout = (callback, ...rest) => {
    const id = setTimeout((...args) => (pending.delete(id), callback(...args)), ...rest);
    return pending.set(id, rest[0] ?? 0), id;
  };
  window.setInterval = (...args) => {
    const id = setInterval(...args);
    return pending.set(id, args[1] ?? 0), id;
  };
  window.clearTimeout = window.clearInterval = id => (pending.delete(id), clearTimeout(id));
}`;

const pendingDelays = (page: Page) => page.evaluate<number[]>("[...pendingTimers.values()]");

/** Call before the page navigates. Returns a function that collects garbage and counts what the page holds. */
export async function attachLeakProbes(page: Page): Promise<() => Promise<ResourceSample>> {
  await page.addInitScript(TRACK_TIMERS);
  let sockets = 0;
  page.on("websocket", socket => {
    sockets++;
    socket.on("close", () => sockets--);
  });
  const session = await page.context().newCDPSession(page);

  return async () => {
    // The second pass collects the DOM nodes that the first one released.
    for (let pass = 0; pass < 2; pass++) await session.send("HeapProfiler.collectGarbage");
    const {usedSize} = await session.send("Runtime.getHeapUsage");
    const {jsEventListeners} = await session.send("Memory.getDOMCounters");
    const delays = await pendingDelays(page);
    return {
      heapMb: Math.round(usedSize / 1e5) / 10,
      listeners: jsEventListeners,
      timers: delays.length,
      sockets,
      timerDelaysMs: delays.toSorted((a, b) => a - b),
    };
  };
}

/** Waits until no timer with this delay is pending. Throws if one repeats or keeps being renewed. */
export async function waitForTimers(page: Page, delayMs: number): Promise<void> {
  const deadline = performance.now() + 2 * delayMs;
  while ((await pendingDelays(page)).includes(delayMs)) {
    if (performance.now() > deadline) throw new Error(`A ${delayMs} ms timer is still pending.`);
    await sleep(1_000);
  }
}
