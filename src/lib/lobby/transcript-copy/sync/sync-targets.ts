import type {DiscoveryResult} from "#shared/bridge/local-projects.ts";
import {type ImportedCheckouts, linkedRoomFor} from "#src/lib/lobby/local-import/imported-checkouts.ts";

export interface TranscriptSyncTarget {
  readonly roomId: string;
  readonly checkoutPath: string;
}

/** The available checkouts that belong to one of `rooms`. A Tobble link takes precedence over the import record. */
export function linkedCheckoutsFor(
  {projects}: DiscoveryResult,
  rooms: ReadonlySet<string> | null,
  {map, serverUrl}: {readonly map: ImportedCheckouts; readonly serverUrl: string},
): TranscriptSyncTarget[] {
  const targets = new Map<string, TranscriptSyncTarget>();
  for (const checkout of projects.flatMap(({checkouts}) => checkouts)) {
    const {path, available, tobbleProject} = checkout;
    const roomId = tobbleProject || linkedRoomFor(map, checkout, serverUrl, null);
    if (available && roomId && rooms?.has(roomId) && !targets.has(path))
      targets.set(path, {roomId, checkoutPath: path});
  }
  return [...targets.values()];
}

/** Serializes the copies into one project across windows. Rejects if the signal aborts while waiting. */
export async function withTranscriptSyncLock<Result>(
  accountId: string,
  roomId: string,
  signal: AbortSignal,
  task: () => Promise<Result>,
  locks: LockManager | undefined = navigator.locks,
): Promise<Result> {
  return locks
    ? await locks.request(`lumora:transcript-sync:${accountId}:${roomId}`, {signal}, task)
    : task();
}
