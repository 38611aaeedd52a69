import {fieldOf} from "#shared/service/fields.ts";
import {type AccountUser, accountUserSchema} from "#shared/service/records.ts";
import {ApiError, api, isTokenRefusal} from "../api.ts";
import {bridge} from "../bridge.ts";
import {getAccountToken} from "./account-token.ts";
import {announceSessionExpired} from "./session-expired.ts";

export const notConfirmed = () =>
  new ApiError("Your sign-in could not be confirmed. Please sign in again.", 401);

/** A finished sign-in. */
export interface ConfirmedSession {
  readonly status: "complete";
  readonly token: string;
  readonly user: AccountUser;
  /** The account has no name yet. */
  readonly needsProfile: boolean;
}

export const confirmedSession = (token: string, user: AccountUser): ConfirmedSession => ({
  status: "complete",
  token,
  user,
  needsProfile: !user.name.trim(),
});

interface SessionRequest {
  readonly token?: string;
  readonly signal?: AbortSignal;
  /** Asks past the service's own short memory, after a change of the profile. */
  readonly fresh?: boolean;
}

/** The verified account behind a token, or none when the service knows no such session. */
export async function loadVerifiedUser({
  fresh,
  ...options
}: SessionRequest = {}): Promise<AccountUser | undefined> {
  const answer = await api(`/auth/get-session${fresh ? "?disableCookieCache=true" : ""}`, options);
  const user = accountUserSchema.safeParse(fieldOf(answer, "user")).data;
  return user?.emailVerified ? user : undefined;
}

export async function confirmSession(token: string, signal?: AbortSignal): Promise<ConfirmedSession> {
  const user = await loadVerifiedUser({token, signal});
  if (!user) throw notConfirmed();
  return confirmedSession(token, user);
}

export type TokenVerdict = "valid" | "invalid" | "unavailable";

/** Asks whether a token still stands. A refused one that is the current account's ends its session. */
export async function checkAccountToken(token: string, signal?: AbortSignal): Promise<TokenVerdict> {
  try {
    if (await loadVerifiedUser({token, signal})) return "valid";
  } catch (error) {
    if (!isTokenRefusal(error)) return "unavailable";
  }
  if (token === getAccountToken()) announceSessionExpired();
  return "invalid";
}

export {checkAccountToken as checkAccountSession};

/** Asks the other windows to let go of the account; false when one of them holds unsaved edits. */
export async function requestAccountChange(): Promise<boolean> {
  try {
    return (await bridge()?.prepareAccountChange?.())?.ok !== false;
  } catch {
    return true;
  }
}

/** Lets the other windows go on after a change that did not happen. */
export async function cancelAccountChange(): Promise<void> {
  try {
    await bridge()?.cancelAccountChange?.();
  } catch {
    // The shell gives the windows free by itself after a minute.
  }
}
