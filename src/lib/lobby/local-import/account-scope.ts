import {useMemo} from "react";
import {getAccountToken} from "#src/lib/service/account-token.ts";
import {type ApiRequest, api} from "#src/lib/service/api.ts";
import {announceSessionExpired} from "#src/lib/service/session-expired.ts";
import type {StorageArea} from "#src/lib/storage/web-storage.ts";
import {createTranscriptApiClient} from "../transcript-copy/transcript-protocol.ts";
import {ImportStopped} from "./import-failures.ts";
import {type ImportedCheckoutsStore, importedCheckoutsStore} from "./imported-checkouts.ts";

export interface ImportAccount {
  readonly id: string;
  readonly token: string;
}

/** Binds long-running work to the account that started it. */
export interface AccountScope {
  readonly accountId: string;
  readonly serverUrl: string;
  /** The scope's token is still the signed-in one. Always false in a signed-out scope. */
  readonly isSameAccount: () => boolean;
  /** Throws `ImportStopped` once the account has changed. */
  readonly api: ApiRequest;
  readonly transcriptApi: ApiRequest;
  readonly store: ImportedCheckoutsStore;
}

/** Returns the same scope until the account, its token or the service changes. */
export function useAccountScope(
  account: ImportAccount | null,
  serverUrl: string,
  storage: () => StorageArea | undefined,
): AccountScope {
  const accountId = account?.id ?? "";
  const token = account?.token ?? null;

  return useMemo(() => {
    const isSameAccount = () => token !== null && getAccountToken() === token;
    const onUnauthorized = () => {
      if (isSameAccount()) announceSessionExpired();
    };
    return {
      accountId,
      serverUrl,
      isSameAccount,
      async api(path, options) {
        if (!isSameAccount()) throw new ImportStopped();
        return api(path, {...options, token});
      },
      transcriptApi: createTranscriptApiClient({serverUrl, token, onUnauthorized}),
      store: importedCheckoutsStore(storage(), accountId),
    };
  }, [accountId, token, serverUrl, storage]);
}
