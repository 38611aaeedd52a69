import type {SafeStorage} from "#shell/electron-types.ts";

const scramble = (bytes: Uint8Array) => Buffer.from(bytes.map(byte => byte ^ 0x5a));

/** A fake of Electron's `safeStorage` that obfuscates values and can be made unavailable. */
export function createTestSafeStorage() {
  const store = {
    available: true,
    backend: "gnome_libsecret" as ReturnType<SafeStorage["getSelectedStorageBackend"]>,
    isEncryptionAvailable: () => store.available,
    getSelectedStorageBackend: () => store.backend,
    encryptString: (text: string) => scramble(Buffer.from(text)),
    decryptString: (bytes: Buffer) => scramble(bytes).toString(),
  };
  return store;
}
