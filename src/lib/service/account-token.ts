import type {TokenPersistence} from "#shared/bridge/account.ts";
import {bridge, type ShellBridge} from "../bridge.ts";
import {createFallbackStorage, rootStorage, type StorageArea, sessionArea} from "../storage/web-storage.ts";
import {announceSessionExpired} from "./session-expired.ts";

export const ACCOUNT_TOKEN_KEY = "lumora:v2:account-token";
/** Older versions kept the token in session storage under this key. */
const LEGACY_TOKEN_KEY = "orbelle:account-token";

type TokenListener = (token: string | null) => void;

/** The fields of a `StorageEvent` that are used here. */
export interface StorageChange {
  readonly key: string | null;
  readonly newValue: string | null;
  readonly storageArea: StorageArea | null;
}

interface AccountTokenOptions {
  readonly shell?: () => ShellBridge | undefined;
  readonly local?: () => StorageArea | undefined;
  readonly session?: () => StorageArea | undefined;
  /** Subscribes to storage changes made by other tabs. */
  readonly onStorageChange?: (listener: (change: StorageChange) => void) => void;
  readonly onExpired?: () => void;
}

/**
 * This window's account token. On the desktop the main process stores it in the vault and keeps windows in sync;
 * in a browser it is in local storage, and tabs mirror each other's sign-ins and sign-outs.
 */
export function createAccountToken({
  shell = bridge,
  local = rootStorage,
  session = sessionArea,
  onStorageChange = listener => window.addEventListener("storage", listener),
  onExpired = announceSessionExpired,
}: AccountTokenOptions = {}) {
  const storage = createFallbackStorage(local);
  const listeners = new Set<TokenListener>();
  let current: string | null = null;
  let hasMigrated = false;
  let isWatching = false;

  const takeLegacyToken = (): string | null => {
    hasMigrated = true;
    try {
      const area = session();
      const token = area?.getItem(LEGACY_TOKEN_KEY) ?? null;
      area?.removeItem(LEGACY_TOKEN_KEY);
      return token;
    } catch {
      return null;
    }
  };

  const readStored = (): string | null => {
    const legacy = hasMigrated ? null : takeLegacyToken();
    const token = storage.getItem(ACCOUNT_TOKEN_KEY) || null;
    if (!token && legacy) storage.setItem(ACCOUNT_TOKEN_KEY, legacy);
    return token ?? legacy;
  };

  const handleStorageChange = (change: StorageChange) => {
    if (change.key !== null && change.key !== ACCOUNT_TOKEN_KEY) return;
    if (!change.storageArea || change.storageArea !== local()) return;
    const token = (change.key !== null && change.newValue) || null;
    // A signed-in tab never switches accounts because another tab did.
    if (token === current || (token && current)) return;
    current = token;
    if (!token) onExpired();
    for (const listener of [...listeners]) listener(token);
  };

  const watchOtherTabs = () => {
    if (isWatching || shell()) return;
    isWatching = true;
    onStorageChange(handleStorageChange);
  };

  const saveAccountToken = async (token: string | null): Promise<TokenPersistence> => {
    current = token;
    const desktop = shell();
    if (desktop) return (await desktop.setAccountToken?.(token)) ?? {persistent: false};
    watchOtherTabs();
    takeLegacyToken();
    if (token) return {persistent: storage.setItem(ACCOUNT_TOKEN_KEY, token)};
    storage.removeItem(ACCOUNT_TOKEN_KEY);
    return {persistent: true};
  };

  return {
    getAccountToken: (): string | null => current,

    /** Sets the current token without persisting it. */
    setMemoryAccountToken(token: string | null): void {
      current = token;
    },

    async loadAccountToken(): Promise<string | null> {
      const desktop = shell();
      if (desktop) return (await desktop.getAccountToken?.()) ?? null;
      watchOtherTabs();
      return readStored();
    },

    /** Sets and persists the current token; null signs out. Rejects if the IPC call fails. */
    saveAccountToken,

    /** Subscribes to sign-ins and sign-outs in other browser tabs. */
    onAccountTokenChange(listener: TokenListener): () => void {
      watchOtherTabs();
      listeners.add(listener);
      return () => listeners.delete(listener);
    },

    /** Clears the stored token only if it is still this one: another window may have signed in since. */
    async expireAccountSession(token: string | null): Promise<void> {
      current = null;
      if (!token) return;
      const desktop = shell();
      if (!desktop) {
        if (readStored() === token) storage.removeItem(ACCOUNT_TOKEN_KEY);
        return;
      }
      try {
        if (desktop.expireAccountToken) {
          await desktop.expireAccountToken(token);
          return;
        }
      } catch {
        // Falls back to a plain sign-out below.
      }
      await saveAccountToken(null);
    },
  };
}

export const {
  getAccountToken,
  setMemoryAccountToken,
  loadAccountToken,
  saveAccountToken,
  onAccountTokenChange,
  expireAccountSession,
} = createAccountToken();
