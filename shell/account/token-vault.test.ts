/*
 * Tests the token vault on real files with a fake key store. `open` creates a new vault on the
 * same file, so reading through a second vault shows what reached the disk, while the vault that
 * stored a value can answer from memory. Changing the fake store between calls imitates missing,
 * late or failing encryption.
 */
import {existsSync, readdirSync, readFileSync, statSync, writeFileSync} from "node:fs";
import {join} from "node:path";
import {expect, test} from "vitest";
import {testFolder} from "../files/testing/temporary-folder.ts";
import {createTestSafeStorage} from "./testing/fake-safe-storage.ts";
import {createTokenVault} from "./token-vault.ts";

function setUp() {
  const directory = join(testFolder(), "user-data");
  const safeStorage = createTestSafeStorage();
  // The platform is fixed, so the Linux check for `basic_text` applies on whatever machine runs
  // the tests.
  const open = (serviceUrl = "https://a.example") =>
    createTokenVault({safeStorage, directory, serviceUrl, platform: "linux"});
  return {directory, safeStorage, open, file: join(directory, "account-session.enc")};
}

test("a value is persisted per service, encrypted and private", () => {
  const {directory, open, file} = setUp();
  expect(open().get()).toBeNull();
  expect(open().set("first-token")).toEqual({persistent: true});
  expect(open().set("x".repeat(4096))).toEqual({persistent: true});
  expect(open().get()).toBe("x".repeat(4096));
  // The file can be decrypted here, but its record names another service, so it reads as null.
  expect(open("https://b.example").get()).toBeNull();
  expect(readFileSync(file, "utf8")).not.toContain("xxxx");
  // The mask drops the file type bits; what remains must be read and write for the owner alone.
  expect(statSync(file).mode & 0o777).toBe(0o600);
  expect(readdirSync(directory)).toEqual(["account-session.enc"]);
  expect(open().set(null)).toEqual({persistent: true});
  expect(existsSync(file)).toBe(false);
});

// `short77` has seven characters, one below the minimum, and 4097 is one above the maximum. The
// last value has eight digits but is a number, not a string.
test.each([
  "7 chars",
  "short77",
  "has a space",
  "tab\tinside",
  "ünicode-token",
  "x".repeat(4097),
  undefined,
  12345678,
])("%s is rejected and changes nothing", value => {
  const {open} = setUp();
  const vault = open();
  vault.set("good-token");
  expect(() => vault.set(value)).toThrow("Invalid account session");
  expect(vault.get()).toBe("good-token");
});

test("without real encryption the value is kept in memory and the earlier one is deleted", () => {
  const {open, safeStorage, file} = setUp();
  open().set("earlier-token");
  // With this backend Electron on Linux has no key store to protect the key, so the vault treats
  // it as no encryption.
  safeStorage.backend = "basic_text";
  const vault = open();
  expect(vault.set("memory-token")).toEqual({persistent: false});
  expect(vault.get()).toBe("memory-token");
  expect(existsSync(file)).toBe(false);
  // A new vault does not share the first one's memory, so the value ends with the vault that held
  // it.
  expect(open().get()).toBeNull();
});

test("a failed write keeps the value in memory and deletes the previous account's token", () => {
  const {open, safeStorage, file} = setUp();
  const vault = open();
  vault.set("earlier-token");
  // Encryption reports itself as available but fails in use, which takes the vault through its
  // error path.
  safeStorage.encryptString = () => {
    throw new Error("the key store is locked");
  };
  expect(vault.set("memory-token")).toEqual({persistent: false});
  expect(vault.get()).toBe("memory-token");
  expect(existsSync(file)).toBe(false);
});

test("retries when safeStorage was unavailable before Electron was ready", () => {
  const {open, safeStorage} = setUp();
  open().set("stored-token");
  const vault = open();
  safeStorage.available = false;
  // This null must not be cached, or the read below would not get as far as the file.
  expect(vault.get()).toBeNull();
  safeStorage.available = true;
  expect(vault.get()).toBe("stored-token");
});

test("a corrupt file reads as empty, and an interrupted write is harmless", () => {
  const {open, file} = setUp();
  open().set("stored-token");
  // Stands for a write that stopped before replacing the real file, the only one `get` reads.
  writeFileSync(`${file}.tmp`, "half a record");
  expect(open().get()).toBe("stored-token");
  expect(open().set("newer-token")).toEqual({persistent: true});
  writeFileSync(file, "damaged");
  expect(open().get()).toBeNull();
});

test("only plain vault names are accepted", () => {
  const {directory, safeStorage} = setUp();
  const options = {safeStorage, directory, serviceUrl: "https://a.example"};
  // The name is joined to the folder path, so `../` would lead out of it.
  expect(() => createTokenVault({...options, filename: "../other.enc"})).toThrow("Invalid vault filename");
});
