import {shallowEqual, useStore} from "../state/use-store.ts";
import {
  createAccountDeviceStore,
  type DeviceOptions,
  type MaybeAccount,
} from "../storage/account-device-store.ts";
import {isAvatarNumber} from "./avatar-numbers.ts";

export const FAVORITE_AVATARS_MAX = 24;
export const FAVORITE_AVATARS_EVENT = "lumora:favorite-tobbles";

export type FavoriteOutcome = "invalid" | "full" | "unchanged" | "added" | "removed";
export type FavoriteChange = {
  outcome: FavoriteOutcome;
  /** False while the account's favourites exist only in memory. */
  persistent: boolean;
};

const NONE: readonly number[] = Object.freeze([]);

/** Keeps the valid numbers in order, without duplicates, up to the limit. */
export function normalizeFavoriteAvatars(value: unknown): readonly number[] {
  if (!Array.isArray(value)) return NONE;
  const numbers = [...new Set(value.filter(isAvatarNumber))].slice(0, FAVORITE_AVATARS_MAX);
  return numbers.length > 0 ? Object.freeze(numbers) : NONE;
}

/** The tobbles that an account shortlisted on this device, oldest first. */
export function createFavoriteAvatars(device: DeviceOptions = {}) {
  const store = createAccountDeviceStore<readonly number[]>({
    name: "favorite-tobbles",
    event: FAVORITE_AVATARS_EVENT,
    initial: NONE,
    normalize: normalizeFavoriteAvatars,
    isSame: shallowEqual,
    maxLength: 4096,
    ...device,
  });

  return {
    store,

    setFavoriteAvatar(accountId: MaybeAccount, number: number, favorite: boolean): FavoriteChange {
      const unchanged = (outcome: FavoriteOutcome) => ({outcome, persistent: store.isPersistent(accountId)});
      if (!accountId || !isAvatarNumber(number)) return unchanged("invalid");
      const before = store.latest(accountId);
      const listed = before.includes(number);
      if (favorite && !listed && before.length >= FAVORITE_AVATARS_MAX) return unchanged("full");
      const outcome = favorite === listed ? "unchanged" : favorite ? "added" : "removed";
      const after = before.filter(other => other !== number || favorite);
      if (outcome === "added") after.push(number);
      return {outcome, persistent: store.save(accountId, normalizeFavoriteAvatars(after))};
    },
  };
}

const favorites = createFavoriteAvatars();

export const {setFavoriteAvatar} = favorites;

export function useFavoriteAvatars(accountId: MaybeAccount): readonly number[] {
  return useStore(favorites.store.forAccount(accountId));
}
