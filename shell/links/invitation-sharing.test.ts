import {expect, test} from "vitest";
import {invitationShareDestination} from "./invitation-sharing.ts";

const code = "party_0123456789.abcdef";
const project = "abcdefghij0123456789";
const service = "https://studio.example/base";
const link = (invitation: string) => `https://studio.example/join#invite=${invitation}`;

test("opens each application with the invitation text prefilled", () => {
  const share = (channel: string, invitation: string) =>
    new URL(invitationShareDestination(service, channel, invitation));

  const chat = share("whatsapp", code);
  expect([chat.pathname, chat.searchParams.get("text")]).toEqual([
    "/",
    `Join my party on Lumora: ${link(code)}`,
  ]);
  const channel = share("telegram", project);
  expect([channel.pathname, [...channel.searchParams]]).toEqual([
    "/share/url",
    [
      ["url", link(project)],
      ["text", "Join my project on Lumora"],
    ],
  ]);
  const mail = invitationShareDestination(service, "email", project);
  expect(mail).not.toContain("+");
  expect(mail).toMatch(/^mailto:\?subject=Join%20my%20project%20on%20Lumora&body=/);
  expect(decodeURIComponent(mail.split("body=")[1] ?? "")).toBe(
    `Join my project on Lumora: ${link(project)}`,
  );
});

test("links to the public site when it differs from the service", () => {
  const sites = {service: "https://studio.example", web: "https://www.example"};
  const text = new URL(invitationShareDestination(service, "whatsapp", code, sites)).searchParams.get("text");
  expect(text).toContain("https://www.example/join#invite=");
});

test.each([
  [service, "whatsapp", "short", "Invalid invitation"],
  [service, "whatsapp", `${project}&text=other`, "Invalid invitation"],
  [service, "toString", project, "Unsupported invitation sharing app"],
  ["http://localhost:3001", "email", project, "Connect to the hosted studio to share invitations."],
])("%s, %s, %s: %s", (serviceUrl, channel, invitation, text) => {
  expect(() => invitationShareDestination(serviceUrl, channel, invitation)).toThrow(text);
});
