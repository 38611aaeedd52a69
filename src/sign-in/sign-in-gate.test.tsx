import {beforeEach, expect, onTestFinished, test, vi} from "vitest";
import {render} from "vitest-browser-react";
import {fakeService} from "../testing/fake-service.ts";
import {ADA} from "../testing/records.ts";
import "../styles/base.css";
import {SignInGate} from "./sign-in-gate.tsx";

const SECRET = "s".repeat(43);
const HOUR = 3_600_000;

beforeEach(() => {
  history.replaceState(null, "", location.pathname);
});

async function renderGate(invite = "") {
  const onAuthenticated = vi.fn(async () => undefined);
  const onDismissInvite = vi.fn();
  const gate = (
    <SignInGate
      invite={invite}
      notice=""
      isInterrupted={false}
      onAuthenticated={onAuthenticated}
      onDismissInvite={onDismissInvite}
    />
  );
  return {screen: await render(gate), onAuthenticated, onDismissInvite};
}

test("enables and focuses the form once the signup invitation is validated", async () => {
  const inviter = {id: "mira", name: "Mira", image: null};
  const preview = {inviter, note: "See you there", mark: "9f3a", expiresAt: Date.now() + HOUR};
  let isUp = false;
  const request = vi.fn(() => ({requestId: SECRET, expiresAt: Date.now() + HOUR}));
  fakeService({
    "POST /access/preview": () => (isUp ? preview : 503),
    "POST /account/magic-link/request": request,
  });
  const {screen, onDismissInvite} = await renderGate("access_code");
  const form = screen.getByRole("button", {name: "Continue with email"});
  await expect.element(screen.getByRole("alert")).toBeVisible();
  await expect.element(form).toBeDisabled();
  isUp = true;
  await screen.getByRole("button", {name: "Retry invitation"}).click();
  await expect.element(screen.getByText("Invite · 9F3A")).toBeVisible();
  await expect.element(screen.getByLabelText("Email address")).toHaveFocus();

  await screen.getByLabelText("Email address").fill("grace@lumora.test");
  await form.click();
  await expect.element(screen.getByRole("heading", {name: "Check your inbox."})).toHaveFocus();
  expect(request).toHaveBeenCalledWith(expect.objectContaining({invitationCode: "access_code"}));
  expect(onDismissInvite).not.toHaveBeenCalled();
});

test("returns the focus to the field when the address is rejected", async () => {
  const response = Promise.withResolvers<number>();
  fakeService({"POST /account/magic-link/request": () => response.promise});
  const {screen} = await renderGate();
  const field = screen.getByLabelText("Email address");
  await field.fill("ada@lumora.test");
  await screen.getByRole("button", {name: "Continue with email"}).click();
  await expect.element(field).toBeDisabled();
  response.resolve(403);
  await expect.element(screen.getByRole("alert")).toBeVisible();
  await expect.element(field).toHaveFocus();
});

test("animates nothing but the welcome emblem while idle", async () => {
  fakeService({});
  const {screen} = await renderGate();
  await expect.element(screen.getByLabelText("Email address")).toBeVisible();
  const animations = (selector: string) => document.querySelector(selector)?.getAnimations({subtree: true});
  await expect.poll(() => animations(".cube-scene")?.length).toBeGreaterThan(0);
  expect(animations(".aquariums")).toEqual([]);
});

test("allows a resend after 30 s and shows when the link has expired", async () => {
  fakeService({
    "POST /account/magic-link/request": () => ({requestId: SECRET, expiresAt: Date.now() + HOUR}),
    "POST /account/magic-link/cancel": {},
    "GET /account/config": {emailDelivery: "email"},
  });
  const {screen} = await renderGate();
  await screen.getByLabelText("Email address").fill("ada@lumora.test");
  await screen.getByRole("button", {name: "Continue with email"}).click();
  await expect.element(screen.getByRole("button", {name: /^Resend link in \d+s$/})).toBeDisabled();

  vi.useFakeTimers({toFake: ["Date"]});
  onTestFinished(() => void vi.useRealTimers());
  vi.setSystemTime(Date.now() + 30_000);
  await screen.getByRole("button", {name: "Resend sign-in link"}).click();
  await expect.element(screen.getByText("A new sign-in link has been requested.")).toBeVisible();
  vi.setSystemTime(Date.now() + HOUR);
  await expect.element(screen.getByRole("heading", {name: "Your sign-in link expired"})).toBeVisible();
  await expect.element(screen.getByRole("button", {name: "Send a new sign-in link"})).toBeEnabled();
});

test("completes once with a link that arrived while the page was closed", async () => {
  const record = {requestId: SECRET, verifier: SECRET, code: SECRET, email: ADA.email};
  const times = {requestedAt: Date.now(), expiresAt: Date.now() + HOUR};
  localStorage.setItem("lumora:v2:magic-link-pending", JSON.stringify({...record, ...times}));
  let isUp = false;
  fakeService({
    "POST /account/magic-link/exchange": () =>
      isUp ? {status: "complete", token: "token-of-ada", user: ADA} : 503,
  });
  const {screen, onAuthenticated} = await renderGate();
  await expect.element(screen.getByText("Request failed (503). Try again.")).toBeVisible();
  isUp = true;
  await screen.getByRole("button", {name: "Try sign-in again"}).click();
  await expect.poll(() => onAuthenticated.mock.calls).toEqual([[{token: "token-of-ada", user: ADA}]]);
});
