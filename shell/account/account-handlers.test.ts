/*
 * Exercises the account IPC handlers from one of two open windows and checks what happens to the
 * stored token and to both windows. Requests go through a fake bridge to the registered handlers,
 * so the order of window preparation, cleanup and vault update is tested as a whole. The tests
 * then read the vault, the `destroyed` flags and the list of loaded URLs, in which a repeated
 * entry means a reload.
 */
import {expect, onTestFinished, test, vi} from "vitest";
import {createFakeBridge} from "../bridge/testing/fake-bridge.ts";
import {testFolder} from "../files/testing/temporary-folder.ts";
import {openFakeWindows, settled} from "../windows/testing/fake-windows.ts";
import {openAccount} from "./account.ts";
import {registerAccountHandlers} from "./account-handlers.ts";
import {createTestSafeStorage} from "./testing/fake-safe-storage.ts";

/** Two windows with the real vault, transition and window registry. */
async function setUp() {
  const app = openFakeWindows();
  onTestFinished(app[Symbol.dispose]);
  const cleanup = vi.fn(async () => {});
  const account = openAccount({
    safeStorage: createTestSafeStorage(),
    userData: testFolder(),
    serviceUrl: "https://a.example",
    cleanup,
  });
  const {vault} = account;
  // Stored before any window opens, so each test starts signed in with this token.
  vault.set("first-account");
  const onAccountChanged = vi.fn();
  const {handlers, invoke} = createFakeBridge();
  registerAccountHandlers({
    bridge: handlers,
    windows: app.windows,
    account,
    onAccountChanged,
  });
  const other = await app.open("a");
  const window = await app.open("b");
  // Sends each request from window "b", which makes "a" the "other" window throughout. The channel
  // type comes from `invoke`, so an unknown channel name does not compile.
  const request = (...[channel, ...args]: [Parameters<typeof invoke>[1], ...unknown[]]) =>
    invoke(window.webContents, channel, args);
  return {app, account, vault, cleanup, onAccountChanged, other, window, request, invoke};
}

test("switching accounts closes the other windows after their work and the desktop work have stopped", async () => {
  const {vault, cleanup, onAccountChanged, other, window, request} = await setUp();
  cleanup.mockImplementation(async () => {
    // Checked inside the cleanup to pin the order: "a" has passed both phases while the vault
    // still holds the old token. A failed expectation rejects the cleanup, so the second token is
    // not committed and the test fails.
    expect(other.webContents.phases()).toEqual(["account guard", "account finish"]);
    expect(vault.get()).toBe("first-account");
  });
  expect(await request("kivo:account:set", "second-account")).toEqual({persistent: true});
  expect([vault.get(), other.destroyed, window.destroyed]).toEqual(["second-account", true, false]);
  expect(onAccountChanged).toHaveBeenCalledTimes(1);
});

test("setting the same account closes nothing and releases held windows", async () => {
  const {other, request} = await setUp();
  expect(await request("kivo:account:prepare-change")).toEqual({ok: true});
  // The token equals the stored one and no change is pending, so the handler cancels the
  // preparation instead of starting a change.
  expect(await request("kivo:account:set", "first-account")).toEqual({persistent: true});
  await settled();
  expect([other.destroyed, other.urls]).toEqual([false, ["a", "a"]]);
});

test("a failed change keeps the account and reloads the other windows", async () => {
  const {vault, cleanup, other, request} = await setUp();
  await expect(request("kivo:account:set", "no token")).rejects.toThrow("Invalid account session");
  cleanup.mockRejectedValueOnce(new Error("Desktop operation cleanup could not be confirmed."));
  await expect(request("kivo:account:set", null)).rejects.toThrow("cleanup could not be confirmed");
  await settled();
  // Three loads of "a": the first on opening, then one reload after each of the two failed
  // changes.
  expect([vault.get(), other.urls]).toEqual(["first-account", ["a", "a", "a"]]);

  other.webContents.edits = "kept";
  await expect(request("kivo:account:set", null)).rejects.toThrow(
    "Finish or discard your unsaved edits in the other window first.",
  );
  // Unsaved edits make `set` reject, but `prepare-change` reports them as a value, so its caller
  // has to look at `ok`.
  expect(await request("kivo:account:prepare-change")).toEqual({ok: false});
  expect([vault.get(), other.destroyed]).toEqual(["first-account", false]);
});

test("expiry clears only the matching token", async () => {
  const {vault, other, window, request} = await setUp();
  // The handler itself refuses the empty token, the one of 16,385 characters (one over the limit)
  // and the missing one. Only "older-account" gets as far as the comparison with the vault.
  for (const token of ["older-account", "", "x".repeat(16_385), undefined])
    expect(await request("kivo:account:expire", token)).toBe(false);
  expect([vault.get(), other.destroyed]).toEqual(["first-account", false]);
  expect(await request("kivo:account:expire", "first-account")).toBe(true);
  expect([vault.get(), other.destroyed, window.destroyed]).toEqual([null, true, false]);
});

test("the account cannot change during a quit", async () => {
  const {app, request} = await setUp();
  await app.windows.quit();
  await expect(request("kivo:account:set", null)).rejects.toThrow("Lumora is quitting.");
  expect(await request("kivo:account:prepare-change")).toEqual({ok: false});
});

test("a test account takes over the lead window and closes the others", async () => {
  const {app, account, vault, other, window} = await setUp();
  await account.applyTestSession(app.windows, {token: "test-identity", user: {}});
  await settled();
  // "b" stays open and is loaded a second time under the new identity.
  expect([vault.get(), other.destroyed, window.urls]).toEqual(["test-identity", true, ["b", "b"]]);
});
