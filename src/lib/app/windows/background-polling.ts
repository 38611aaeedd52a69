import type {WakeSource} from "#src/lib/state/wake-sources.ts";
import {type WindowClaimsStore, windowClaims} from "./window-claims.ts";

export const UNFOCUSED_POLL_FLOOR_MS = 20_000;

/** Lengthens a poll interval while another window exists and this one is unfocused. */
export function stretchPollInterval(
  ms: number,
  store: Pick<WindowClaimsStore, "active"> = windowClaims,
  hasFocus: () => boolean = () => document.hasFocus(),
): number {
  return store.active() && !hasFocus() ? Math.max(ms, UNFOCUSED_POLL_FLOOR_MS) : ms;
}

/** `activity`: the project's runs or questions changed. `focus`: its window regained focus. */
export type RoomSignal = "activity" | "focus";
type RoomSignalListener = (kind: RoomSignal) => void;

const listenersByProject = new Map<string, Set<RoomSignalListener>>();

/** Wakes the project's pollers. */
export function signalRoom(projectId: string, kind: RoomSignal): void {
  for (const listener of [...(listenersByProject.get(projectId) ?? [])]) listener(kind);
}

export function subscribeRoomSignal(projectId: string, listener: RoomSignalListener): () => void {
  const listeners = listenersByProject.get(projectId) ?? new Set();
  listenersByProject.set(projectId, listeners.add(listener));
  return () => {
    listeners.delete(listener);
    if (!listeners.size && listenersByProject.get(projectId) === listeners)
      listenersByProject.delete(projectId);
  };
}

/** A poller's wake-up source for a project's signals: all of them, or one kind. */
export function onRoomSignal(projectId: string, only?: RoomSignal): WakeSource {
  return wake =>
    subscribeRoomSignal(projectId, kind => {
      if (!only || kind === only) wake();
    });
}
