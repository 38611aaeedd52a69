/** The part of a web storage area that the program uses. */
export type StorageArea = Pick<Storage, "getItem" | "setItem" | "removeItem">;

/** The page's local storage, asked for anew: a browser may refuse it and allow it later. */
function localArea(): Storage | undefined {
  try {
    return globalThis.localStorage ?? undefined;
  } catch {
    return undefined;
  }
}

export {localArea as importStorage, localArea as rootStorage, localArea as syncStorage};

export function sessionArea(): Storage | undefined {
  try {
    return globalThis.sessionStorage ?? undefined;
  } catch {
    return undefined;
  }
}

export interface FallbackStorage {
  getItem(key: string): string | null;
  /** False when the value lives only as long as this page. */
  setItem(key: string, value: string): boolean;
  removeItem(key: string): void;
}

/** A storage area that keeps in memory what the real one refuses. */
export function createFallbackStorage(area: () => StorageArea | undefined): FallbackStorage {
  const refused = new Map<string, string>();

  const attempt = <T>(use: (storage: StorageArea) => T): T | undefined => {
    try {
      const storage = area();
      return storage && use(storage);
    } catch {
      return undefined;
    }
  };

  return {
    getItem: key => attempt(storage => storage.getItem(key)) ?? refused.get(key) ?? null,

    setItem(key, value) {
      const written = attempt(storage => {
        storage.setItem(key, value);
        return true;
      });
      if (written) {
        refused.delete(key);
        return true;
      }
      refused.set(key, value);
      // A full storage still holds the former value, which would win over the new one. Removing works when full.
      attempt(storage => storage.removeItem(key));
      return false;
    },

    removeItem(key) {
      refused.delete(key);
      attempt(storage => storage.removeItem(key));
    },
  };
}
