/*
 * Checks the request the client sends and how failures become user-facing messages, all without a
 * network. The setup passes in a fake fetch that records its calls and answers through the given
 * callback, plus an owner object whose token a test can change between calls or during one.
 * Expected error texts are matched as substrings, so these tests also pin the wording taken from
 * the shared error table.
 */
import {expect, test} from "vitest";
import {createDevelopmentAccountClient} from "./development-account-client.ts";

const user = {id: "test-user", emailVerified: true, name: "Test Tobble 1"};

function setUp(respond: () => Response | Promise<Response>) {
  const requests: [string, RequestInit | undefined][] = [];
  const owner = {token: "regular-token" as string | null};
  const client = createDevelopmentAccountClient({
    serviceUrl: "https://a.example/",
    getOwnerToken: () => owner.token,
    fetch: async (input, init) => {
      requests.push([String(input), init]);
      return respond();
    },
  });
  return {client, requests, owner};
}

test("a test identity is issued on behalf of the regular account", async () => {
  // The extra field shows that the client copies only the token and user; toEqual would fail if
  // the response were passed through whole.
  const {client, requests} = setUp(() => Response.json({token: "test-token", user, more: 1}));
  expect(await client.issueSession(2)).toEqual({token: "test-token", user});
  const [url, init] = requests[0] ?? [];
  expect(url).toBe("https://a.example/api/account/development/session");
  expect(init).toMatchObject({method: "POST", redirect: "error", body: '{"slot":2}'});
  expect(new Headers(init?.headers).get("authorization")).toBe("Bearer regular-token");
});

// Status 500 has no entry of its own in the client's table, so that row covers the fallback
// message.
test.each([
  [401, "Sign in to your regular account in the main window again."],
  [403, "Test accounts are not enabled for your regular account yet."],
  [404, "This server needs the test-account update."],
  [429, "Please wait a moment before signing in again."],
  [500, "The test-account service could not sign you in. Try again."],
])("status %i is reported as %s", async (status, text) => {
  await expect(setUp(() => new Response("", {status})).client.issueSession(1)).rejects.toThrow(text);
});

test("reports a network failure, a missing account, a changed account and an invalid response", async () => {
  const offline = setUp(() => Promise.reject(new Error("getaddrinfo ENOTFOUND a.example")));
  await expect(offline.client.issueSession(1)).rejects.toThrow("Could not reach the test-account service.");
  // Fetch would still reject here, so getting the sign-in text shows that the token is checked
  // before a request is made.
  offline.owner.token = null;
  await expect(offline.client.issueSession(1)).rejects.toThrow("Sign in to your regular account in the main");

  // The callback runs after the client has read "regular-token", so its second read yields
  // "another-token" and the issued session is dropped.
  const changed = setUp(() => {
    changed.owner.token = "another-token";
    return Response.json({token: "test-token", user});
  });
  await expect(changed.client.issueSession(1)).rejects.toThrow("in the main window again.");

  // The HTML body fails JSON parsing and is treated as null; the second body fails because 1 is
  // truthy but not exactly true.
  for (const body of ["<html>", JSON.stringify({token: "test-token", user: {...user, emailVerified: 1}})])
    await expect(setUp(() => new Response(body)).client.issueSession(1)).rejects.toThrow(
      "The test-account service returned an invalid response.",
    );
});
