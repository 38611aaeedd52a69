import {afterEach, beforeEach, expect, test, vi} from "vitest";
import {
  claimLocalFilesDefault,
  isNewSinceLocalFilesDefault,
  readLocalFilesDefaultRecord,
  recordLocalFilesDecision,
} from "./local-files-default.ts";

const NOW = "2026-03-01T12:00:00.000Z";

function stubStorage(initial: string | null = null) {
  let stored = initial;
  const setItem = vi.fn((_key: string, value: string) => {
    stored = value;
  });
  vi.stubGlobal("localStorage", {getItem: () => stored, setItem});
  return setItem;
}

beforeEach(() => void vi.setSystemTime(NOW));
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

test("only sessions created since the first read are turned on, once each", () => {
  stubStorage();
  for (const createdAt of ["2026-03-01T11:59:59.999Z", "soon", undefined])
    expect(claimLocalFilesDefault("old", createdAt)).toBe(false);
  expect([claimLocalFilesDefault("new", NOW), claimLocalFilesDefault("new", NOW)]).toEqual([true, false]);
});

test("a session stays off after its key has dropped out of the record", () => {
  const decided = Array.from({length: 1000}, (_, index) => `session ${index}`);
  stubStorage(JSON.stringify({since: "2026-01-01T00:00:00.000Z", decided: [...decided, 7]}));
  recordLocalFilesDecision("one more");
  expect(readLocalFilesDefaultRecord()).toEqual({since: NOW, decided: [...decided.slice(1), "one more"]});
  expect(isNewSinceLocalFilesDefault("session 0", "2026-02-01T00:00:00.000Z")).toBe(false);
});

test("nothing is turned on when the record is corrupt or the decision cannot be stored", () => {
  stubStorage("{");
  expect(claimLocalFilesDefault("new", NOW)).toBe(false);
  stubStorage(JSON.stringify({since: NOW, decided: []})).mockImplementation(() => {
    throw new Error("Quota exceeded.");
  });
  expect(claimLocalFilesDefault("new", NOW)).toBe(false);
});
