/*
 * Tests sign-in by e-mailed link against a fake service and a fake clock. Each test builds one
 * fixture, opens one or more clients on it, and checks their results, the requests that were sent
 * and the tokens given to the account vault. Clients from one fixture share its folder, so opening
 * a second one plays the part of an application restart. Tests change what the service answers by
 * replacing entries in `responses`, and move time by assigning `clock.now`.
 */
import {createHash} from "node:crypto";

import {expect, test} from "vitest";
import {testFolder} from "../files/testing/temporary-folder.ts";
import {createMagicLinkClient} from "./magic-link-client.ts";
import {createTestSafeStorage} from "./testing/fake-safe-storage.ts";

/**
 * Builds a 43-character value, the length that 32 bytes have in unpadded base64url. Different
 * letters keep request ids, codes and tokens apart in the assertions.
 */
const id = (letter: string) => letter.repeat(43);
/**
 * The fake service's usual expiry, 12:10, lies 600,000 ms after this moment.
 */
const start = Date.parse("2026-03-01T12:00:00Z");
const user = {id: "user-1", emailVerified: true};

interface Call {
  readonly url: string;
  readonly body: Record<string, string>;
  readonly headers: Headers;
}

/** A fake service with one queued response per request, and a fake clock. */
function setUp() {
  const calls: Call[] = [];
  // Keyed by the last segment of the URL. The entries are functions because the body of a
  // `Response` can be read only once, so repeated calls need a new object.
  const responses: Record<string, () => Response | Promise<Response>> = {
    request: () => Response.json({requestId: id("r"), expiresAt: "2026-03-01T12:10:00Z"}),
    exchange: () => Response.json({status: "complete", token: "account-token", user}),
    redeem: () => Response.json({status: "complete", token: "account-token", user}),
    cancel: () => Response.json({}),
  };
  const saved: unknown[] = [];
  const clock = {now: start};
  const options = {
    safeStorage: createTestSafeStorage(),
    directory: testFolder(),
    serviceUrl: "https://a.example",
    platform: "linux",
    accountVault: {
      // Records tokens, so a test can tell a finished sign-in from one that must save nothing.
      set(token: unknown) {
        saved.push(token);
        return {persistent: true};
      },
    },
    now: () => clock.now,
    fetch: async (input: string | URL | Request, init?: RequestInit) => {
      const url = String(input);
      calls.push({url, body: JSON.parse(String(init?.body)), headers: new Headers(init?.headers)});
      // A URL ending in `/magic-link/redeem` selects `redeem`. The lookup happens on each call, so
      // a test can swap a response after the client was created.
      const respond = responses[url.slice(url.lastIndexOf("/") + 1)];
      if (!respond) throw new Error(`No response for ${url}`);
      return respond();
    },
  };
  const names = () => calls.map(({url}) => url.replace("https://a.example/api/account/magic-link/", ""));
  return {open: () => createMagicLinkClient(options), options, calls, names, responses, saved, clock};
}

/**
 * `secret` is a whole query pair, such as `code=…` or `token=…`, because a link may carry either
 * kind.
 */
const link = (secret: string, requestId = id("r")) => `orbelle://auth?request=${requestId}&${secret}`;

test("a link signs in the installation that requested it, even after a restart", async () => {
  const {open, calls, names, saved} = setUp();
  const metadata = {
    requestId: id("r"),
    email: "ada@example.com",
    requestedAt: start,
    expiresAt: "2026-03-01T12:10:00Z",
    persistent: true,
    ready: false,
  };
  // This client is dropped right after `begin`, so the next one can learn of the request only from
  // the encrypted file.
  expect(await open().begin("ada@example.com")).toEqual(metadata);

  const client = open();
  expect(client.metadata()).toEqual(metadata);
  // With no code or token yet, the exchange answers without a request, as the list of names
  // further down confirms.
  expect(await client.exchange()).toEqual({status: "pending"});
  expect(client.accept(link(`code=${id("c")}`))).toBe(true);
  expect(client.accept(link(`code=${id("c")}`))).toBe(true);
  // Once a code is held, a different code and a link with a token are both turned away, and the
  // held code stays in place.
  expect(client.accept(link(`code=${id("d")}`))).toBe(false);
  expect(client.accept(link(`token=${id("t")}`))).toBe(false);
  expect(client.metadata()).toEqual({...metadata, ready: true});

  // The second call joins the exchange already in flight. That is why two results come from one
  // `exchange` request and one saved token.
  expect(await Promise.all([client.exchange(), client.exchange()])).toEqual([
    {status: "complete", token: "account-token", user},
    {status: "complete", token: "account-token", user},
  ]);
  expect(saved).toEqual(["account-token"]);
  expect(names()).toEqual(["request", "exchange"]);
  expect(client.metadata()).toBeNull();
  // A new client finds nothing either, so the file was cleared along with the memory.
  expect(open().metadata()).toBeNull();

  const [request, exchange] = calls;
  const verifier = exchange?.body.verifier ?? "";
  // The first request carries the SHA-256 digest and the exchange carries the verifier itself.
  // Recomputing the digest from the second call shows that the two belong together.
  expect(verifier).toMatch(/^[A-Za-z0-9_-]{43}$/);
  expect(request?.body).toEqual({
    email: "ada@example.com",
    challenge: createHash("sha256").update(verifier).digest("base64url"),
    handoff: "desktop",
  });
  expect(request?.headers.get("origin")).toBe("kivoapp://app");
  expect(request?.headers.get("user-agent")).toBe(`LumoraDesktop (linux; ${process.arch})`);
});

test("a link with a mailed token is redeemed", async () => {
  const {open, names} = setUp();
  const client = open();
  await client.begin("ada@example.com");
  expect(client.accept(link(`token=${id("t")}`))).toBe(true);
  await client.exchange();
  expect(names()).toEqual(["request", "redeem"]);
});

