import {fieldOf} from "#shared/service/fields.ts";
import {type AccountUser, accountUserSchema} from "#shared/service/records.ts";
import {bridge} from "../bridge.ts";
import {getAccountToken} from "./account-token.ts";
import {ApiError, api, isTokenRefusal} from "./api.ts";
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
  /** Bypasses the service's session cache, for use after a profile change. */
  readonly fresh?: boolean;
}

/** Returns the token's user, or undefined if there is no session or the email is unverified. */
export async function loadVerifiedUser({
  fresh,
  ...options
}: SessionRequest = {}): Promise<AccountUser | undefined> {
  const response = await api(`/auth/get-session${fresh ? "?disableCookieCache=true" : ""}`, options);
  const user = accountUserSchema.safeParse(fieldOf(response, "user")).data;
  return user?.emailVerified ? user : undefined;
}

export async function confirmSession(token: string, signal?: AbortSignal): Promise<ConfirmedSession> {
  const user = await loadVerifiedUser({token, signal});
  if (!user) throw notConfirmed();
  return confirmedSession(token, user);
}

export type TokenVerdict = "valid" | "invalid" | "unavailable";

/** Validates a token. If the current account's token is rejected, the session expires. */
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

/** Prepares the other windows for an account change. Returns false if one has unsaved edits. */
export async function requestAccountChange(): Promise<boolean> {
  try {
    return (await bridge()?.prepareAccountChange?.())?.ok !== false;
  } catch {
    return true;
  }
}

/** Releases the other windows after an abandoned account change. */
export async function cancelAccountChange(): Promise<void> {
  try {
    await bridge()?.cancelAccountChange?.();
  } catch {
    // The main process releases them anyway after a minute.
  }
}
