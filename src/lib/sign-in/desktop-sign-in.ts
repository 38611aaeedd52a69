import {bridge, type ShellBridge} from "../bridge.ts";
import {errorText} from "../service/api.ts";
import {completionOf, NO_CALLBACK, type SignInOperations} from "./sign-in-operations.ts";

/** Awaits a bridge call and rethrows failures without the IPC prefix. Throws if the shell lacks the operation. */
async function unwrap<T>(request: Promise<T> | undefined): Promise<T> {
  try {
    if (request) return await request;
  } catch (error) {
    throw new Error(errorText(error), {cause: error});
  }
  throw new Error(errorText(undefined));
}

/** Desktop sign-in: the main process stores the pending request and handles deep links. */
export function createDesktopSignIn(shell: () => ShellBridge | undefined = bridge): SignInOperations {
  return {
    requestSignInLink: (email, invitationCode) =>
      unwrap(
        invitationCode
          ? shell()?.requestMagicLink?.(email, invitationCode)
          : shell()?.requestMagicLink?.(email),
      ),
    getPendingSignIn: () => unwrap(shell()?.getPendingMagicLink?.()),
    finishSignInLink: async signal => completionOf(await unwrap(shell()?.exchangeMagicLink?.()), signal),
    cancelSignIn: () => unwrap(shell()?.cancelMagicLink?.()),
    onSignInLink: listener => shell()?.onMagicLink?.(listener) ?? (() => undefined),
    consumeSignInCallback: async () => NO_CALLBACK,
    followSignInFromOtherTabs: () => () => undefined,
    clearSignInCallback: () => undefined,
  };
}