test("a sign-in that is still pending on the service can be completed later", async () => {
  const {open, responses, saved} = setUp();
  // Here the expiry is a number of milliseconds; `start` plus 600,000 must come back as 12:10 in
  // ISO form.
  responses.request = () => Response.json({requestId: id("r"), expiresAt: start + 600_000});
  const client = open();
  expect(await client.begin("ada@example.com")).toMatchObject({expiresAt: "2026-03-01T12:10:00.000Z"});
  client.accept(link(`code=${id("c")}`));
  const {exchange} = responses;
  responses.exchange = () => Response.json({status: "pending", token: null, user: null});
  // A pending answer leaves the request and its code in place, so the same client can ask again
  // without a new link.
  expect(await client.exchange()).toMatchObject({status: "pending"});
  if (exchange) responses.exchange = exchange;
  expect(await client.exchange()).toMatchObject({status: "complete"});
  expect(saved).toEqual(["account-token"]);
});

test("a newer request replaces the older one, locally and on the service", async () => {
  const {open, responses, calls} = setUp();
  const client = open();
  await client.begin("ada@example.com");
  responses.request = () => Response.json({requestId: id("s"), expiresAt: "2026-03-01T12:10:00Z"});
  await client.begin("ada@example.com");
  // `begin` does not wait for the cancellation, but the fake records a call before it first
  // yields, so the entry is already there.
  expect(calls.at(-1)).toMatchObject({
    url: "https://a.example/api/account/magic-link/cancel",
    body: {requestId: id("r")},
  });
  expect(client.accept(link(`code=${id("c")}`))).toBe(false);
  expect(client.accept(link(`code=${id("c")}`, id("s")))).toBe(true);
});

test("malformed addresses and invitations never reach the service", async () => {
  const {open, calls} = setUp();
  const client = open();
  for (const email of ["ada@example", "ada example@a.b", `${"a".repeat(244)}@example.com`, undefined])
    await expect(client.begin(email)).rejects.toThrow("Enter a valid email address.");
  for (const invitation of ["access_1", `party_${id("p")}`, 7])
    await expect(client.begin("ada@example.com", invitation)).rejects.toThrow(
      "Open a complete Lumora signup invitation.",
    );
  expect(calls).toEqual([]);

  const invitationCode = `access_01234567-89ab-cdef-0123-456789abcdef.${id("i")}`;
  await client.begin("ada@example.com", invitationCode);
  expect(calls[0]?.body.invitationCode).toBe(invitationCode);
});

test("a request in flight blocks other operations", async () => {
  const {open, responses} = setUp();
  const client = open();
  // Holding the response open keeps `begin` waiting, the state in which a second `begin` and a
  // `cancel` must refuse.
  const held = Promise.withResolvers<Response>();
  responses.request = () => held.promise;
  const first = client.begin("ada@example.com");
  const busy = "Please wait for the current sign-in request.";
  await expect(client.begin("ada@example.com")).rejects.toThrow(busy);
  await expect(client.cancel()).rejects.toThrow(busy);
  // `exchange` reports a pending sign-in here instead of throwing.
  expect(await client.exchange()).toEqual({status: "pending"});
  // `soon` cannot be read as a date, so `begin` must reject the reply instead of storing it.
  held.resolve(Response.json({requestId: "short", expiresAt: "soon"}));
  await expect(first).rejects.toThrow("The sign-in server returned an invalid request.");
  // Succeeds only because the failed `begin` released the busy state.
  await client.cancel();
});

test("a rejected exchange reports the reason and can be retried until the link expires", async () => {
  const {open, responses, saved, clock} = setUp();
  const client = open();
  await client.begin("ada@example.com");
  client.accept(link(`code=${id("c")}`));

  // The service's `error` text is used first, then its `message`; a body that is not JSON leads to
  // the fixed text.
  const failures: [Response, string][] = [
    [Response.json({error: "This link was used before."}, {status: 400}), "This link was used before."],
    [Response.json({message: "Too many tries."}, {status: 429}), "Too many tries."],
    [new Response("<html>", {status: 502}), "Sign-in could not be completed. Request another link."],
  ];
  for (const [response, text] of failures) {
    responses.exchange = () => response;
    await expect(client.exchange()).rejects.toThrow(text);
  }
  responses.exchange = () => Promise.reject(new TypeError("fetch failed"));
  await expect(client.exchange()).rejects.toThrow("Could not reach the sign-in service.");
  // A complete answer is not enough. With an unverified address it still reaches the caller, but
  // no token is saved and the request stays ready.
  const unverified = {status: "complete", token: "account-token", user: {...user, emailVerified: false}};
  responses.exchange = () => Response.json(unverified);
  expect(await client.exchange()).toEqual(unverified);
  expect(saved).toEqual([]);
  expect(client.metadata()?.ready).toBe(true);

  // The clock stands exactly at the expiry, which already counts as expired.
  clock.now = Date.parse("2026-03-01T12:10:00Z");
  await expect(client.exchange()).rejects.toThrow("This sign-in link has expired. Request a new link.");
  expect(client.accept(link(`code=${id("c")}`))).toBe(false);
  // The file still holds the request, but a new client ignores an expired one on loading.
  expect(open().metadata()).toBeNull();
});

test("cancelling clears the request even if the service is unreachable", async () => {
  const {open, responses, names} = setUp();
  const client = open();
  await client.begin("ada@example.com");
  // The failed call must not reject `cancel`, which has cleared the local request by then.
  responses.cancel = () => Promise.reject(new Error("offline"));
  await client.cancel();
  expect(client.metadata()).toBeNull();
  expect(names()).toEqual(["request", "cancel"]);
});
