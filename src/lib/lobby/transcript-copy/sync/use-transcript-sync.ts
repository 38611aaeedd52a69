import {useEffect, useMemo} from "react";
import type {ShellBridge} from "#src/lib/bridge.ts";
import {type ImportAccount, useAccountScope} from "#src/lib/lobby/local-import/account-scope.ts";
import {useLatest} from "#src/lib/state/use-latest.ts";
import {useStore} from "#src/lib/state/use-store.ts";
import {syncStorage} from "#src/lib/storage/web-storage.ts";
import {createTranscriptSync} from "./transcript-sync.ts";

export interface ContinuousSync {
  /** The account's projects; null until they have loaded. */
  readonly rooms: ReadonlySet<string> | null;
  readonly paused: boolean;
}

export type TranscriptSyncController = ReturnType<typeof useTranscriptSync>;

/** Copies local coding-agent sessions into their projects: on request, and periodically if `continuous` is given. */
export function useTranscriptSync(
  account: ImportAccount | null,
  bridge: ShellBridge | undefined,
  serverUrl: string,
  continuous?: ContinuousSync,
) {
  const scope = useAccountScope(account, serverUrl, syncStorage);
  const sync = useMemo(() => createTranscriptSync(scope, bridge), [scope, bridge]);
  const rooms = useLatest(continuous?.rooms ?? null);
  const isWatching = account !== null && continuous?.paused === false;

  useEffect(() => sync.abort, [sync]);
  useEffect(() => (isWatching ? sync.watch(() => rooms.current) : undefined), [sync, isWatching, rooms]);

  const {status, dismissed, runningRoomId, copiedRoomId} = useStore(sync.state);
  return {
    status: status && !dismissed.includes(status.roomId) ? status : null,
    runningRoomId,
    copiedRoomId,
    start: sync.start,
    dismiss: sync.dismiss,
  };
}
