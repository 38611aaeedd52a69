import {errorText} from "../api.ts";
import {bridge, type ShellBridge} from "../bridge.ts";
import {completionOf, NO_CALLBACK, type SignInOperations} from "./sign-in-operations.ts";

/** The shell's answer, or its refusal in the words meant for the user. */
async function answerOf<T>(request: Promise<T> | undefined): Promise<T> {
  try {
    if (request) return await request;
  } catch (error) {
    throw new Error(errorText(error), {cause: error});
  }
  throw new Error(errorText(undefined));
}

/** Signing in through the shell, which keeps the request and takes the links. */
export function createDesktopSignIn(shell: () => ShellBridge | undefined = bridge): SignInOperations {
  return {
    requestSignInLink: (email, invitationCode) =>
      answerOf(
        invitationCode
          ? shell()?.requestMagicLink?.(email, invitationCode)
          : shell()?.requestMagicLink?.(email),
      ),
    getPendingSignIn: () => answerOf(shell()?.getPendingMagicLink?.()),
    finishSignInLink: async signal => completionOf(await answerOf(shell()?.exchangeMagicLink?.()), signal),
    cancelSignIn: () => answerOf(shell()?.cancelMagicLink?.()),
    onSignInLink: listener => shell()?.onMagicLink?.(listener) ?? (() => undefined),
    consumeSignInCallback: async () => NO_CALLBACK,
    followSignInFromOtherTabs: () => () => undefined,
    clearSignInCallback: () => undefined,
  };
}
