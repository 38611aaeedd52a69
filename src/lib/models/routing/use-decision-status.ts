import {useEffect, useMemo} from "react";
import {useStore} from "#src/lib/state/use-store.ts";
import {anyOf, isPageVisible, onOnline, onVisible} from "#src/lib/state/wake-sources.ts";
import type {MaybeDecisionStatus} from "./decision-status.ts";
import {type DecisionFocus, type StatusQuery, statusCache, statusKey} from "./status-cache.ts";

const REFRESH_INTERVAL_MS = 60_000;
/** Every viewer runs its own timer, so a tick is skipped when another viewer has just refreshed. */
const MIN_REFRESH_AGE_MS = 30_000;

function watchStatus(query: StatusQuery): () => void {
  const key = statusKey(query);
  const refreshIfVisible = () => {
    if (isPageVisible()) void statusCache.fetchDecisionStatus(query);
  };
  if (query.focus) statusCache.invalidate(key);
  void statusCache.fetchDecisionStatus(query);
  const timer = setInterval(() => {
    if (statusCache.ageOf(key) >= MIN_REFRESH_AGE_MS) refreshIfVisible();
  }, REFRESH_INTERVAL_MS);
  const unsubscribe = anyOf([onVisible, onOnline])(refreshIfVisible);
  return () => {
    clearInterval(timer);
    unsubscribe();
    if (query.focus) statusCache.invalidate(key);
  };
}

/** The router's status. While not `enabled` it sends nothing but still reads the cache. */
export function useDecisionStatus(
  token?: string,
  enabled = true,
  accountId?: string,
  focus?: DecisionFocus,
): MaybeDecisionStatus {
  const harness = focus?.harness;
  const modelId = focus?.modelId;
  const query = useMemo(
    () => ({token, accountId, focus: harness && modelId ? {harness, modelId} : undefined}),
    [token, accountId, harness, modelId],
  );
  useEffect(() => (enabled ? watchStatus(query) : undefined), [enabled, query]);
  return useStore(statusCache.statuses, statuses => statuses.get(statusKey(query)));
}

/** True when the service is known to have no router. */
export function useRouterUnavailable(token?: string): boolean {
  return useStore(statusCache.statuses, statuses => {
    const own = statuses.get(statusKey({token}));
    if (own !== undefined) return own === null;
    return statuses.size > 0 && [...statuses.values()].every(status => status === null);
  });
}
