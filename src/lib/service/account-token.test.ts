import {expect, test, vi} from "vitest";
import {createTestStorage} from "../storage/testing/fake-storage.ts";
import {ACCOUNT_TOKEN_KEY, createAccountToken, type StorageChange} from "./account-token.ts";

/** Simulates browser tabs: a write in one fires a storage event in the others. */
function openBrowser(entries: Readonly<Record<string, string>> = {}) {
  const local = createTestStorage(entries);
  const tabs: {announce: (change: StorageChange) => void}[] = [];

  function openTab(sessionEntries: Readonly<Record<string, string>> = {}) {
    const session = createTestStorage(sessionEntries);
    const onExpired = vi.fn();
    const self = {announce: (_change: StorageChange) => {}};
    tabs.push(self);
    const account = createAccountToken({
      shell: () => undefined,
      local: () => local.area,
      session: () => session.area,
      onStorageChange: listener => {
        self.announce = listener;
      },
      onExpired,
    });
    const changes: (string | null)[] = [];
    account.onAccountTokenChange(token => changes.push(token));
    const write = async (token: string | null) => {
      const result = await account.saveAccountToken(token);
      const change = {key: ACCOUNT_TOKEN_KEY, newValue: token, storageArea: local.area};
      for (const tab of tabs) if (tab !== self) tab.announce(change);
      return result;
    };
    return {...account, write, onExpired, changes, session};
  }
  const announce = (change: StorageChange) => {
    for (const tab of tabs) tab.announce(change);
  };
  return {local, openTab, announce};
}

test("tabs mirror sign-in and sign-out, but never switch accounts", async () => {
  const {openTab, announce, local} = openBrowser();
  const [first, second] = [openTab(), openTab()];

  expect(await first.write("token-a")).toEqual({persistent: true});
  expect(second.getAccountToken()).toBe("token-a");
  expect(second.changes).toEqual(["token-a"]);

  await second.write("token-b");
  expect(first.getAccountToken()).toBe("token-a");

  announce({key: null, newValue: null, storageArea: null});
  announce({key: "another", newValue: null, storageArea: local.area});
  expect(first.getAccountToken()).toBe("token-a");
  announce({key: null, newValue: null, storageArea: local.area});
  expect(first.getAccountToken()).toBeNull();
  expect(first.onExpired).toHaveBeenCalledOnce();
  expect(first.changes).toEqual([null]);
});

test("expiring an old token keeps a newer one", async () => {
  const {openTab, local} = openBrowser({[ACCOUNT_TOKEN_KEY]: "newer"});
  const tab = openTab();
  tab.setMemoryAccountToken("stale");
  await tab.expireAccountSession("stale");
  expect(tab.getAccountToken()).toBeNull();
  expect(local.values.get(ACCOUNT_TOKEN_KEY)).toBe("newer");

  await tab.expireAccountSession("newer");
  expect(local.values.has(ACCOUNT_TOKEN_KEY)).toBe(false);
});

test("migrates a legacy token once, without overwriting a newer one", async () => {
  const moving = openBrowser();
  const tab = moving.openTab({"orbelle:account-token": "earlier"});
  expect(await tab.loadAccountToken()).toBe("earlier");
  expect(moving.local.values.get(ACCOUNT_TOKEN_KEY)).toBe("earlier");
  expect(tab.session.values.size).toBe(0);
  moving.local.values.clear();
  expect(await tab.loadAccountToken()).toBeNull();

  const signedIn = openBrowser({[ACCOUNT_TOKEN_KEY]: "current"});
  expect(await signedIn.openTab({"orbelle:account-token": "earlier"}).loadAccountToken()).toBe("current");
});

test("keeps the token in memory when storage is full", async () => {
  const {openTab, local} = openBrowser({[ACCOUNT_TOKEN_KEY]: "former"});
  const tab = openTab();
  local.setFull(true);
  expect(await tab.saveAccountToken("token")).toEqual({persistent: false});
  expect(await tab.loadAccountToken()).toBe("token");
  expect(local.values.has(ACCOUNT_TOKEN_KEY)).toBe(false);
});

test("delegates token storage to the shell on the desktop", async () => {
  const setAccountToken = vi.fn(async () => ({persistent: true}));
  const expireAccountToken = vi.fn(async () => true);
  const shell = {getAccountToken: async () => "token", setAccountToken, expireAccountToken};
  const account = createAccountToken({shell: () => shell});

  expect(await account.loadAccountToken()).toBe("token");
  expect(await account.saveAccountToken("other")).toEqual({persistent: true});
  await account.expireAccountSession("other");
  expect(expireAccountToken).toHaveBeenCalledWith("other");
  expect(setAccountToken).toHaveBeenCalledOnce();

  expireAccountToken.mockRejectedValueOnce(new Error("Desktop operation cleanup could not be confirmed."));
  await account.expireAccountSession("other");
  expect(setAccountToken).toHaveBeenLastCalledWith(null);

  setAccountToken.mockRejectedValueOnce(new Error("Refused"));
  await expect(account.saveAccountToken("third")).rejects.toThrow("Refused");
  const olderShell = createAccountToken({shell: () => ({})});
  expect(await olderShell.loadAccountToken()).toBeNull();
  expect(await olderShell.saveAccountToken("token")).toEqual({persistent: false});
});
