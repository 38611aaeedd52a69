import {rootStorage, type StorageArea} from "../storage/web-storage.ts";

export interface AccountDeviceStoreOptions<Value> {
  /** The last part of the storage key, as in "orbelle:user:<account>:customization:v1". */
  readonly name: string;
  /** Fired on the window after every write, with the account's id as its detail. */
  readonly event: string;
  /** What an account without a stored value has, and what nobody has who is signed out. */
  readonly initial: Value;
  /** Makes a value of anything that was stored; never fails. */
  readonly normalize: (stored: unknown) => Value;
  readonly isSame: (one: Value, other: Value) => boolean;
  /** A longer text than this is not read. */
  readonly longestText?: number;
  /** Asked when nothing is stored, for what a former version kept elsewhere. */
  readonly readFormer?: (area: StorageArea, accountId: string) => unknown;
  readonly storage?: () => StorageArea | undefined;
  readonly page?: () => EventTarget;
}

/** Without an account there is nothing to keep: the initial value holds. */
export type MaybeAccount = string | null | undefined;

export interface AccountDeviceStore<Value> {
  /** The value as storage has it now, or the last one known while storage cannot be read. */
  read(accountId: string): Value;
  /** The last value known; the same object while nothing changed. */
  current(accountId: MaybeAccount): Value;
  /** Where a change starts from: another window's writes count, unless this window could not write its own. */
  latest(accountId: string): Value;
  /** Takes effect in this window in any case; false when it could not be stored. */
  save(accountId: string, value: Value): boolean;
  /** False while the last value of the account lives in this window only. */
  isPersistent(accountId: MaybeAccount): boolean;
  subscribe(accountId: MaybeAccount, onChange: () => void): () => void;
}

/** A value that each account keeps on this device, in step between windows, and in memory where storage fails. */
export function createAccountDeviceStore<Value>({
  name,
  event,
  initial,
  normalize,
  isSame,
  longestText = Number.POSITIVE_INFINITY,
  readFormer,
  storage = rootStorage,
  page = () => window,
}: AccountDeviceStoreOptions<Value>): AccountDeviceStore<Value> {
  const known = new Map<string, Value>();
  const unwritten = new Set<string>();
  const keyFor = (accountId: string) => `orbelle:user:${accountId}:${name}:v1`;

  const load = (accountId: string): Value | undefined => {
    try {
      const area = storage();
      if (!area) return undefined;
      const text = area.getItem(keyFor(accountId));
      if (text === null) return normalize(readFormer?.(area, accountId));
      return normalize(text.length > longestText ? undefined : parsed(text));
    } catch {
      return undefined;
    }
  };

  const store: AccountDeviceStore<Value> = {
    read(accountId) {
      const last = known.get(accountId);
      const value = load(accountId);
      if (value === undefined) return last ?? initial;
      if (last !== undefined && isSame(last, value)) return last;
      known.set(accountId, value);
      return value;
    },

    current: accountId => (accountId ? (known.get(accountId) ?? store.read(accountId)) : initial),

    latest: accountId => (unwritten.has(accountId) ? store.current(accountId) : store.read(accountId)),

    save(accountId, value) {
      known.set(accountId, value);
      try {
        const area = storage();
        if (!area) throw new Error("There is no storage.");
        area.setItem(keyFor(accountId), JSON.stringify(value));
        unwritten.delete(accountId);
      } catch {
        unwritten.add(accountId);
      }
      page().dispatchEvent(new CustomEvent(event, {detail: accountId}));
      return !unwritten.has(accountId);
    },

    isPersistent: accountId => !accountId || !unwritten.has(accountId),

    subscribe(accountId, onChange) {
      if (accountId && !unwritten.has(accountId)) store.read(accountId);
      const changedHere = (change: Event) => {
        if (change instanceof CustomEvent && change.detail === accountId) onChange();
      };
      const changedElsewhere = (change: Event) => {
        const {key, storageArea} = change as StorageEvent;
        // Clearing the whole storage sends no key.
        if (!accountId || (key !== null && key !== keyFor(accountId)) || storageArea !== storage()) return;
        unwritten.delete(accountId);
        known.delete(accountId);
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
  };
  return store;
}

/** Nothing, when the text is no JSON. */
export function parsed(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}
