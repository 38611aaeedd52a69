/** The part of a web storage area that the renderer uses. */
export type StorageArea = Pick<Storage, "getItem" | "setItem" | "removeItem">;

/** Looked up on every call: a browser may deny access and allow it later. */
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

/** Returns undefined if the value is missing or unreadable. */
function readJson(area: StorageArea | undefined, key: string): unknown {
  try {
    return JSON.parse(area?.getItem(key) ?? "");
  } catch {
    return undefined;
  }
}

export const readLocalJson = (key: string): unknown => readJson(localArea(), key);
export const readSessionJson = (key: string): unknown => readJson(sessionArea(), key);

/** A snapshot, so that entries can be removed while iterating. Empty if the area is unreadable. */
export function keysWithPrefix(area: Storage, prefix: string): string[] {
  try {
    return Array.from({length: area.length}, (_, index) => area.key(index) ?? "").filter(key =>
      key.startsWith(prefix),
    );
  } catch {
    return [];
  }
}

export function writeSessionJson(key: string, value: unknown): void {
  try {
    sessionArea()?.setItem(key, JSON.stringify(value));
  } catch {
    // Callers hold the value in memory too, so it is only lost on reload.
  }
}

export interface FallbackStorage {
  getItem(key: string): string | null;
  /** Returns false if the value is only kept in memory. */
  setItem(key: string, value: string): boolean;
  removeItem(key: string): void;
}

/** Wraps a storage area and falls back to memory when a write fails. */
export function createFallbackStorage(area: () => StorageArea | undefined): FallbackStorage {
  const inMemory = new Map<string, string>();

  const attempt = <T>(use: (storage: StorageArea) => T): T | undefined => {
    try {
      const storage = area();
      return storage && use(storage);
    } catch {
      return undefined;
    }
  };

  return {
    getItem: key => attempt(storage => storage.getItem(key)) ?? inMemory.get(key) ?? null,

    setItem(key, value) {
      const written = attempt(storage => {
        storage.setItem(key, value);
        return true;
      });
      if (written) {
        inMemory.delete(key);
        return true;
      }
      inMemory.set(key, value);
      // Remove the stale value, which would shadow the new one. Removal works even over quota.
      attempt(storage => storage.removeItem(key));
      return false;
    },

    removeItem(key) {
      inMemory.delete(key);
      attempt(storage => storage.removeItem(key));
    },
  };
}
