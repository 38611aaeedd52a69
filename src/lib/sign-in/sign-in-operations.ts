import type {MagicLinkMetadata} from "#shared/bridge/account.ts";
import {fieldOf, textOf} from "#shared/service/fields.ts";
import {accountUserSchema} from "#shared/service/records.ts";
import {
  type ConfirmedSession,
  confirmedSession,
  confirmSession,
  notConfirmed,
} from "../account/session-check.ts";
import type {RelayResult} from "./sign-in-relay.ts";

export type SignInCompletion = ConfirmedSession | {readonly status: "pending"};

export const PENDING: SignInCompletion = {status: "pending"};

/** What became of the link that this page was opened with. */
export interface CallbackOutcome {
  readonly received: boolean;
  /** The link answers the request that this browser holds. */
  readonly matched: boolean;
  /** Another tab holds the request and took the link. */
  readonly relayed?: boolean;
}

export const NO_CALLBACK: CallbackOutcome = {received: false, matched: false};

/** Signing in by a mailed link. The desktop program and a browser offer the same operations. */
export interface SignInOperations {
  requestSignInLink(email: string, invitationCode?: string): Promise<MagicLinkMetadata>;
  /** The request that waits for its link. Fails once when a saved one had to be dropped. */
  getPendingSignIn(): Promise<MagicLinkMetadata | null>;
  finishSignInLink(signal?: AbortSignal): Promise<SignInCompletion>;
  cancelSignIn(): Promise<void>;
  /** Tells of each link that arrives: the id of the request it answers, or "" when it answers none. */
  onSignInLink(listener: (requestId: string) => void): () => void;
  consumeSignInCallback(onRelayResult?: (result: RelayResult) => void): Promise<CallbackOutcome>;
  /** Tells when another tab of this browser has signed in. */
  followSignInFromOtherTabs(listener: (session: ConfirmedSession) => void): () => void;
  clearSignInCallback(): void;
}

/** Reads the answer to an exchange. */
export async function completionOf(answer: unknown, signal?: AbortSignal): Promise<SignInCompletion> {
  if (fieldOf(answer, "status") !== "complete") return PENDING;
  const token = textOf(answer, "token");
  if (!token) throw notConfirmed();
  const user = accountUserSchema.safeParse(fieldOf(answer, "user")).data;
  return user ? confirmedSession(token, user) : confirmSession(token, signal);
}
