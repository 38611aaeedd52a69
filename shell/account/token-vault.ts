import {readFileSync, rmSync} from "node:fs";
import {join} from "node:path";
import type {TokenPersistence} from "#shared/bridge/account.ts";
import {fieldOf} from "#shared/service/fields.ts";
import type {SafeStorage} from "../electron-types.ts";
import {replacePrivateFileSync} from "../files/private-files.ts";

/** 8 to 4096 printable characters without spaces. */
export const isToken = (value: unknown): value is string =>
  typeof value === "string" && /^[\x21-\x7e]{8,4096}$/.test(value);

export interface TokenVaultOptions {
  /** May be unavailable until Electron is ready. */
  readonly safeStorage: Pick<
    SafeStorage,
    "isEncryptionAvailable" | "encryptString" | "decryptString" | "getSelectedStorageBackend"
  >;
  readonly directory: string;
  /** A value stored for a different service reads as null. */
  readonly serviceUrl: string;
  readonly platform?: string;
  readonly filename?: string;
}

export type TokenVault = ReturnType<typeof createTokenVault>;

/**
 * Stores one secret in a file encrypted with Electron's `safeStorage`, and in memory, so that sign-in still
 * works for the running process where the OS offers no encryption.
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
      const record: unknown = JSON.parse(safeStorage.decryptString(readFileSync(file)));
      const token = fieldOf(record, "token");
      const ours = fieldOf(record, "version") === 1 && fieldOf(record, "serviceUrl") === serviceUrl;
      return ours && isToken(token) ? token : null;
    } catch {
      // The file is missing or corrupt, or the OS key changed: the user signs in again.
      return null;
    }
  }

  return {
    get(): string | null {
      if (cached !== undefined) return cached;
      // Electron may not be ready yet, so do not cache this result.
      if (!canEncrypt()) return null;
      cached = read();
      return cached;
    },

    /** Stores a value; null clears it. */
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
        // Reported through `persistent`. The file belongs to a previous account and is removed below.
      }
      return {persistent: forget() && value === null};
    },
  };

  /** Deletes the stored value. Returns false on failure. */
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
