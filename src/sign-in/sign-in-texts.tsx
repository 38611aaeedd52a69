import type {ReactNode} from "react";
import type {MagicLinkMetadata} from "#shared/bridge/account.ts";
import {native} from "../lib/bridge.ts";
import type {RelayState} from "./use-sign-in.ts";

export function openLinkText(hasInvitation: boolean): string {
  if (native)
    return "Open the link on this computer. Lumora will finish signing you in; allow your browser to open the app if asked.";
  // The link takes an invitation to its own tab. Everything else continues in this one.
  const next = hasInvitation ? "continue in the new tab" : "return to this tab";
  return `Open the link in this browser on this device, then ${next}. Keep this tab open while signing in.`;
}

export function resentText(delivery: string): string {
  return delivery === "local"
    ? "A new sign-in link is ready in the operator’s local email outbox."
    : "A new sign-in link has been requested.";
}

export function deliveryText(delivery: string): string {
  if (delivery === "local")
    return "Local development mode. Your sign-in link is in the operator’s local email outbox.";
  return delivery === "email"
    ? "Check your inbox and spam folder for your sign-in link."
    : "Your sign-in link is ready to open.";
}

export interface SignInState {
  readonly relay: RelayState | null;
  readonly completing: boolean;
  readonly isExpired: boolean;
  readonly pending: MagicLinkMetadata | null;
  readonly isAccess: boolean;
  readonly signupMode: string;
}

/** The heading and body for the first state that applies. */
export function screenText(state: SignInState): {readonly heading: string; readonly body: ReactNode} {
  const {relay, completing, isExpired, pending, isAccess, signupMode} = state;
  if (relay === "waiting")
    return {
      heading: "Finishing your sign-in…",
      body: "Your link was sent to the browser tab where you requested it. This tab updates as soon as that tab finishes signing in.",
    };
  if (relay === "complete")
    return {
      heading: "You’re signed in",
      body: "Sign-in finished in the tab where you requested the link. This tab follows in a moment, or you can sign in here as well.",
    };
  if (completing)
    return {
      heading: "Signing you in…",
      body: "Finishing sign-in. This window will update automatically.",
    };
  if (pending && isExpired)
    return {
      heading: "Your sign-in link expired",
      body: (
        <>
          Request a new link for <strong>{pending.email}</strong> to continue.
        </>
      ),
    };
  if (pending)
    return {
      heading: "Check your inbox.",
      body: (
        <>
          Open the sign-in link for <strong>{pending.email}</strong> to continue.
        </>
      ),
    };
  const heading = "Sign in to Lumora";
  if (isAccess) return {heading, body: "Your friend saved you a spot. Verify your email to join Lumora."};
  if (signupMode === "invite-only")
    return {
      heading,
      body: "Already a member? Enter your email to sign in. New members need an invitation from a friend.",
    };
  return {
    heading,
    body: "Enter your email to sign in or create an account. We’ll send you a sign-in link.",
  };
}
