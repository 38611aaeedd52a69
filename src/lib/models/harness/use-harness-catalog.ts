import {useEffect, useMemo, useRef} from "react";
import {api} from "#src/lib/service/api.ts";
import {useResource} from "#src/lib/state/use-resource.ts";
import {CATALOG_POLLING} from "../catalog-polling.ts";
import {EMPTY_HARNESS_CATALOG, type HarnessCatalog, normalizeHarnessCatalog} from "./harness-catalog.ts";

export interface HarnessCatalogState extends HarnessCatalog {
  readonly loading: boolean;
  /** Empty unless the last load failed. */
  readonly error: string;
  readonly refresh: () => void;
}

export const fetchHarnessCatalog = async (signal: AbortSignal, token?: string): Promise<HarnessCatalog> =>
  normalizeHarnessCatalog(await api("/harnesses", {signal, token}));

/** Keeps the harness catalog fresh, and reloads it whenever `trigger` changes. */
export function useHarnessCatalog(trigger: unknown): HarnessCatalogState {
  // The trigger is not part of the key, which would empty the catalog on every reconnect.
  const resource = useResource([], fetchHarnessCatalog, CATALOG_POLLING);
  const {refresh, reload} = resource;
  const lastTrigger = useRef(trigger);
  useEffect(() => {
    if (lastTrigger.current !== trigger) void reload();
    lastTrigger.current = trigger;
  }, [trigger, reload]);

  const hasFailed = resource.error !== undefined;
  const catalog = (hasFailed ? undefined : resource.data) ?? EMPTY_HARNESS_CATALOG;
  const loading = resource.loading || resource.refreshing;
  const error = hasFailed && !loading ? "Could not refresh harness availability. Try again." : "";
  return useMemo(() => ({...catalog, loading, error, refresh}), [catalog, loading, error, refresh]);
}
