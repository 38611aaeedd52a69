import {shallowEqual} from "./shallow-equal.ts";

/** An observable value. Expose this type when only the owner may write. */
export interface ReadableStore<State> {
  /** Returns the same reference until the state changes. */
  readonly get: () => State;
  /** Returns an unsubscribe function. */
  readonly subscribe: (listener: () => void) => () => void;
}

export interface Store<State> extends ReadableStore<State> {
  /** Replaces the state and notifies synchronously, unless it is the same reference. */
  readonly set: (state: State) => void;
  readonly update: (change: (state: State) => State) => void;
  /** Merges fields into an object state. Does nothing when none of them changes. */
  readonly patch: (fields: Partial<State> & object) => void;
}

/** Holds an immutable value. Components read it with `useStore`. */
export function createStore<State>(initial: State): Store<State> {
  const listeners = new Set<() => void>();
  let state = initial;

  const set = (next: State) => {
    if (Object.is(next, state)) return;
    state = next;
    // A listener may subscribe or unsubscribe others while it runs.
    for (const listener of [...listeners]) if (listeners.has(listener)) listener();
  };

  return {
    get: () => state,
    subscribe(listener) {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
    set,
    update: change => set(change(state)),
    patch(fields) {
      const next = {...state, ...fields};
      if (!shallowEqual(next, state)) set(next);
    },
  };
}
