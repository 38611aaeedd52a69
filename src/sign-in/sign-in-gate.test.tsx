import {beforeEach, expect, onTestFinished, test, vi} from "vitest";
import {render} from "vitest-browser-react";
import {fakeService} from "../testing/fake-service.ts";
import {ADA} from "../testing/records.ts";
import "../styles/base.css";
import {SignInGate} from "./sign-in-gate.tsx";

const SECRET = "s".repeat(43);
const HOUR = 3_600_000;

beforeEach(() => {
  localStorage.clear();
  history.replaceState(null, "", location.pathname);
});

async function renderGate(invite = "") {
  const onAuthenticated = vi.fn(async () => undefined);
  const onDismissInvite = vi.fn();
  const gate = (
    <SignInGate
      invite={invite}
      notice=""
      onAuthenticated={onAuthenticated}
      onDismissInvite={onDismissInvite}
    />
  );
  return {screen: await render(gate), onAuthenticated, onDismissInvite};
}

test("a new member's form opens once the invitation has proved good", async () => {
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

  await screen.getByLabelText("Email address").fill("grace@lumora.test");
  await form.click();
  await expect.element(screen.getByRole("heading", {name: "Check your inbox."})).toHaveFocus();
  expect(request).toHaveBeenCalledWith(expect.objectContaining({invitationCode: "access_code"}));
  expect(onDismissInvite).not.toHaveBeenCalled();
});

test("a link can be asked for again after half a minute, and expires", async () => {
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

test("a link that came while the page was closed finishes the sign-in once", async () => {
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
