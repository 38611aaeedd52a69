import {expect, test} from "vitest";
import {invitationShareUrl} from "#shared/invitation-sharing.ts";
import {invitationLink} from "./invitation-links.ts";

const CODE = "a".repeat(20);

test.each([
  ["https://lumora.test/base/path", "https://lumora.test"],
  ["http://localhost:3001", "http://localhost:3001"],
  ["http://[::1]:3001", "http://[::1]:3001"],
])("links to the origin of %s", (service, origin) => {
  expect(invitationLink(service, CODE)).toBe(`${origin}/join#invite=${CODE}`);
});

test.each([
  "http://lumora.test",
  "https://lumora.test/?a",
  "https://lumora.test/#a",
  "https://a:b@lumora.test",
  "",
])("rejects the service %j", service =>
  expect(() => invitationLink(service, CODE)).toThrow("must use a secure connection"),
);

test.each([CODE.slice(1), `${CODE} a`, "a".repeat(257)])("rejects a malformed code (%#)", code => {
  expect(() => invitationLink("https://lumora.test", code)).toThrow("This invitation is unavailable.");
});

test.each([
  ["access_", "You’re invited to Lumora"],
  ["party_", "Join my party on Lumora"],
  ["project_", "Join my project on Lumora"],
])("titles a shared %s code", (prefix, title) => {
  const link = invitationLink("https://lumora.test", prefix + CODE);
  const mail = invitationShareUrl("email", link);
  expect(mail).not.toContain("+");
  expect(Object.fromEntries(new URL(mail).searchParams)).toEqual({subject: title, body: `${title}: ${link}`});
  expect(() => invitationShareUrl("constructor", link)).toThrow("Choose WhatsApp, Telegram, or email");
});
