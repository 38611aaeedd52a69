/*
 * Exercises the store, resource and action hooks in a browser, where garbage collection can be
 * forced and real focus events dispatched. Tests mount a hook with `renderHook`, then drive it by
 * re-rendering with new arguments, writing to a store or settling promises they hold. Store writes
 * go through `act`, so React has committed them before the next assertion, while results that
 * arrive in their own time are awaited with `expect.poll`.
 */
import {StrictMode} from "react";
import {describe, expect, test, vi} from "vitest";
import {cdp} from "vitest/browser";
import {renderHook} from "vitest-browser-react";
import {useAction} from "../service/use-action.ts";
import {createStore} from "./store.ts";
import {useResource} from "./use-resource.ts";
import {shallowEqual, useStore} from "./use-store.ts";
import {onFocus} from "./wake-sources.ts";

describe("useStore", () => {
  test("re-renders only when the selection changes", async () => {
    const store = createStore({a: 1, b: 1});
    // The spy wraps the whole hook, so its calls count renders. The selector builds a new object
    // each time, and only `shallowEqual` stops a change of `b` from rendering.
    const useSelection = vi.fn(() => useStore(store, ({a}) => ({a}), shallowEqual));
    const {result, act, rerender} = await renderHook(useSelection);
    const first = result.current;
    useSelection.mockClear();
    await act(() => store.patch({b: 2}));
    expect(useSelection).not.toHaveBeenCalled();
    // A re-render passes a new inline selector, which resets the memoized selection. The same
    // reference survives because the hook also compares with the last committed selection.
    await rerender();
    expect(result.current).toBe(first);
    await act(() => store.patch({a: 2}));
    expect(result.current).toEqual({a: 2});
  });

  test("supports a selector that reads props and returns a new object", async () => {
    const store = createStore(["a", "b"]);
    // The selector closes over `index`, so it must run again for index 1 although the store's
    // state is unchanged.
    const {result, rerender} = await renderHook((index = 0) =>
      useStore(store, list => [list[Number(index)]]),
    );
    await rerender(1);
    expect(result.current).toEqual(["b"]);
  });

  test("does not retain the value that the component mounted with", async () => {
    const store = createStore({});
    const first = new WeakRef(store.get());
    // `void` makes the callback return undefined; otherwise `result.current` would itself hold on
    // to the state.
    const {act} = await renderHook(() => void useStore(store));
    // React keeps the previous render's state in the alternate fiber, so one update is not enough.
    for (let update = 0; update < 3; update++) await act(() => store.set({}));
    await expect
      .poll(async () => {
        // Without a forced collection the weak reference could stay alive indefinitely and the
        // poll would time out.
        await cdp().send("HeapProfiler.collectGarbage");
        return first.deref();
      })
      .toBeUndefined();
  });
});

describe("useResource", () => {
  test("never renders one key's data for another, and loads nothing without a key", async () => {
    const slow = Promise.withResolvers<string>();
    const load = vi.fn(async (id: string) => (id === "slow" ? slow.promise : id));
    const rendered = new Set<string>();
    const {result, rerender, act} = await renderHook(
      (id: string = "") => {
        const resource = useResource(id ? [id] : null, () => load(id));
        // Records every pair that was ever rendered, so a single intermediate render with the
        // wrong key's data would show up in the set.
        if (resource.data) rendered.add(`${id}=${resource.data}`);
        return resource;
      },
      {wrapper: StrictMode},
    );
    // The empty id becomes a null key, for which the poller is never started.
    expect([result.current.loading, load.mock.calls]).toEqual([false, []]);
    await rerender("a");
    await expect.poll(() => result.current.data).toBe("a");
    await rerender("slow");
    expect(result.current).toMatchObject({data: undefined, loading: true});
    await rerender("b");
    // This load ignores its signal, so it resolves after the key has moved on to "b". Its value
    // must be dropped, leaving no "slow=slow" or "b=slow" in the set.
    await act(async () => slow.resolve("slow"));
    await expect.poll(() => [...rendered]).toEqual(["a=a", "b=b"]);
  });

  test("keeps its data through a failure and starts polling when given an interval", async () => {
    const failure = new Error("offline");
    // The first load gives "first", the second fails, and each later one gives "later".
    const load = vi
      .fn(async () => "later")
      .mockResolvedValueOnce("first")
      .mockRejectedValueOnce(failure);
    // With no interval the poller loads only on demand, so the focus event below is what causes
    // the second, failing load.
    const {result, rerender} = await renderHook((interval?: number) =>
      useResource([], load, {interval, wakeOn: [onFocus]}),
    );
    await expect.poll(() => result.current.data).toBe("first");
    window.dispatchEvent(new Event("focus"));
    await expect.poll(() => result.current).toMatchObject({data: "first", error: failure, refreshing: false});
    // Passing 50 makes the hook reschedule after the render. Time already spent idle counts, so
    // the third load starts within 50 ms and clears the error.
    await rerender(50);
    await expect.poll(() => result.current).toMatchObject({data: "later", error: undefined});
  });
});

describe("useAction", () => {
  test("ignores a second run while pending and shows a failure until the next run", async () => {
    const response = Promise.withResolvers<void>();
    const save = vi.fn(async () => {}).mockReturnValueOnce(response.promise);
    const {result, act} = await renderHook(() => useAction(save), {wrapper: StrictMode});
    await act(() => {
      // Both calls use the same rendered result, before a re-render could show `pending`, and only
      // one may reach `save`.
      void result.current.run();
      void result.current.run();
    });
    expect([result.current.pending, save.mock.calls.length]).toEqual([true, 1]);
    await act(async () => response.reject(new Error("Name taken.")));
    expect(result.current).toMatchObject({pending: false, error: "Name taken."});
    await act(async () => expect(await result.current.run()).toBe(true));
    expect(result.current.error).toBe("");
  });

  test("does not report success after unmount", async () => {
    const response = Promise.withResolvers<void>();
    const onSuccess = vi.fn();
    const {result, unmount} = await renderHook(() => useAction(() => response.promise, {onSuccess}));
    // The promise is taken before unmounting so that its outcome, false, can still be checked
    // afterwards.
    const running = result.current.run();
    await unmount();
    response.resolve();
    expect([await running, onSuccess.mock.calls]).toEqual([false, []]);
  });
});
