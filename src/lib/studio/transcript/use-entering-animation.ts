import {useState} from "react";

export interface EnteringItem {
  readonly key: string;
  readonly createdAt?: string;
}

interface EnteringState {
  readonly scope: string;
  readonly ready: boolean;
  readonly seen: ReadonlySet<string>;
  readonly entering: ReadonlySet<string>;
  readonly latestTimestamp: number;
}

const timeOf = ({createdAt}: EnteringItem) => Date.parse(createdAt ?? "");
const newest = (items: readonly EnteringItem[], since: number) =>
  items.reduce((latest, item) => Math.max(latest, timeOf(item) || latest), since);

function advance(
  state: EnteringState | undefined,
  scope: string,
  items: readonly EnteringItem[],
  ready: boolean,
) {
  const unseen = items.filter(({key}) => !state?.seen.has(key));
  if (state?.scope === scope && state.ready === ready && unseen.length === 0) return state;
  if (state?.scope !== scope || !ready || !state.ready) {
    const seen = new Set(items.map(({key}) => key));
    return {
      scope,
      ready,
      seen,
      entering: new Set<string>(),
      latestTimestamp: newest(items, Number.NEGATIVE_INFINITY),
    };
  }
  // Older items come from a page of history. An item without a valid time counts as new.
  const arrived = unseen.filter(item => !(timeOf(item) < state.latestTimestamp));
  return {
    ...state,
    seen: new Set([...state.seen, ...unseen.map(({key}) => key)]),
    entering: new Set([...state.entering, ...arrived.map(({key}) => key)]),
    latestTimestamp: newest(unseen, state.latestTimestamp),
  };
}

/** Returns the keys of the items that have appeared since `scope` was first shown and ready. */
export function useEnteringAnimation(
  scope: string,
  items: readonly EnteringItem[],
  ready = true,
): ReadonlySet<string> {
  const [state, setState] = useState<EnteringState>(() => advance(undefined, scope, items, ready));
  const next = advance(state, scope, items, ready);
  if (next !== state) setState(next);
  return next.entering;
}
