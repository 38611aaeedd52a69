/*
 * Keeps how often each account has caught each swimmer, in a store on the device. Stored data
 * passes through normalizeFishCollection, which drops what it cannot use. recordFishCatch reads
 * the counts, raises one and saves a new frozen object, while useFishCollection gives components
 * the counts of one account.
 */
import {isNonArrayObject} from "#shared/service/fields.ts";
import {shallowEqual, useStore} from "../state/use-store.ts";
import {createAccountDeviceStore, type MaybeAccount} from "../storage/account-device-store.ts";

const FISH_COLLECTION_EVENT = "lumora:fish-collection";
const FISH_COUNT_MAX = 9999;
const FISH_KINDS_MAX = 200;

/** Catch counts by swimmer id. */
export type FishCounts = Readonly<Record<string, number>>;

/**
 * One shared frozen object stands for every empty result, so its identity stays the same between
 * reads.
 */
const EMPTY: FishCounts = Object.freeze({});

const isFishId = (id: string) => /^swim-[a-z0-9-]{1,60}$/.test(id);

export function normalizeFishCollection(value: unknown): FishCounts {
  if (!isNonArrayObject(value)) return EMPTY;
  // Invalid entries go before the cut to 200, so they use up no places. A count of 0 or 1.5 is
  // dropped, while 12000 becomes 9999.
  const entries = Object.entries(value)
    .filter(([id, count]) => isFishId(id) && Number.isInteger(count) && Number(count) >= 1)
    .slice(0, FISH_KINDS_MAX)
    .map(([id, count]) => [id, Math.min(Number(count), FISH_COUNT_MAX)]);
  return entries.length > 0 ? Object.freeze(Object.fromEntries(entries)) : EMPTY;
}

const collections = createAccountDeviceStore<FishCounts>({
  name: "fish-collection",
  event: FISH_COLLECTION_EVENT,
  initial: EMPTY,
  normalize: normalizeFishCollection,
  isSame: shallowEqual,
  maxLength: 16_384,
});

/** Counts one catch. Returns undefined without an account or for a malformed id. */
export function recordFishCatch(
  accountId: MaybeAccount,
  fishId: string,
): {readonly count: number; readonly persistent: boolean} | undefined {
  if (!accountId || !isFishId(fishId)) return undefined;
  // Read from storage, not the cache, to keep the catches of other windows.
  const counts = collections.read(accountId);
  // A first catch gives 0 + 1 = 1; at 9999 the count stays where it is.
  const count = Math.min((counts[fishId] ?? 0) + 1, FISH_COUNT_MAX);
  return {count, persistent: collections.save(accountId, Object.freeze({...counts, [fishId]: count}))};
}

export function useFishCollection(accountId: MaybeAccount): FishCounts {
  return useStore(collections.forAccount(accountId));
}
