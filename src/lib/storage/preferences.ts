import {keysWithPrefix, rootStorage} from "./web-storage.ts";

const SIGNED_OUT = "signed-out";
const ACCOUNT_PREFIX = "user:";

/** The local storage key of an account's preference, for code that cannot use the current scope. */
export const accountKey = (accountId: string, name: string): string =>
  `orbelle:${ACCOUNT_PREFIX}${accountId}:${name}`;

interface PreferencesOptions {
  readonly storage?: () => Storage | undefined;
}

/** Per-account values in local storage. Never throws: without storage, reads return their fallback. */
export function createPreferences({storage = rootStorage}: PreferencesOptions = {}) {
  let scope = SIGNED_OUT;
  const keyFor = (name: string) => `orbelle:${scope}:${name}`;

  const withStorage = (use: (area: Storage) => void) => {
    try {
      const area = storage();
      if (area) use(area);
    } catch {
      // Losing a preference is not worth an error message.
    }
  };

  /** Returns the stored value, or the fallback if it is missing or invalid. */
  function stored<T>(name: string, fallback: T, isValid: (value: unknown) => value is T): T;
  function stored(name: string, fallback?: unknown): unknown;
  function stored(name: string, fallback: unknown = null, isValid?: (value: unknown) => boolean): unknown {
    let value: unknown = null;
    withStorage(area => {
      value = JSON.parse(area.getItem(keyFor(name)) ?? "null");
    });
    return value === null || isValid?.(value) === false ? fallback : value;
  }

  return {
    stored,

    persist(name: string, value: unknown): void {
      withStorage(area => area.setItem(keyFor(name), JSON.stringify(value)));
    },

    forget(name: string): void {
      withStorage(area => area.removeItem(keyFor(name)));
    },

    /** Selects the account. Signed-out preferences are cleared at the next start. */
    setPreferenceScope(accountId: string | null): void {
      scope = accountId === null ? SIGNED_OUT : ACCOUNT_PREFIX + accountId;
    },

    getPreferenceAccountId: (): string | null =>
      scope === SIGNED_OUT ? null : scope.slice(ACCOUNT_PREFIX.length),

    /** Removes every key that is not scoped to an account, including those of older versions. */
    removeLegacySessions(): void {
      withStorage(area => {
        for (const key of keysWithPrefix(area, "orbelle:"))
          if (!key.startsWith(`orbelle:${ACCOUNT_PREFIX}`)) area.removeItem(key);
      });
    },
  };
}

export const {stored, persist, forget, setPreferenceScope, getPreferenceAccountId, removeLegacySessions} =
  createPreferences();
