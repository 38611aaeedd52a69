import {tryParseJson} from "#shared/text/json.ts";
import {eventDetail} from "../event-detail.ts";
import type {ReadableStore} from "../state/store.ts";
import {accountKey} from "./preferences.ts";
import {rootStorage, type StorageArea} from "./web-storage.ts";

/** Tests replace these to simulate several windows. */
export interface DeviceOptions {
  readonly storage?: () => StorageArea | undefined;
  readonly page?: () => EventTarget;
}

export interface AccountDeviceStoreOptions<Value> extends DeviceOptions {
  /** The last part of the storage key, as in "orbelle:user:<account>:customization:v1", or builds the whole key. */
  readonly name: string | ((accountId: string) => string);
  /** Dispatched on `window` after every write, with the account id as its detail. */
  readonly event: string;
  /** The value when nothing is stored or nobody is signed in. */
  readonly initial: Value;
  /** Converts anything found in storage to a valid value; must not throw. */
  readonly normalize: (stored: unknown) => Value;
  readonly isSame: (one: Value, other: Value) => boolean;
  /** Longer stored text is ignored. */
  readonly maxLength?: number;
  /** Reads an older version's data when nothing is stored. */
  readonly readLegacy?: (area: StorageArea, accountId: string) => unknown;
}

/** Without an account the store returns its initial value. */
export type MaybeAccount = string | null | undefined;

export interface AccountDeviceStore<Value> {
  /** Reads from storage, falling back to the cache while storage is unavailable. */
  read(accountId: string): Value;
  /** The cached value; the same reference until it changes. */
  current(accountId: MaybeAccount): Value;
  /** The base for an update: includes other windows' writes, unless this window's last write failed. */
  latest(accountId: string): Value;
  /** Always applies in this window; returns false when it could not be persisted. */
  save(accountId: string, value: Value): boolean;
  /** False while the account's latest value exists only in memory. */
  isPersistent(accountId: MaybeAccount): boolean;
  subscribe(accountId: MaybeAccount, onChange: () => void): () => void;
  /** A stable view of one account for `useStore`. */
  forAccount(accountId: MaybeAccount): ReadableStore<Value>;
}

/** A per-account setting in local storage, synced between windows, with an in-memory fallback. */
export function createAccountDeviceStore<Value>({
  name,
  event,
  initial,
  normalize,
  isSame,
  maxLength = Number.POSITIVE_INFINITY,
  readLegacy,
  storage = rootStorage,
  page = () => window,
}: AccountDeviceStoreOptions<Value>): AccountDeviceStore<Value> {
  const cache = new Map<string, Value>();
  const unpersisted = new Set<string>();
  const views = new Map<MaybeAccount, ReadableStore<Value>>();
  const keyFor = typeof name === "string" ? (accountId: string) => accountKey(accountId, `${name}:v1`) : name;

  const load = (accountId: string): Value | undefined => {
    try {
      const area = storage();
      if (!area) return undefined;
      const text = area.getItem(keyFor(accountId));
      if (text === null) return normalize(readLegacy?.(area, accountId));
      return normalize(text.length > maxLength ? undefined : tryParseJson(text));
    } catch {
      return undefined;
    }
  };

  const store: AccountDeviceStore<Value> = {
    read(accountId) {
      const last = cache.get(accountId);
      const value = load(accountId);
      if (value === undefined) return last ?? initial;
      if (last !== undefined && isSame(last, value)) return last;
      cache.set(accountId, value);
      return value;
    },

    current: accountId => (accountId ? (cache.get(accountId) ?? store.read(accountId)) : initial),

    latest: accountId => (unpersisted.has(accountId) ? store.current(accountId) : store.read(accountId)),

    save(accountId, value) {
      cache.set(accountId, value);
      try {
        const area = storage();
        if (!area) throw new Error("There is no storage.");
        area.setItem(keyFor(accountId), JSON.stringify(value));
        unpersisted.delete(accountId);
      } catch {
        unpersisted.add(accountId);
      }
      page().dispatchEvent(new CustomEvent(event, {detail: accountId}));
      return !unpersisted.has(accountId);
    },

    isPersistent: accountId => !accountId || !unpersisted.has(accountId),

    subscribe(accountId, onChange) {
      if (accountId && !unpersisted.has(accountId)) store.read(accountId);
      const changedHere = (change: Event) => {
        if (eventDetail(change) === accountId) onChange();
      };
      const changedElsewhere = (change: Event) => {
        if (!("key" in change && "storageArea" in change)) return;
        const {key, storageArea} = change;
        // `key` is null when the whole storage was cleared.
        if (!accountId || (key !== null && key !== keyFor(accountId)) || storageArea !== storage()) return;
        unpersisted.delete(accountId);
        cache.delete(accountId);
        onChange();
      };
      const target = page();
      target.addEventListener(event, changedHere);
      target.addEventListener("storage", changedElsewhere);
      return () => {
        target.removeEventListener(event, changedHere);
        target.removeEventListener("storage", changedElsewhere);
      };
    },

    forAccount(accountId) {
      const view = views.get(accountId) ?? {
        get: () => store.current(accountId),
        subscribe: (listener: () => void) => store.subscribe(accountId, listener),
      };
      views.set(accountId, view);
      return view;
    },
  };
  return store;
}
