import {expect, onTestFinished, test, vi} from "vitest";
import {delay} from "#src/lib/delay.ts";
import {newEntry} from "#src/lib/lobby/local-import/imported-checkouts.ts";
import {discovery, testCheckout} from "#src/lib/lobby/local-import/testing/import-fixtures.ts";
import {createScanScheduler} from "./scan-scheduler.ts";
import {linkedCheckoutsFor} from "./sync-targets.ts";

test("runs one pass at a time, past failures, until it may not run or is stopped", async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const synced: string[] = [];
  let canRun = true;
  const scheduler = createScanScheduler({
    canRun: () => canRun,
    scan: async () => ["a", "b"],
    async sync(target, signal) {
      synced.push(target);
      await delay(1000, signal);
      throw new Error("failed");
    },
  });
  const after = async (ms: number) => {
    await vi.advanceTimersByTimeAsync(ms);
    return synced.join("");
  };

  scheduler.start();
  void scheduler.refresh();
  expect(await after(61_999)).toBe("ab");
  expect(await after(1)).toBe("aba");
  canRun = false;
  expect(await after(200_000)).toBe("aba");
  canRun = true;
  void scheduler.refresh();
  expect(await after(0)).toBe("abaa");
  scheduler.stop();
  scheduler.start();
  expect(await after(200_000)).toBe("abaa");
});

test("only available checkouts of the account's projects are synced, and a Tobble link wins", () => {
  const entry = newEntry("mine", "https://service.test");
  const entries = {
    "/imported": entry,
    "/foreign": entry,
    "/gone": entry,
    "/replaced": entry,
    "/elsewhere": {...entry, serverUrl: "https://other.test"},
  };
  const found = discovery(
    testCheckout({path: "/imported"}),
    testCheckout({path: "/imported"}),
    testCheckout({path: "/connected", tobbleProject: "mine"}),
    testCheckout({path: "/foreign", tobbleProject: "theirs"}),
    testCheckout({path: "/gone", available: false}),
    testCheckout({path: "/elsewhere"}),
    testCheckout({path: "/replaced", presence: [{from: Date.parse(entry.importedAt) + 1}]}),
  );
  const paths = (rooms: ReadonlySet<string> | null) =>
    linkedCheckoutsFor(found, rooms, {map: {version: 2, entries}, serverUrl: entry.serverUrl}).map(
      ({checkoutPath}) => checkoutPath,
    );
  expect([paths(new Set(["mine"])), paths(null)]).toEqual([["/imported", "/connected"], []]);
});
