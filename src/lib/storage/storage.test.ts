/*
 * Checks the write fallback and the account scoping of preferences against an in-memory storage
 * area. Each test builds its own area, so no state passes between tests. The assertions read both
 * through the wrapper and directly from the backing map, because a value held only in memory looks
 * the same as a stored one to a caller.
 */
import {expect, test} from "vitest";
import {createPreferences} from "./preferences.ts";
import {createTestStorage} from "./testing/fake-storage.ts";
import {createFallbackStorage} from "./web-storage.ts";

test("a failed write is kept in memory and the stale stored value is removed", () => {
  const {area, values, setFull} = createTestStorage({key: "old"});
  const storage = createFallbackStorage(() => area);

  setFull(true);
  expect(storage.setItem("key", "new")).toBe(false);
  expect(storage.getItem("key")).toBe("new");
  // The next page load must not find the stale value.
  expect(values.has("key")).toBe(false);

  setFull(false);
  expect(storage.setItem("key", "newer")).toBe(true);
  expect(values.get("key")).toBe("newer");
  // Writing to the map directly stands for another tab. The successful write above dropped the
  // memory copy, and reads ask the area first, so the new value is seen.
  values.set("key", "of another tab");
  expect(storage.getItem("key")).toBe("of another tab");
  storage.removeItem("key");
  expect(storage.getItem("key")).toBeNull();
});

test("falls back to memory without a storage area", () => {
  const storage = createFallbackStorage(() => {
    throw new DOMException("Denied", "SecurityError");
  });
  expect(storage.setItem("key", "value")).toBe(false);
  expect(storage.getItem("key")).toBe("value");
  storage.removeItem("key");
  expect(storage.getItem("key")).toBeNull();
});

test("scopes preferences by account and clears signed-out ones at start-up", () => {
  const {area, values, setFull} = createTestStorage({"lumora:v2:account-token": "t", "orbelle:room": "1"});
  const preferences = createPreferences({storage: () => area});

  // No account is selected yet, so this lands under "orbelle:signed-out:model" and must stay
  // invisible to "ada".
  preferences.persist("model", "of nobody");
  preferences.setPreferenceScope("ada");
  expect(preferences.getPreferenceAccountId()).toBe("ada");
  expect(preferences.stored("model", "none")).toBe("none");
  preferences.persist("model", "of Ada");
  expect(values.get("orbelle:user:ada:model")).toBe('"of Ada"');

  preferences.removeLegacySessions();
  // The "lumora:" key survives because the clean-up only looks at keys that start with "orbelle:".
  expect([...values.keys()].toSorted()).toEqual(["lumora:v2:account-token", "orbelle:user:ada:model"]);
  preferences.setPreferenceScope(null);
  expect(preferences.stored("model", "none")).toBe("none");
  expect(preferences.getPreferenceAccountId()).toBeNull();

  const isNumber = (value: unknown) => typeof value === "number";
  // These reach the fallback in three ways: a stored null, a parse error that is swallowed, and a
  // value that the validator rejects.
  for (const text of ["null", "{not JSON", '"text"']) {
    values.set("orbelle:signed-out:width", text);
    expect(preferences.stored("width", 240, isNumber)).toBe(240);
  }
  // The write fails silently and leaves the old text, which the removal then deletes despite the
  // full area.
  setFull(true);
  preferences.persist("width", 300);
  preferences.forget("width");
  expect(preferences.stored("width", 240, isNumber)).toBe(240);
});
