import {isSignInSecret} from "./pending-sign-in.ts";

/** The values in an emailed link. Both are null if the link is malformed. */
export interface SignInCallback {
  readonly requestId: string | null;
  readonly code: string | null;
}

export interface SignInLink extends SignInCallback {
  readonly requestId: string;
  readonly code: string;
}

const MALFORMED: SignInCallback = {requestId: null, code: null};

export function isSignInLink(callback: SignInCallback): callback is SignInLink {
  return isSignInSecret(callback.requestId) && isSignInSecret(callback.code);
}

/** Returns undefined if the URL fragment is not a sign-in callback. */
export function parseSignInCallbackFragment(fragment: string): SignInCallback | undefined {
  const values = new URLSearchParams(fragment.replace(/^#/, ""));
  if (!values.has("auth-request") && !values.has("code")) return undefined;
  const callback = {requestId: values.get("auth-request"), code: values.get("code")};
  return values.size === 2 && isSignInLink(callback) ? callback : MALFORMED;
}

/** Access to the page's URL fragment. */
export interface PageAddress {
  fragment(): string;
  /** Removes the fragment without a new history entry, so the code does not stay in the history. */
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

/** Reads the callback and removes it from the URL. */
export function readSignInCallback(address: PageAddress = pageAddress): SignInCallback | undefined {
  const callback = parseSignInCallbackFragment(address.fragment());
  if (callback) address.dropFragment();
  return callback;
}
