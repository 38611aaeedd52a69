import {createHash} from "node:crypto";
import {expect, test, vi} from "vitest";
import {createAccountToken} from "../service/account-token.ts";
import type {ApiOptions} from "../service/api.ts";
import {ApiError} from "../service/api.ts";
import {confirmedSession} from "../service/session-check.ts";
import {createTestStorage} from "../storage/testing/fake-storage.ts";
import {createFallbackStorage} from "../storage/web-storage.ts";
import {createBrowserSignIn} from "./browser-sign-in.ts";
import {createDesktopSignIn} from "./desktop-sign-in.ts";
import {claimSignInExchange} from "./exchange-claim.ts";
import {createPendingSignIn, PENDING_SIGN_IN_KEY, parsePendingSignIn} from "./pending-sign-in.ts";
import {parseSignInCallbackFragment} from "./sign-in-callback.ts";

const secret = (letter: string) => letter.repeat(43);
const NOW = Date.parse("2026-01-01T12:00:00Z");
const record = {
  requestId: secret("r"),
  verifier: secret("v"),
  email: "ada@lumora.test",
  requestedAt: NOW,
  expiresAt: NOW + 900_000,
};

test("rejects a malformed or expired stored request", () => {
  const parse = (change: object) => parsePendingSignIn(JSON.stringify({...record, ...change}), NOW);
  expect(parse({})).toEqual({...record, persistent: true, ready: false});
  expect(parse({code: secret("c"), persistent: false, expiresAt: "2026-01-01T12:01:00Z"})).toMatchObject({
    persistent: false,
    ready: true,
  });
  expect(parse({requestedAt: NOW + 60_000})).toMatchObject({requestId: record.requestId});
  expect(parsePendingSignIn(null, NOW)).toBeUndefined();
  for (const change of [
    {requestId: "short"},
    {verifier: undefined},
    {email: `${"a".repeat(255)}`},
    {requestedAt: NOW + 61_000},
    {requestedAt: "now"},
    {expiresAt: NOW},
    {expiresAt: "soon"},
    {expiresAt: null},
    {code: "c"},
  ])
    expect(parse(change)).toBe("refused");
  expect(parsePendingSignIn("{", NOW)).toBe("refused");
  expect(parsePendingSignIn("1", NOW)).toBe("refused");
});

test("parses valid, malformed and unrelated URL fragments", () => {
  const link = `auth-request=${secret("r")}&code=${secret("c")}`;
  expect(parseSignInCallbackFragment(`#${link}`)).toEqual({requestId: secret("r"), code: secret("c")});
  const damaged = {requestId: null, code: null};
  for (const fragment of [`#${link}&a=b`, `#${link}&code=${secret("c")}`, "#code=c", "#auth-request="])
    expect(parseSignInCallbackFragment(fragment)).toEqual(damaged);
  expect(parseSignInCallbackFragment("#invite=abc")).toBeUndefined();
});

/** Simulates a browser with several tabs, manual clocks and one service. */
function openBrowser() {
  const local = createTestStorage();
  const channels = new Set<{onmessage: ((event: MessageEvent) => void) | null}>();
  const requests: {path: string; body: unknown}[] = [];
  const listeners = new Set<(token: string | null) => void>();
  let respond = async (path: string, _options?: ApiOptions): Promise<unknown> =>
    path.endsWith("/request")
      ? {requestId: secret("r"), expiresAt: NOW + 900_000}
      : {status: "complete", token: "token", user: {id: "ada", name: " ", emailVerified: true}};

  function openTab(fragment = "") {
    let hash = fragment;
    const onFragment = new Set<() => void>();
    const openChannel = () => {
      const channel = {
        onmessage: null,
        postMessage(data: unknown) {
          for (const other of [...channels])
            if (other !== channel)
              queueMicrotask(() => other.onmessage?.(new MessageEvent("message", {data})));
        },
        close: () => void channels.delete(channel),
      };
      channels.add(channel);
      return channel;
    };
    const timers: {callback: () => void; ms: number}[] = [];
    const waits: {ms: number; end: () => void}[] = [];
    const account = createAccountToken({
      shell: () => undefined,
      local: () => local.area,
      session: () => undefined,
      onStorageChange: () => undefined,
    });
    let time = NOW;
    const signIn = createBrowserSignIn({
      address: {
        fragment: () => hash,
        dropFragment: () => {
          hash = "";
        },
        onFragmentChange: listener => {
          onFragment.add(listener);
          return () => onFragment.delete(listener);
        },
      },
      pending: createPendingSignIn({local: () => local.area, session: () => undefined, now: () => time}),
      relay: {
        openChannel,
        schedule: (callback, ms) => {
          const timer = {callback, ms};
          timers.push(timer);
          return () => void timers.splice(timers.indexOf(timer), 1);
        },
      },
      claim: {
        locks: undefined,
        storage: createFallbackStorage(() => local.area),
        random: () => 0,
      },
      request: (path, options) => {
        requests.push({path, body: options?.body});
        return respond(path, options);
      },
      confirm: async token => {
        if (token === "expired") throw new ApiError("Please sign in again.", 401);
        return confirmedSession(token, {id: "ada", name: "Ada", email: "", emailVerified: true});
      },
      tokens: {
        load: account.loadAccountToken,
        save: async token => {
          const saved = await account.saveAccountToken(token);
          for (const listener of [...listeners]) listener(token);
          return saved;
        },
        onChange: listener => {
          listeners.add(listener);
          return () => listeners.delete(listener);
        },
      },
      now: () => time,
      wait: ms => new Promise(end => waits.push({ms, end})),
    });
    signIn.holdSignInCallback();
    return {
      ...signIn,
      timers,
      fragment: () => hash,
      openLink: (next: string) => {
        hash = next;
        for (const listener of onFragment) listener();
      },
      /** Flushes microtasks until a wait is pending, then resolves it and advances the clock. */
      endWait: async () => {
        while (!waits.length) await Promise.resolve();
        const wait = waits.shift();
        time += wait?.ms ?? 0;
        wait?.end();
        return wait?.ms;
      },
    };
  }
  return {
    local,
    requests,
    openTab,
    announceToken: (token: string) => {
      for (const listener of [...listeners]) listener(token);
    },
    respondWith: (next: typeof respond) => {
      respond = next;
    },
  };
}
const LINK = `#auth-request=${secret("r")}&code=${secret("c")}`;

