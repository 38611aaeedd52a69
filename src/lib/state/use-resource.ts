import {useEffect, useState} from "react";
import {createPoller, type PollOptions} from "./poller.ts";
import {createStore} from "./store.ts";
import {useLatest} from "./use-latest.ts";
import {useStore} from "./use-store.ts";

/** Everything that identifies the resource, such as `[roomId, token]`. Null disables loading. */
export type ResourceKey = readonly (string | number | boolean | null | undefined)[] | null;

interface ResourceState<Value> {
  /** The last value loaded for this key; it survives later failures. */
  readonly data: Value | undefined;
  /** What the last load threw, until a load succeeds. Display it with `errorText`. */
  readonly error: unknown;
  /** No load for this key has finished yet. */
  readonly loading: boolean;
  /** A load is in flight, including background polls. */
  readonly refreshing: boolean;
}

export interface Resource<Value> extends ResourceState<Value> {
  /** Loads now, or joins the load in flight. Never rejects. */
  readonly refresh: () => Promise<void>;
  /** Aborts the load in flight and loads again. Use it after a write. */
  readonly reload: () => Promise<void>;
  /** Replaces `data`, for example with a write's response. A load in flight cannot overwrite it. */
  readonly setData: (value: Value) => void;
}

interface ResourceInputs<Value> extends PollOptions<Value> {
  readonly load: (signal: AbortSignal) => Promise<Value>;
}

function createResource<Value>(
  id: string | null,
  {timeoutMs, wakeOn}: PollOptions<Value>,
  latest: {readonly current: ResourceInputs<Value>},
) {
  const store = createStore<ResourceState<Value>>({
    data: undefined,
    error: undefined,
    loading: id !== null,
    refreshing: false,
  });
  const poller = createPoller<Value>({
    timeoutMs,
    wakeOn,
    load(signal) {
      store.patch({refreshing: true});
      return latest.current.load(signal);
    },
    interval(history) {
      const {interval = null} = latest.current;
      return typeof interval === "function" ? interval(history) : interval;
    },
    when: () => latest.current.when?.() ?? true,
    onValue: data => store.patch({data, error: undefined, loading: false, refreshing: false}),
    onError: error => store.patch({error, loading: false, refreshing: false}),
  });
  return {id, store, poller};
}

/**
 * Loads a value while the component is mounted, and polls it when given an `interval`. A new key aborts the old
 * request and starts from an empty state, so one key's data is never rendered for another. `load` and the options
 * may be inline; `timeoutMs` and `wakeOn` are read once per key.
 */
export function useResource<Value>(
  key: ResourceKey,
  load: (signal: AbortSignal) => Promise<Value>,
  options: PollOptions<Value> = {},
): Resource<Value> {
  const id = key && JSON.stringify(key);
  const latest = useLatest({...options, load});
  const [held, setHeld] = useState(() => createResource(id, options, latest));
  const resource = held.id === id ? held : createResource(id, options, latest);
  if (resource !== held) setHeld(resource);
  const {store, poller} = resource;

  useEffect(() => (id === null ? undefined : poller.start()), [id, poller]);
  // The interval may depend on props.
  useEffect(() => poller.reschedule());

  return {...useStore(store), refresh: poller.refresh, reload: poller.reload, setData: poller.accept};
}
