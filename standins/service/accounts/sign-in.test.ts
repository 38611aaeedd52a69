import {createHash, randomBytes} from "node:crypto";
import {expect, test} from "vitest";
import {startTestService} from "../testing/client.ts";
import {signupInvitations} from "./signup-invitations.ts";

function proof() {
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

test("a mailed link signs in the device that asked for it, once", async () => {
  const {service, request} = await startTestService();
  const {verifier, challenge} = proof();
  const asked = await request("POST", "/account/magic-link/request", undefined, {
    email: "Ada@lumora.test",
    challenge,
  });
  expect(asked.status).toBe(200);
  const [mail] = service.outbox;
  const {code, requestId} = linkParts(mail?.link ?? "");
  expect(mail?.link.startsWith(`${service.address()}/#`)).toBe(true);
  expect(requestId).toBe(asked.body.requestId);

  const exchange = (changes: object) =>
    request("POST", "/account/magic-link/exchange", undefined, {requestId, verifier, code, ...changes});
  expect((await exchange({verifier: proof().verifier})).status).toBe(400);
  expect((await exchange({code: proof().verifier})).status).toBe(400);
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

test("the desktop program's links carry a code or a token; cancelled and expired requests refuse both", async () => {
  let now = Date.parse("2026-05-01T09:00:00Z");
  const {service, request} = await startTestService({now: () => now});
  const ask = async () => {
    const {verifier, challenge} = proof();
    await request("POST", "/account/magic-link/request", undefined, {
      email: "ada@lumora.test",
      challenge,
      handoff: "desktop",
    });
    const mail = service.outbox.at(-1);
    expect(mail?.link).toMatch(/^orbelle:\/\/auth\?request=[\w-]{43}&code=[\w-]{43}$/);
    return {verifier, ...linkParts(mail?.tokenLink ?? "")};
  };
  const redeem = ({requestId, verifier, token}: Awaited<ReturnType<typeof ask>>) =>
    request("POST", "/account/magic-link/redeem", undefined, {requestId, verifier, token});

  expect((await redeem(await ask())).body.status).toBe("complete");
  const cancelled = await ask();
  const {requestId, verifier} = cancelled;
  await request("POST", "/account/magic-link/cancel", undefined, {requestId, verifier});
  expect((await redeem(cancelled)).status).toBe(400);
  const late = await ask();
  now += 16 * 60 * 1000;
  expect((await redeem(late)).body.error).toMatch(/expired/);
});

test("an invite-only service lets new members in by an invitation that works once", async () => {
  const {service, request} = await startTestService({signupMode: "invite-only"});
  const {user} = service.signIn("ada@lumora.test", "Ada");
  const {code} = signupInvitations(service.core).create(user, "Come and build");
  const ask = async (email: string, invitationCode?: string) => {
    const {verifier, challenge} = proof();
    const asked = await request("POST", "/account/magic-link/request", undefined, {
      email,
      challenge,
      invitationCode,
    });
    if (asked.status !== 200) return asked.status;
    const {requestId, code} = linkParts(service.outbox.at(-1)?.link ?? "");
    return (await request("POST", "/account/magic-link/exchange", undefined, {requestId, verifier, code}))
      .status;
  };
  expect(await ask("new@lumora.test")).toBe(403);
  expect(await ask("ada@lumora.test")).toBe(200);
  const preview = await request("POST", "/access/preview", undefined, {code});
  expect(preview.body).toMatchObject({inviter: {name: "Ada"}, note: "Come and build", status: "pending"});
  expect(await ask("new@lumora.test", code)).toBe(200);
  expect(await ask("other@lumora.test", code)).toBe(410);
});

test("test identities belong to the account that asks for them", async () => {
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
