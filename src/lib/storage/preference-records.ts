import {isNonArrayObject} from "#shared/service/fields.ts";
import {readLocalJson, rootStorage} from "./web-storage.ts";

export type PreferenceRecord = Readonly<Record<string, unknown>>;

type AccountId = string | null | undefined;

export const preferencesKey = (accountId: string, area: string, scope: string): string =>
  `lumora:preferences:v1:${JSON.stringify([accountId, area, scope])}`;

/** The account's stored record for an area and scope. Empty when it is missing or unreadable. */
export function readPreferences(accountId: AccountId, area: string, scope: string): PreferenceRecord {
  if (!accountId) return {};
  const value = readLocalJson(preferencesKey(accountId, area, scope));
  return isNonArrayObject(value) ? value : {};
}

/** Merges fields into the stored record, keeping those that another window wrote. Never throws. */
export function patchPreferences(accountId: AccountId, area: string, scope: string, patch: object): void {
  if (!accountId) return;
  try {
    const record = {...readPreferences(accountId, area, scope), ...patch};
    rootStorage()?.setItem(preferencesKey(accountId, area, scope), JSON.stringify(record));
  } catch {
    // Losing a preference is not worth an error message.
  }
}
