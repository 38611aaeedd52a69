/*
 * Covers when a store notifies its listeners, and the one-level comparison that `patch` relies on
 * to detect a change.
 */
import {expect, test, vi} from "vitest";
import {shallowEqual} from "./shallow-equal.ts";
import {createStore} from "./store.ts";

test("notifies only when the state changes", () => {
  const store = createStore({count: 0, name: "a"});
  const listener = vi.fn();
  store.subscribe(listener);
  store.set(store.get());
  // The merge creates a new object, but its fields are equal, so nothing is set.
  store.patch({count: 0});
  expect(listener).not.toHaveBeenCalled();

  store.patch({count: 1});
  store.update(state => ({...state, count: state.count + 1}));
  expect([store.get(), listener.mock.calls.length]).toEqual([{count: 2, name: "a"}, 2]);
});

test("skips a listener that is unsubscribed during a notification", () => {
  const store = createStore(0);
  const second = vi.fn();
  // `unsubscribe` is declared on the next line, which works because the listener first runs at
  // `set`.
  store.subscribe(() => unsubscribe());
  const unsubscribe = store.subscribe(second);
  store.set(1);
  expect(second).not.toHaveBeenCalled();
});

// In the third row both objects have one key and read as undefined, so only the own-key check
// tells them apart.
test.for<[unknown, unknown, boolean]>([
  [{a: Number.NaN}, {a: Number.NaN}, true],
  [["a"], ["a"], true],
  [{a: undefined}, {b: undefined}, false],
  [{a: 1}, {a: 1, b: 2}, false],
  [{a: {}}, {a: {}}, false],
  [[], {}, false],
  [new Set([1]), new Set([2]), false],
])("shallowEqual(%o, %o) is %s", ([a, b, expected]) => {
  expect(shallowEqual(a, b)).toBe(expected);
});
