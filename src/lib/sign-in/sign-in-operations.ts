import type {MagicLinkMetadata} from "#shared/bridge/account.ts";
import {fieldOf, textOf} from "#shared/service/fields.ts";
import {accountUserSchema} from "#shared/service/records.ts";
import {
  type ConfirmedSession,
  confirmedSession,
  confirmSession,
  notConfirmed,
} from "../service/session-check.ts";
import type {RelayResult} from "./sign-in-relay.ts";

export type SignInCompletion = ConfirmedSession | {readonly status: "pending"};

export const PENDING: SignInCompletion = {status: "pending"};

/** The result of handling the link that this page was opened with. */
export interface CallbackOutcome {
  readonly received: boolean;
  /** The link matches this browser's pending request. */
  readonly matched: boolean;
  /** Another tab has the pending request and accepted the link. */
  readonly relayed?: boolean;
}

export const NO_CALLBACK: CallbackOutcome = {received: false, matched: false};

/** Magic-link sign-in, implemented for the desktop and for browsers. */
export interface SignInOperations {
  requestSignInLink(email: string, invitationCode?: string): Promise<MagicLinkMetadata>;
  /** Returns the pending request. Rejects once after a saved one was discarded. */
  getPendingSignIn(): Promise<MagicLinkMetadata | null>;
  finishSignInLink(signal?: AbortSignal): Promise<SignInCompletion>;
  cancelSignIn(): Promise<void>;
  /** Calls the listener for each incoming link with its request id, or "" if it matches no request. */
  onSignInLink(listener: (requestId: string) => void): () => void;
  consumeSignInCallback(onRelayResult?: (result: RelayResult) => void): Promise<CallbackOutcome>;
  /** Subscribes to sign-ins completed in other tabs. */
  followSignInFromOtherTabs(listener: (session: ConfirmedSession) => void): () => void;
  clearSignInCallback(): void;
}

/** Parses the response of the code exchange. */
export async function completionOf(response: unknown, signal?: AbortSignal): Promise<SignInCompletion> {
  if (fieldOf(response, "status") !== "complete") return PENDING;
  const token = textOf(response, "token");
  if (!token) throw notConfirmed();
  const user = accountUserSchema.safeParse(fieldOf(response, "user")).data;
  return user ? confirmedSession(token, user) : confirmSession(token, signal);
}
