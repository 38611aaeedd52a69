import {createCipheriv, createDecipheriv, createHash, randomBytes} from "node:crypto";
import type {SafeStorage} from "electron";
import {playing} from "./playing.ts";

/**
 * The system's encrypted store. Without a phrase it is that of a Linux system without a key store, which the
 * program must not trust; with one, what was written under a phrase is read again under the same phrase.
 */
export function createSafeStorage(phrase: string | undefined, isReady: () => boolean): SafeStorage {
  const available = () => isReady() && phrase !== undefined;
  const secret = () => {
    if (!available()) throw new Error("Encryption is not available.");
    return createHash("sha256").update(`${phrase}`).digest();
  };
  return playing<SafeStorage>("safeStorage", {
    isEncryptionAvailable: available,
    getSelectedStorageBackend: () =>
      !isReady() ? "unknown" : phrase === undefined ? "basic_text" : "gnome_libsecret",
    encryptString: text => {
      const nonce = randomBytes(12);
      const cipher = createCipheriv("aes-256-gcm", secret(), nonce);
      const sealed = Buffer.concat([cipher.update(text, "utf8"), cipher.final()]);
      return Buffer.concat([nonce, cipher.getAuthTag(), sealed]);
    },
    decryptString: sealed => {
      const decipher = createDecipheriv("aes-256-gcm", secret(), sealed.subarray(0, 12));
      decipher.setAuthTag(sealed.subarray(12, 28));
      return Buffer.concat([decipher.update(sealed.subarray(28)), decipher.final()]).toString("utf8");
    },
  });
}
