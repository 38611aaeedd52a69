import {native} from "../bridge.ts";
import {createBrowserSignIn} from "./browser-sign-in.ts";
import {createDesktopSignIn} from "./desktop-sign-in.ts";
import type {SignInOperations} from "./sign-in-operations.ts";

export {checkAccountSession, confirmSession} from "../service/session-check.ts";
export type {CallbackOutcome, SignInCompletion} from "./sign-in-operations.ts";
export type {RelayResult} from "./sign-in-relay.ts";

function chooseSignIn(): SignInOperations {
  if (native) return createDesktopSignIn();
  const signIn = createBrowserSignIn();
  signIn.holdSignInCallback();
  return signIn;
}

export const {
  requestSignInLink,
  getPendingSignIn,
  finishSignInLink,
  cancelSignIn,
  onSignInLink,
  consumeSignInCallback,
  followSignInFromOtherTabs,
  clearSignInCallback,
} = chooseSignIn();
