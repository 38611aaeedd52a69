import {parseResponse} from "#src/lib/service/api.ts";
import {PROJECT_SYNC_STATUS_SCHEMA, syncStatusPath} from "#src/lib/workspace/sync/project-sync-status.ts";
import type {AccountScope} from "../account-scope.ts";
import {type ImportsStore, withValue} from "./imports-state.ts";

const TIMEOUT_MS = 20_000;

/** Fetches the sync status of each imported project once, one at a time, to know where Connect and Convert apply. */
export function createSyncStatusLoader({api, serverUrl, isSameAccount}: AccountScope, state: ImportsStore) {
  const requested = new Set<string>();
  let isLoading = false;

  function nextRoomId(): string | undefined {
    const {record, roomIds, githubAvailable} = state.get();
    if (!githubAvailable || !isSameAccount()) return undefined;
    return Object.values(record.entries).find(
      entry => entry.serverUrl === serverUrl && roomIds?.has(entry.roomId) && !requested.has(entry.roomId),
    )?.roomId;
  }

  async function loadMissing(): Promise<void> {
    if (isLoading) return;
    isLoading = true;
    for (let roomId = nextRoomId(); roomId !== undefined; roomId = nextRoomId()) {
      requested.add(roomId);
      try {
        const response = await api(syncStatusPath(roomId), {timeoutMs: TIMEOUT_MS});
        const status = parseResponse(PROJECT_SYNC_STATUS_SCHEMA, response);
        state.patch({syncStatuses: withValue(state.get().syncStatuses, roomId, status)});
      } catch {
        // Without a status, neither is offered.
      }
    }
    isLoading = false;
  }

  return {
    loadMissing,
    reload(roomId: string): void {
      requested.delete(roomId);
      void loadMissing();
    },
  };
}

export type SyncStatusLoader = ReturnType<typeof createSyncStatusLoader>;
