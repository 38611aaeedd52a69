import {rootStorage} from "./web-storage.ts";

const SIGNED_OUT = "signed-out";
const ACCOUNT_PREFIX = "user:";

interface PreferencesOptions {
  readonly storage?: () => Storage | undefined;
}

/** Small values that each account keeps on this device. Nothing here fails: without storage, defaults hold. */
export function createPreferences({storage = rootStorage}: PreferencesOptions = {}) {
  let scope = SIGNED_OUT;
  const keyFor = (name: string) => `orbelle:${scope}:${name}`;

  const quietly = (use: (area: Storage) => void) => {
    try {
      const area = storage();
      if (area) use(area);
    } catch {
      // A preference that cannot be kept is not worth an interruption.
    }
  };

  /** The value kept under the name, or the fallback: also when the check refuses what is there. */
  function stored<T>(name: string, fallback: T, isValid: (value: unknown) => value is T): T;
  function stored(name: string, fallback?: unknown): unknown;
  function stored(name: string, fallback: unknown = null, isValid?: (value: unknown) => boolean): unknown {
    let value: unknown = null;
    quietly(area => {
      value = JSON.parse(area.getItem(keyFor(name)) ?? "null");
    });
    return value === null || isValid?.(value) === false ? fallback : value;
  }

  return {
    stored,

    persist(name: string, value: unknown): void {
      quietly(area => area.setItem(keyFor(name), JSON.stringify(value)));
    },

    forget(name: string): void {
      quietly(area => area.removeItem(keyFor(name)));
    },

    /** Whose preferences are meant from now on. Without an account they last until the next start. */
    setPreferenceScope(accountId: string | null): void {
      scope = accountId === null ? SIGNED_OUT : ACCOUNT_PREFIX + accountId;
    },

    getPreferenceAccountId: (): string | null =>
      scope === SIGNED_OUT ? null : scope.slice(ACCOUNT_PREFIX.length),

    /** Clears what belongs to no account, which includes the keys of former versions. */
    removeLegacySessions(): void {
      quietly(area => {
        const keys = Array.from({length: area.length}, (_, index) => area.key(index));
        for (const key of keys)
          if (key?.startsWith("orbelle:") && !key.startsWith(`orbelle:${ACCOUNT_PREFIX}`))
            area.removeItem(key);
      });
    },
  };
}

export const {stored, persist, forget, setPreferenceScope, getPreferenceAccountId, removeLegacySessions} =
  createPreferences();
