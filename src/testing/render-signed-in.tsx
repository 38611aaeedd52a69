import type {ReactNode} from "react";
import {onTestFinished} from "vitest";
import {render} from "vitest-browser-react";
import type {AccountSession} from "#shared/service/records.ts";
import {setMemoryAccountToken} from "../lib/service/account-token.ts";
import {setPreferenceScope} from "../lib/storage/preferences.ts";
import "../styles/base.css";
import {ADA_ACCOUNT} from "./records.ts";

/** Sets the current token and preference scope. Signs out when the test ends. */
export function signIn({user, token}: AccountSession = ADA_ACCOUNT): void {
  setMemoryAccountToken(token);
  setPreferenceScope(user.id);
  onTestFinished(() => {
    setMemoryAccountToken(null);
    setPreferenceScope(null);
  });
}

/** Renders a screen with the base styles for a signed-in account. Call `signIn` first to seed preferences. */
export async function renderSignedIn(screen: ReactNode, account: AccountSession = ADA_ACCOUNT) {
  signIn(account);
  const rendered = await render(screen);
  // These hooks run in reverse order, so the screen unmounts while still signed in.
  onTestFinished(() => rendered.unmount());
  return rendered;
}
