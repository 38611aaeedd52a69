import {type RefObject, useEffect, useMemo, useRef, useSyncExternalStore} from "react";
import type {ReadableStore} from "./store.ts";

export {shallowEqual} from "./shallow-equal.ts";

export type IsEqual<Value> = (a: Value, b: Value) => boolean;

const identity = (state: unknown) => state;

/**
 * React loops unless repeated calls return the same reference for the same state. This must stay outside the hook: a
 * closure created there shares that render's scope, and would retain its selection for the component's lifetime.
 */
function memoizeSelection(
  store: ReadableStore<unknown>,
  selector: (state: unknown) => unknown,
  isEqual: IsEqual<unknown>,
  committed: RefObject<{selected: unknown} | undefined>,
): () => unknown {
  let cache: {state: unknown; selected: unknown} | undefined;
  return () => {
    const state = store.get();
    if (cache && Object.is(cache.state, state)) return cache.selected;
    const previous = cache ?? committed.current;
    const next = selector(state);
    cache = {state, selected: previous && isEqual(previous.selected, next) ? previous.selected : next};
    return cache.selected;
  };
}

/**
 * Subscribes to a store and re-renders when the selected value changes. The selector may be inline and may build a
 * new object or array; pass `shallowEqual` then, or the component re-renders on every change of the store.
 */
export function useStore<State>(store: ReadableStore<State>): State;
export function useStore<State, Selected>(
  store: ReadableStore<State>,
  selector: (state: State) => Selected,
  isEqual?: IsEqual<Selected>,
): Selected;
export function useStore(
  store: ReadableStore<unknown>,
  selector: (state: unknown) => unknown = identity,
  isEqual: IsEqual<unknown> = Object.is,
): unknown {
  // Keeps an equal selection's identity when an inline selector resets the cache below.
  const committed = useRef<{selected: unknown}>(undefined);

  const getSelected = useMemo(
    () => memoizeSelection(store, selector, isEqual, committed),
    [store, selector, isEqual],
  );

  const selected = useSyncExternalStore(store.subscribe, getSelected);
  useEffect(() => {
    committed.current = {selected};
  }, [selected]);
  return selected;
}

/** `useStore` with the store already bound. */
export interface StoreHook<State> {
  (): State;
  <Selected>(selector: (state: State) => Selected, isEqual?: IsEqual<Selected>): Selected;
}

/** Binds `useStore` to a store that another hook supplies, usually from a context. */
export function createStoreHook<State>(useSource: () => ReadableStore<State>): StoreHook<State> {
  function useBoundStore(): State;
  function useBoundStore<Selected>(
    selector: (state: State) => Selected,
    isEqual?: IsEqual<Selected>,
  ): Selected;
  // biome-ignore lint/correctness/noComponentHookFactories: callers invoke the factory once, at module level
  function useBoundStore(
    selector: (state: State) => unknown = identity,
    isEqual?: IsEqual<unknown>,
  ): unknown {
    return useStore(useSource(), selector, isEqual);
  }
  return useBoundStore;
}
