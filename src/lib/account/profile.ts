import type {AccountSession, AccountUser} from "#shared/service/records.ts";
import {authApi} from "../service/api.ts";

export const ACCOUNT_NAME_MAX_LENGTH = 40;

/** A null `image` restores the avatar derived from the account id. */
type AccountUserUpdate = Pick<AccountUser, "name"> | {readonly image: string | null};

/** Saves a profile change and returns the account with it applied. */
export async function updateProfile(
  account: AccountSession,
  update: AccountUserUpdate,
): Promise<AccountSession> {
  await authApi("/update-user", update);
  return {...account, user: {...account.user, ...update}};
}
