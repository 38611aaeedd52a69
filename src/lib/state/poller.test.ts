/*
 * Tests the poller's timing on a fake clock, with loads that the test settles by hand.
 * `startPoller` starts a poller and collects each load and each reported value or error in order.
 * Tests then alternate between settling a load and calling `advance`, which also runs the promise
 * callbacks that record the outcome and schedule the next load.
 */
import {afterEach, beforeEach, expect, onTestFinished, test, vi} from "vitest";
import {createPoller, type PollerOptions} from "./poller.ts";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/**
 * Advancing by 0 leaves the clock where it is but still flushes pending promise callbacks.
 */
const advance = (ms = 0) => vi.advanceTimersByTimeAsync(ms);

/** The loads ignore their signal and settle only when the test settles them. */
function startPoller(options: Partial<PollerOptions<string>> = {}) {
  const loads: (PromiseWithResolvers<string> & {signal: AbortSignal})[] = [];
  const results: unknown[] = [];
  const poller = createPoller({
    ...options,
    load(signal) {
      const load = {...Promise.withResolvers<string>(), signal};
      loads.push(load);
      return load.promise;
    },
    onValue: value => results.push(value),
    onError: error => results.push(error),
  });
  const stop = poller.start();
  // Stops the poller even when an assertion fails; stopping twice is harmless to it.
  onTestFinished(stop);
  return {poller, stop, loads, results};
}

test("waits the interval after each load, and a wake-up skips the wait but never overlaps a load", async () => {
  let wake = () => {};
  const unsubscribe = vi.fn();
  const source = (listener: () => void) => {
    wake = listener;
    return unsubscribe;
  };
  const {loads, stop} = startPoller({interval: 1000, wakeOn: [source]});
  // The first load is still in flight, so this wake-up joins it. The 5000 ms that follow stay
  // below the default timeout of 30 s.
  wake();
  await advance(5000);
  expect(loads).toHaveLength(1);

  loads[0]?.resolve("a");
  await advance(999);
  expect(loads).toHaveLength(1);
  await advance(1);
  loads[1]?.resolve("b");
  await advance();
  wake();
  expect(loads).toHaveLength(3);

  stop();
  // The aborted load clears its timeout timer in a promise callback, so the timer count reaches 0
  // only after a flush.
  await advance();
  expect([loads[2]?.signal.aborted, unsubscribe.mock.calls.length, vi.getTimerCount()]).toEqual([true, 1, 0]);
});

test("drops the result of a load that was superseded or stopped", async () => {
  const {poller, loads, results, stop} = startPoller();
  // Reloading replaces the first load, whose controller then no longer matches the one in flight,
  // so "stale" is ignored.
  void poller.reload();
  loads[1]?.resolve("new");
  loads[0]?.resolve("stale");
  await advance();

  void poller.refresh();
  poller.accept("written");
  loads[2]?.resolve("stale");
  await advance();

  void poller.refresh();
  stop();
  loads[3]?.reject(new Error("late"));
  await advance();
  expect(results).toEqual(["new", "written"]);
});

test("times out a hung load, backs off on failures and stops on a null interval", async () => {
  const {loads, results} = startPoller({
    timeoutMs: 500,
    // The timeout is failure 1, giving a wait of 2000 ms; "offline" is failure 2, giving 4000 ms.
    // The value "done" gives null, so no timer remains.
    interval: ({value, failures}) => (value === "done" ? null : 1000 * 2 ** failures),
  });
  await advance(500);
  expect(results).toMatchObject([{name: "TimeoutError"}]);
  expect(loads[0]?.signal.aborted).toBe(true);
  await advance(2000);
  loads[1]?.reject(new Error("offline"));
  await advance(3999);
  expect(loads).toHaveLength(2);
  await advance(1);
  loads[2]?.resolve("done");
  await advance();
  expect([results.at(-1), vi.getTimerCount()]).toEqual(["done", 0]);
});

test("counts the time already waited when the interval changes", async () => {
  let ms = 10_000;
  const {poller, loads} = startPoller({interval: () => ms});
  loads[0]?.resolve("a");
  await advance(1000);
  // 1000 ms of the wait have passed, so the new interval of 1500 leaves 500.
  ms = 1500;
  poller.reschedule();
  await advance(499);
  expect(loads).toHaveLength(1);
  await advance(1);
  expect(loads).toHaveLength(2);
});

test("can wait one interval before its first load", async () => {
  const {loads} = startPoller({interval: 1000, immediate: false});
  await advance(999);
  expect(loads).toHaveLength(0);
  await advance(1);
  expect(loads).toHaveLength(1);
});

test("keeps its schedule while loads are suspended", async () => {
  let isAllowed = false;
  const {loads} = startPoller({interval: 1000, when: () => isAllowed});
  // The condition is checked and refused at 1000, 2000 and 3000 ms, each time starting a new wait,
  // so the first load comes at 4000.
  await advance(3000);
  expect(loads).toHaveLength(0);
  isAllowed = true;
  await advance(1000);
  expect(loads).toHaveLength(1);
});
