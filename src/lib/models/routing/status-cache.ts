import {type ApiRequest, api, apiPath, errorStatus} from "#src/lib/service/api.ts";
import {createStore, type ReadableStore} from "#src/lib/state/store.ts";
import {MODELS_TIMEOUT_MS} from "../catalog-polling.ts";
import type {HarnessId} from "../harness/harness-catalog.ts";
import {type DecisionStatus, parseDecisionStatus} from "./decision-status.ts";

export interface DecisionFocus {
  readonly harness: HarnessId;
  readonly modelId: string;
}

export interface StatusQuery {
  readonly token?: string | undefined;
  readonly accountId?: string | undefined;
  /** Also requests the tool focus of this harness and model. */
  readonly focus?: DecisionFocus | undefined;
}

/** Null means that the router is absent. A key has no entry until its first response. */
export type Statuses = ReadonlyMap<string, DecisionStatus | null>;

const ACCOUNT_PREFIX = "account:";

export function statusKey({token, accountId, focus}: StatusQuery): string {
  const owner = token || (accountId ? ACCOUNT_PREFIX + JSON.stringify([accountId]) : "");
  return focus ? `${owner}:focus:${JSON.stringify([focus.harness, focus.modelId])}` : owner;
}

const withoutFocus = (status: DecisionStatus): DecisionStatus =>
  status.selectedFocus ? {...status, selectedFocus: undefined} : status;

/** Shares decision statuses, and the requests for them, between all components of a window. */
export function createStatusCache(request: ApiRequest = api) {
  const store = createStore<Statuses>(new Map());
  /** A response counts only while its request is still the one listed here. */
  const inFlight = new Map<string, Promise<void>>();
  const finishedAt = new Map<string, number>();
  let lastSaved: Pick<DecisionStatus, "userSetting"> | undefined;

  const put = (key: string, status: DecisionStatus | null) =>
    store.update(statuses => (statuses.get(key) === status ? statuses : new Map(statuses).set(key, status)));

  /** Discards the request in flight and the reported tool focus, which must never outlive its request. */
  const invalidate = (key: string) => {
    inFlight.delete(key);
    const status = store.get().get(key);
    if (status) put(key, withoutFocus(status));
  };

  /** Resolves to undefined when the request failed or its response is unreadable. */
  const load = async ({token, focus}: StatusQuery): Promise<DecisionStatus | null | undefined> => {
    const path = focus
      ? apiPath`/decisions/status?focusHarness=${focus.harness}&focusModel=${focus.modelId}`
      : "/decisions/status";
    try {
      return parseDecisionStatus(await request(path, {token, timeoutMs: MODELS_TIMEOUT_MS}));
    } catch (error) {
      return errorStatus(error) === 404 ? null : undefined;
    }
  };

  const statuses: ReadableStore<Statuses> = store;
  return {
    statuses,
    invalidate,

    /** Requests the status, or joins the request in flight. Never rejects. */
    fetchDecisionStatus(query: StatusQuery): Promise<void> {
      const key = statusKey(query);
      const running = inFlight.get(key);
      if (running) return running;
      if (query.focus) invalidate(key);
      const savedBefore = lastSaved;
      const done = load(query).then(loaded => {
        if (inFlight.get(key) !== done) return;
        inFlight.delete(key);
        finishedAt.set(key, Date.now());
        const status = loaded === undefined ? (store.get().get(key) ?? null) : loaded;
        // The response may predate a save that finished meanwhile.
        put(key, status && lastSaved !== savedBefore ? {...withoutFocus(status), ...lastSaved} : status);
      });
      inFlight.set(key, done);
      return done;
    },

    /** Milliseconds since the key's last request finished. */
    ageOf: (key: string): number => Date.now() - (finishedAt.get(key) ?? Number.NEGATIVE_INFINITY),

    applySavedSetting(userSetting: "on" | "off"): void {
      lastSaved = {userSetting};
      const patched = [...store.get()].map(
        ([key, status]) => [key, status && {...withoutFocus(status), userSetting}] as const,
      );
      store.set(new Map(patched));
    },

    markRouterAbsent(): void {
      const keys = [...store.get().keys(), ...inFlight.keys()];
      inFlight.clear();
      store.set(new Map(keys.map(key => [key, null])));
    },

    /** Entries keyed by token stay, because a token identifies its account. */
    dropOtherAccounts(accountId: string): void {
      const ownKey = statusKey({accountId});
      const isForeign = (key: string) => key.startsWith(ACCOUNT_PREFIX) && !key.startsWith(ownKey);
      for (const byKey of [inFlight, finishedAt])
        for (const key of byKey.keys()) if (isForeign(key)) byKey.delete(key);
      store.set(new Map([...store.get()].filter(([key]) => !isForeign(key))));
    },
  };
}

export type StatusCache = ReturnType<typeof createStatusCache>;

export const statusCache = createStatusCache();
