import {createCipheriv, createDecipheriv, createHash, randomBytes} from "node:crypto";
import type {SafeStorage} from "electron";
import {fakeApi} from "../fake-api.ts";

/**
 * Electron's `safeStorage`. Without a passphrase it behaves like Linux without a keyring, which the app must not
 * trust. With one, data can be decrypted by any run that uses the same passphrase.
 */
export function createSafeStorage(passphrase: string | undefined, isReady: () => boolean): SafeStorage {
  const available = () => isReady() && passphrase !== undefined;
  const key = () => {
    if (!available()) throw new Error("Encryption is not available.");
    return createHash("sha256").update(`${passphrase}`).digest();
  };
  return fakeApi<SafeStorage>("safeStorage", {
    isEncryptionAvailable: available,
    getSelectedStorageBackend: () =>
      !isReady() ? "unknown" : passphrase === undefined ? "basic_text" : "gnome_libsecret",
    encryptString: text => {
      const nonce = randomBytes(12);
      const cipher = createCipheriv("aes-256-gcm", key(), nonce);
      const encrypted = Buffer.concat([cipher.update(text, "utf8"), cipher.final()]);
      return Buffer.concat([nonce, cipher.getAuthTag(), encrypted]);
    },
    decryptString: encrypted => {
      const decipher = createDecipheriv("aes-256-gcm", key(), encrypted.subarray(0, 12));
      decipher.setAuthTag(encrypted.subarray(12, 28));
      return Buffer.concat([decipher.update(encrypted.subarray(28)), decipher.final()]).toString("utf8");
    },
  });
}
