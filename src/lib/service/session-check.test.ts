import {afterEach, expect, test, vi} from "vitest";
import {setMemoryAccountToken} from "./account-token.ts";
import {checkAccountToken, confirmSession, requestAccountChange} from "./session-check.ts";
import {SESSION_EXPIRED_EVENT} from "./session-expired.ts";

afterEach(() => vi.unstubAllGlobals());

/** Stubs `window` and a service that gives every request the same response. */
function openWindow(respond: () => Response | Promise<Response>, orbelle?: object) {
  const onExpired = vi.fn();
  const page = Object.assign(new EventTarget(), {orbelle});
  page.addEventListener(SESSION_EXPIRED_EVENT, onExpired);
  vi.stubGlobal("window", page);
  vi.stubGlobal("fetch", async () => respond());
  return onExpired;
}
const user = {id: "ada", name: " ", email: "ada@lumora.test", emailVerified: true};

test.each([
  ["a verified account", () => Response.json({user}), "valid", 0],
  [
    "an address that is not verified",
    () => Response.json({user: {...user, emailVerified: false}}),
    "invalid",
    1,
  ],
  ["nobody", () => Response.json({}), "invalid", 1],
  ["a refused token", () => Response.json({}, {status: 403}), "invalid", 1],
  ["a failing service", () => Response.json({}, {status: 500}), "unavailable", 0],
  ["no service", () => Promise.reject(new TypeError("lost")), "unavailable", 0],
])("for %s a token is %3$s", async (_, respond, verdict, expiries) => {
  const onExpired = openWindow(respond);
  setMemoryAccountToken("current");
  expect(await checkAccountToken("current")).toBe(verdict);
  expect(onExpired).toHaveBeenCalledTimes(expiries);
  expect(await checkAccountToken("of another account")).toBe(verdict);
  expect(onExpired).toHaveBeenCalledTimes(expiries);
});

test("confirms a session with the service", async () => {
  openWindow(() => Response.json({user}));
  expect(await confirmSession("token")).toEqual({
    status: "complete",
    token: "token",
    user,
    needsProfile: true,
  });
  openWindow(() => Response.json({user: null}));
  await expect(confirmSession("token")).rejects.toMatchObject({
    status: 401,
    message: "Your sign-in could not be confirmed. Please sign in again.",
  });
});

test("only unsaved edits in another window block an account change", async () => {
  const prepareWith = (prepareAccountChange?: () => Promise<unknown>) => {
    openWindow(() => Response.json({}), {prepareAccountChange});
    return requestAccountChange();
  };
  expect([
    await prepareWith(),
    await prepareWith(async () => ({ok: true})),
    await prepareWith(async () => ({ok: false})),
    await prepareWith(() => Promise.reject(new Error("Untrusted window"))),
  ]).toEqual([true, true, false, true]);
});
