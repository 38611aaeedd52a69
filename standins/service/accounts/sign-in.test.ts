import {createHash, randomBytes} from "node:crypto";
import {expect, test} from "vitest";
import {startTestService} from "../testing/client.ts";
import {signupInvitations} from "./signup-invitations.ts";

function pkcePair() {
  const verifier = randomBytes(32).toString("base64url");
  return {verifier, challenge: createHash("sha256").update(verifier).digest("base64url")};
}

function linkParts(link: string) {
  const parts = new URLSearchParams(link.replace(/^[^#?]*[#?]/, ""));
  return {
    code: parts.get("code"),
    token: parts.get("token"),
    requestId: parts.get("auth-request") ?? parts.get("request"),
  };
}

test("a magic link signs in only the requesting device, and only once", async () => {
  const {service, request} = await startTestService();
  const {verifier, challenge} = pkcePair();
  const response = await request("POST", "/account/magic-link/request", undefined, {
    email: "Ada@lumora.test",
    challenge,
  });
  expect(response.status).toBe(200);
  const [mail] = service.outbox;
  const {code, requestId} = linkParts(mail?.link ?? "");
  expect(mail?.link.startsWith(`${service.address()}/#`)).toBe(true);
  expect(requestId).toBe(response.body.requestId);

  const exchange = (changes: object) =>
    request("POST", "/account/magic-link/exchange", undefined, {requestId, verifier, code, ...changes});
  expect((await exchange({verifier: pkcePair().verifier})).status).toBe(400);
  expect((await exchange({code: pkcePair().verifier})).status).toBe(400);
  const done = await exchange({});
  expect(done.body).toMatchObject({
    status: "complete",
    user: {email: "ada@lumora.test", emailVerified: true, name: ""},
  });
  expect((await exchange({})).status).toBe(400);

  const {token} = done.body;
  expect((await request("GET", "/auth/get-session", token)).body.user.id).toBe(done.body.user.id);
  expect((await request("POST", "/auth/update-user", token, {name: "Ada"})).status).toBe(200);
  expect((await request("GET", "/auth/get-session", token)).body.user.name).toBe("Ada");
  await request("POST", "/auth/sign-out", token, {});
  expect((await request("GET", "/auth/get-session", token)).status).toBe(401);
});

test("desktop links carry a code or a token; cancelled and expired requests are rejected", async () => {
  let now = Date.parse("2026-05-01T09:00:00Z");
  const {service, request} = await startTestService({now: () => now});
  const requestLink = async () => {
    const {verifier, challenge} = pkcePair();
    await request("POST", "/account/magic-link/request", undefined, {
      email: "ada@lumora.test",
      challenge,
      handoff: "desktop",
    });
    const mail = service.outbox.at(-1);
    expect(mail?.link).toMatch(/^orbelle:\/\/auth\?request=[\w-]{43}&code=[\w-]{43}$/);
    return {verifier, ...linkParts(mail?.tokenLink ?? "")};
  };
  const redeem = ({requestId, verifier, token}: Awaited<ReturnType<typeof requestLink>>) =>
    request("POST", "/account/magic-link/redeem", undefined, {requestId, verifier, token});

  expect((await redeem(await requestLink())).body.status).toBe("complete");
  const cancelled = await requestLink();
  const {requestId, verifier} = cancelled;
  await request("POST", "/account/magic-link/cancel", undefined, {requestId, verifier});
  expect((await redeem(cancelled)).status).toBe(400);
  const late = await requestLink();
  now += 16 * 60 * 1000;
  expect((await redeem(late)).body.error).toMatch(/expired/);
});

test("invite-only signup requires a single-use invitation", async () => {
  const {service, request} = await startTestService({signupMode: "invite-only"});
  const {user} = service.signIn("ada@lumora.test", "Ada");
  const {code} = signupInvitations(service.core).create(user, "Come and build");
  const requestLink = async (email: string, invitationCode?: string) => {
    const {verifier, challenge} = pkcePair();
    const response = await request("POST", "/account/magic-link/request", undefined, {
      email,
      challenge,
      invitationCode,
    });
    if (response.status !== 200) return response.status;
    const {requestId, code} = linkParts(service.outbox.at(-1)?.link ?? "");
    return (await request("POST", "/account/magic-link/exchange", undefined, {requestId, verifier, code}))
      .status;
  };
  expect(await requestLink("new@lumora.test")).toBe(403);
  expect(await requestLink("ada@lumora.test")).toBe(200);
  const preview = await request("POST", "/access/preview", undefined, {code});
  expect(preview.body).toMatchObject({inviter: {name: "Ada"}, note: "Come and build", status: "pending"});
  expect(await requestLink("new@lumora.test", code)).toBe(200);
  expect(await requestLink("other@lumora.test", code)).toBe(410);
});

test("test identities are scoped to the requesting account", async () => {
  const {service, request} = await startTestService();
  const {token} = service.signIn("ada@lumora.test", "Ada");
  const issue = (slot: number, owner?: string) =>
    request("POST", "/account/development/session", owner, {slot});
  const first = await issue(1, token);
  const again = await issue(1, token);
  expect(again.body.user.id).toBe(first.body.user.id);
  expect(again.body.token).not.toBe(first.body.token);
  expect((await issue(2, token)).body.user.id).not.toBe(first.body.user.id);
  expect((await issue(1, service.signIn("bo@lumora.test").token)).body.user.id).not.toBe(first.body.user.id);
  expect((await issue(3, token)).status).toBe(400);
  expect((await issue(1)).status).toBe(401);
});