test("sends only the challenge, then exchanges the link for a token", async () => {
  const {openTab, requests, local} = openBrowser();
  const tab = openTab();
  expect(await tab.consumeSignInCallback()).toEqual({received: false, matched: false});
  const pending = await tab.requestSignInLink("ada@lumora.test", "access_1");
  expect(pending).toEqual({
    requestId: secret("r"),
    email: "ada@lumora.test",
    requestedAt: NOW,
    expiresAt: "2026-01-01T12:15:00.000Z",
    persistent: true,
    ready: false,
  });
  const {verifier} = JSON.parse(local.values.get(PENDING_SIGN_IN_KEY) ?? "");
  const challenge = createHash("sha256").update(verifier).digest("base64url");
  expect(requests).toEqual([
    {
      path: "/account/magic-link/request",
      body: {email: "ada@lumora.test", challenge, invitationCode: "access_1"},
    },
  ]);
  expect(await tab.finishSignInLink()).toEqual({status: "pending"});

  const opened = openTab(LINK);
  expect(opened.fragment()).toBe("");
  expect(await opened.consumeSignInCallback()).toEqual({received: true, matched: true});
  expect(await opened.getPendingSignIn()).toMatchObject({ready: true});
  const finished = opened.finishSignInLink();
  expect(await opened.endWait()).toBe(40);
  expect(await finished).toMatchObject({status: "complete", token: "token", needsProfile: true});
  expect(requests.at(-1)).toEqual({
    path: "/account/magic-link/exchange",
    body: {requestId: secret("r"), verifier, code: secret("c")},
  });
  expect(await opened.getPendingSignIn()).toBeNull();
  // A remounted screen gets the same outcome.
  expect(await opened.consumeSignInCallback()).toEqual({received: true, matched: true});
});

test("a new request cancels the old one, and an expired one is reported once", async () => {
  const {openTab, requests, local, respondWith} = openBrowser();
  const tab = openTab();
  await tab.requestSignInLink("ada@lumora.test");
  const first = JSON.parse(local.values.get(PENDING_SIGN_IN_KEY) ?? "");
  await tab.requestSignInLink("bo@lumora.test");
  expect(requests.at(-1)).toEqual({
    path: "/account/magic-link/cancel",
    body: {requestId: first.requestId, verifier: first.verifier},
  });
  respondWith(() => Promise.reject(new Error("Failed to fetch")));
  await tab.cancelSignIn();
  expect(local.values.has(PENDING_SIGN_IN_KEY)).toBe(false);

  local.values.set(PENDING_SIGN_IN_KEY, JSON.stringify({...record, expiresAt: NOW - 1}));
  await expect(tab.getPendingSignIn()).rejects.toThrow(
    "Your saved sign-in request expired or is no longer valid. Request a new link to continue.",
  );
  expect(await tab.getPendingSignIn()).toBeNull();

  respondWith(async () => ({requestId: "short", expiresAt: NOW}));
  await expect(tab.requestSignInLink("ada@lumora.test")).rejects.toThrow(
    "The sign-in server returned an invalid request. Please try again.",
  );
});

test("when storage is full, the newer request replaces the stored one", async () => {
  const {openTab, local} = openBrowser();
  const tab = openTab();
  await tab.requestSignInLink("ada@lumora.test");
  local.setFull(true);
  expect(await tab.requestSignInLink("bo@lumora.test")).toMatchObject({persistent: false});
  expect(await tab.getPendingSignIn()).toMatchObject({email: "bo@lumora.test", persistent: false});
});

