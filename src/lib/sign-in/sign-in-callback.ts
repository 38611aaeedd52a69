import {isSignInSecret} from "./pending-sign-in.ts";

/** What an e-mailed link brings to the page. Without its two values it came damaged. */
export interface SignInCallback {
  readonly requestId: string | null;
  readonly code: string | null;
}

export interface SignInLink extends SignInCallback {
  readonly requestId: string;
  readonly code: string;
}

const DAMAGED: SignInCallback = {requestId: null, code: null};

export function isSignInLink(callback: SignInCallback): callback is SignInLink {
  return isSignInSecret(callback.requestId) && isSignInSecret(callback.code);
}

/** Reads an address fragment; undefined when it has nothing to do with a sign-in. */
export function parseSignInCallbackFragment(fragment: string): SignInCallback | undefined {
  const values = new URLSearchParams(fragment.replace(/^#/, ""));
  if (!values.has("auth-request") && !values.has("code")) return undefined;
  const callback = {requestId: values.get("auth-request"), code: values.get("code")};
  return values.size === 2 && isSignInLink(callback) ? callback : DAMAGED;
}

/** The page's address, as the sign-in reads and cleans it. */
export interface PageAddress {
  fragment(): string;
  /** Drops the fragment without a new history entry, so that a code never stays in the address. */
  dropFragment(): void;
  onFragmentChange(listener: () => void): () => void;
}

export const pageAddress: PageAddress = {
  fragment: () => globalThis.location?.hash ?? "",
  dropFragment: () => history.replaceState(history.state, "", location.pathname + location.search),
  onFragmentChange(listener) {
    window.addEventListener("hashchange", listener);
    return () => window.removeEventListener("hashchange", listener);
  },
};

/** Takes the callback out of the page's address. */
export function readSignInCallback(address: PageAddress = pageAddress): SignInCallback | undefined {
  const callback = parseSignInCallbackFragment(address.fragment());
  if (callback) address.dropFragment();
  return callback;
}
