import {readFileSync, rmSync} from "node:fs";
import {join} from "node:path";
import type {TokenPersistence} from "#shared/bridge/account.ts";
import type {SafeStorage} from "../electron-types.ts";
import {replacePrivateFileSync} from "../files/private-files.ts";

/** What a vault can hold: 8 to 4096 printable characters without a space. */
export const isToken = (value: unknown): value is string =>
  typeof value === "string" && /^[\x21-\x7e]{8,4096}$/.test(value);

export interface TokenVaultOptions {
  /** The system's encrypted store; it may become available only once the runtime is ready. */
  readonly safeStorage: Pick<
    SafeStorage,
    "isEncryptionAvailable" | "encryptString" | "decryptString" | "getSelectedStorageBackend"
  >;
  readonly directory: string;
  /** A value kept for another service reads as none. */
  readonly serviceUrl: string;
  readonly platform?: string;
  readonly filename?: string;
}

export type TokenVault = ReturnType<typeof createTokenVault>;

/**
 * Keeps one secret in a file that only this user's system can decrypt, and in memory, so that a sign-in works for
 * the running program even where the system offers no encryption.
 */
export function createTokenVault({
  safeStorage,
  directory,
  serviceUrl,
  platform = process.platform,
  filename = "account-session.enc",
}: TokenVaultOptions) {
  if (!/^[a-z-]+\.enc$/.test(filename)) throw new Error("Invalid vault filename");
  const file = join(directory, filename);
  const temporary = `${file}.tmp`;
  let cached: string | null | undefined;

  const canEncrypt = () =>
    safeStorage.isEncryptionAvailable() &&
    !(platform === "linux" && safeStorage.getSelectedStorageBackend() === "basic_text");

  function read(): string | null {
    try {
      const record = JSON.parse(safeStorage.decryptString(readFileSync(file)));
      const ours = record.version === 1 && record.serviceUrl === serviceUrl;
      return ours && isToken(record.token) ? record.token : null;
    } catch {
      // No file, a changed key store or a damaged file: the user signs in again.
      return null;
    }
  }

  return {
    get(): string | null {
      if (cached !== undefined) return cached;
      // The store may only wait for the runtime to be ready, so its refusal says nothing about the file.
      if (!canEncrypt()) return null;
      cached = read();
      return cached;
    },

    /** Stores a value, or forgets it for null. */
    set(value: unknown): TokenPersistence {
      if (value !== null && !isToken(value)) throw new Error("Invalid account session");
      cached = value;
      try {
        if (value !== null && canEncrypt()) {
          const record = JSON.stringify({version: 1, serviceUrl, token: value});
          rmSync(temporary, {force: true});
          replacePrivateFileSync(file, safeStorage.encryptString(record), {temporaryPath: temporary});
          return {persistent: true};
        }
      } catch {
        // Told by the answer; what stood in the file belongs to an earlier account and goes below.
      }
      return {persistent: forget() && value === null};
    },
  };

  /** Removes the stored value; false when it could not be removed. */
  function forget(): boolean {
    try {
      rmSync(temporary, {force: true});
      rmSync(file, {force: true});
      return true;
    } catch {
      return false;
    }
  }
}