test("relays a link to the requesting tab, which reports the outcome", async () => {
  const browser = openBrowser();
  const requestingTab = browser.openTab();
  await requestingTab.requestSignInLink("ada@lumora.test");
  const links: string[] = [];
  const stop = requestingTab.onSignInLink(id => links.push(id));
  const stored = browser.local.values.get(PENDING_SIGN_IN_KEY) ?? "";

  // The other tab has a different pending request: links are matched by id.
  const other = browser.openTab();
  browser.local.values.set(PENDING_SIGN_IN_KEY, JSON.stringify({...record, requestId: secret("x")}));
  const results: unknown[] = [];
  other.openLink(LINK);
  const consumed = other.consumeSignInCallback(result => results.push(result));
  browser.local.values.set(PENDING_SIGN_IN_KEY, stored);
  expect(await consumed).toEqual({received: true, matched: false, relayed: true});
  expect(links).toEqual([secret("r")]);

  browser.respondWith(() => Promise.reject(new ApiError("This sign-in link has expired.", 400)));
  const failed = requestingTab.finishSignInLink();
  await requestingTab.endWait();
  await expect(failed).rejects.toThrow("This sign-in link has expired.");
  await expect.poll(() => results).toEqual([{ok: false, message: "This sign-in link has expired."}]);
  stop();

  browser.local.values.clear();
  const orphanTab = browser.openTab(LINK);
  const alone = orphanTab.consumeSignInCallback();
  expect(orphanTab.timers).toMatchObject([{ms: 1_200}]);
  orphanTab.timers[0]?.callback();
  expect(await alone).toEqual({received: true, matched: false, relayed: false});
});

test("the second tab uses the first tab's token, or times out", async () => {
  const {openTab, local, announceToken, requests} = openBrowser();
  const tab = openTab();
  await tab.requestSignInLink("ada@lumora.test");
  tab.openLink(LINK);
  await tab.consumeSignInCallback();
  const claim = `lumora:v2:magic-link-claim:${secret("r")}`;
  local.values.set(claim, JSON.stringify({owner: "another tab", at: NOW}));

  const followed = tab.finishSignInLink();
  expect(await tab.endWait()).toBe(1_000);
  announceToken("of the other tab");
  expect(await followed).toMatchObject({status: "complete", token: "of the other tab"});

  local.values.set(claim, JSON.stringify({owner: "another tab", at: NOW + 24_000}));
  const refused = expect(tab.finishSignInLink()).rejects.toThrow(
    "Another tab is still finishing this sign-in. Try again in a moment.",
  );
  for (let second = 0; second < 20; second++) expect(await tab.endWait()).toBe(1_000);
  await refused;
  expect(requests.filter(({path}) => path.endsWith("exchange"))).toEqual([]);
});

test("reports a sign-in completed in another tab unless it is superseded", async () => {
  const {openTab, announceToken} = openBrowser();
  const sessions: string[] = [];
  const stop = openTab().followSignInFromOtherTabs(session => sessions.push(session.token));
  announceToken("first");
  announceToken("second");
  await expect.poll(() => sessions).toEqual(["second"]);
  announceToken("expired");
  stop();
  announceToken("third");
  await Promise.resolve();
  expect(sessions).toEqual(["second"]);
});

test("when two tabs race for the lease, the last writer wins", async () => {
  const {area, values} = createTestStorage();
  const storage = createFallbackStorage(() => area);
  const ends: (() => void)[] = [];
  const claim = (tabId: string) =>
    claimSignInExchange(
      "request",
      {storage, tabId, now: () => NOW, random: () => 0, wait: () => new Promise(end => ends.push(end))},
      async () => tabId,
    );
  const first = claim("first");
  values.delete("lumora:v2:magic-link-claim:request");
  const second = claim("second");
  for (const end of ends) end();
  expect(await Promise.all([first, second])).toEqual([{claimed: false}, {claimed: true, value: "second"}]);
  expect(values.size).toBe(0);
});

test("desktop sign-in goes through the bridge and strips the IPC prefix from errors", async () => {
  const exchangeMagicLink = vi.fn(async () => ({status: "complete", token: "token", user: {id: "ada"}}));
  const signIn = createDesktopSignIn(() => ({
    exchangeMagicLink,
    requestMagicLink: () =>
      Promise.reject(
        new Error("Error invoking remote method 'kivo:magic:request': Error: Enter your email address."),
      ),
  }));
  await expect(signIn.requestSignInLink("")).rejects.toThrow(/^Enter your email address\.$/);
  await expect(signIn.getPendingSignIn()).rejects.toThrow("That didn’t work. Please try again.");
  expect(await signIn.finishSignInLink()).toMatchObject({token: "token", needsProfile: true});
  exchangeMagicLink.mockResolvedValueOnce({status: "pending", token: "", user: {id: ""}});
  expect(await signIn.finishSignInLink()).toEqual({status: "pending"});
  expect(await signIn.consumeSignInCallback()).toEqual({received: false, matched: false});
});
