import type {TokenPersistence} from "#shared/bridge/account.ts";
import {bridge, type ShellBridge} from "../bridge.ts";
import {createFallbackStorage, rootStorage, type StorageArea, sessionArea} from "../storage/web-storage.ts";
import {announceSessionExpired} from "./session-expired.ts";

export const ACCOUNT_TOKEN_KEY = "lumora:v2:account-token";
/** Where a former version kept the token, for one tab alone. */
const EARLIER_TOKEN_KEY = "orbelle:account-token";

type TokenListener = (token: string | null) => void;

/** What a storage event tells. */
export interface StorageChange {
  readonly key: string | null;
  readonly newValue: string | null;
  readonly storageArea: StorageArea | null;
}

interface AccountTokenOptions {
  readonly shell?: () => ShellBridge | undefined;
  readonly local?: () => StorageArea | undefined;
  readonly session?: () => StorageArea | undefined;
  /** Tells of changes that other tabs make. */
  readonly onStorageChange?: (listener: (change: StorageChange) => void) => void;
  readonly onExpired?: () => void;
}

/**
 * The account token of this window. In the desktop program the shell's vault keeps it and brings the windows into
 * line; in a browser it lives in web storage, and tabs follow each other's sign-ins and sign-outs.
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
  let movedEarlierToken = false;
  let following = false;

  const takeEarlierToken = (): string | null => {
    movedEarlierToken = true;
    try {
      const area = session();
      const token = area?.getItem(EARLIER_TOKEN_KEY) ?? null;
      area?.removeItem(EARLIER_TOKEN_KEY);
      return token;
    } catch {
      return null;
    }
  };

  const readStored = (): string | null => {
    const earlier = movedEarlierToken ? null : takeEarlierToken();
    const token = storage.getItem(ACCOUNT_TOKEN_KEY) || null;
    if (!token && earlier) storage.setItem(ACCOUNT_TOKEN_KEY, earlier);
    return token ?? earlier;
  };

  const followChange = (change: StorageChange) => {
    if (change.key !== null && change.key !== ACCOUNT_TOKEN_KEY) return;
    if (!change.storageArea || change.storageArea !== local()) return;
    const token = (change.key !== null && change.newValue) || null;
    // A tab that is signed in does not follow another one into another account.
    if (token === current || (token && current)) return;
    current = token;
    if (!token) onExpired();
    for (const listener of [...listeners]) listener(token);
  };

  const followOtherTabs = () => {
    if (following || shell()) return;
    following = true;
    onStorageChange(followChange);
  };

  const saveAccountToken = async (token: string | null): Promise<TokenPersistence> => {
    current = token;
    const desktop = shell();
    if (desktop) return (await desktop.setAccountToken?.(token)) ?? {persistent: false};
    followOtherTabs();
    takeEarlierToken();
    if (token) return {persistent: storage.setItem(ACCOUNT_TOKEN_KEY, token)};
    storage.removeItem(ACCOUNT_TOKEN_KEY);
    return {persistent: true};
  };

  return {
    getAccountToken: (): string | null => current,

    /** Makes a token the current one without storing it. */
    setMemoryAccountToken(token: string | null): void {
      current = token;
    },

    async loadAccountToken(): Promise<string | null> {
      const desktop = shell();
      if (desktop) return (await desktop.getAccountToken?.()) ?? null;
      followOtherTabs();
      return readStored();
    },

    /** Makes a token the current one and stores it; null signs out. A refusal of the shell fails the call. */
    saveAccountToken,

    /** Tells of sign-ins and sign-outs in other tabs of the browser. */
    onAccountTokenChange(listener: TokenListener): () => void {
      followOtherTabs();
      listeners.add(listener);
      return () => listeners.delete(listener);
    },

    /** Forgets a token that the service refused, and nothing newer: another window may have signed in since. */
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
        // Signing out below clears the same token by the older road.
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
