import type {ReadableStore} from "./store.ts";

/**
 * A store computed from others. It recomputes lazily, only after a source has changed, and keeps the previous
 * reference while the result is equal.
 */
export function deriveStore<State>(
  sources: readonly ReadableStore<unknown>[],
  compute: () => State,
  isEqual: (a: State, b: State) => boolean = Object.is,
): ReadableStore<State> {
  let cache: {readonly inputs: readonly unknown[]; readonly state: State} | undefined;

  return {
    get() {
      const inputs = sources.map(source => source.get());
      if (cache?.inputs.every((input, index) => Object.is(input, inputs[index]))) return cache.state;
      const next = compute();
      cache = {inputs, state: cache && isEqual(cache.state, next) ? cache.state : next};
      return cache.state;
    },
    subscribe(listener) {
      const stops = sources.map(source => source.subscribe(listener));
      return () => {
        for (const stop of stops) stop();
      };
    },
  };
}
