import {addLeaveTask} from "./leave-guards.ts";

const SHARED_EDITS_FLUSH_MS = 3_000;
const SHARED_EDITS_WARNING_WINDOW_MS = 60_000;
export const SHARED_EDITS_WARNING =
  "Your latest shared-file edits haven’t reached the server yet. Leave again to go without them, or wait until you’re back online.";

/** The part of the collaboration provider that a flush needs. */
export interface SharedEdits {
  readonly hasUnsyncedChanges: boolean;
  on(event: "unsyncedChanges", listener: () => void): unknown;
  off(event: "unsyncedChanges", listener: () => void): unknown;
}

type ShowWarning = (text: string) => void;

/** When the user was last warned, per connection. */
const unsyncedLeaveWarnings = new WeakMap<SharedEdits, number>();
const untouched = new WeakSet<SharedEdits>();

/**
 * Records whether the user has edited the document since its last sync. A provider also reports unsynced changes
 * during its handshake, and forever once access is denied, although leaving then loses nothing.
 */
export function markSharedEdits(connection: SharedEdits, hasEdits: boolean): void {
  if (hasEdits) untouched.delete(connection);
  else untouched.add(connection);
}

const isFlushed = (connection: SharedEdits) => !connection.hasUnsyncedChanges || untouched.has(connection);

/**
 * Waits for pending edits to sync. On timeout it warns and returns false; a second attempt within a minute proceeds
 * without them.
 */
export async function waitForSharedEditsFlush(
  connection: SharedEdits,
  warn: ShowWarning,
  ms: number = SHARED_EDITS_FLUSH_MS,
  now: () => number = Date.now,
): Promise<boolean> {
  if (isFlushed(connection)) return true;
  const lastWarning = unsyncedLeaveWarnings.get(connection);
  if (lastWarning !== undefined && now() - lastWarning < SHARED_EDITS_WARNING_WINDOW_MS) return true;

  const {promise, resolve} = Promise.withResolvers<boolean>();
  const checkSynced = () => {
    if (isFlushed(connection)) resolve(true);
  };
  const timer = setTimeout(() => resolve(false), ms);
  connection.on("unsyncedChanges", checkSynced);
  const hasFlushed = await promise;
  clearTimeout(timer);
  connection.off("unsyncedChanges", checkSynced);

  if (hasFlushed) return true;
  unsyncedLeaveWarnings.set(connection, now());
  warn(SHARED_EDITS_WARNING);
  return false;
}

const protectedEdits = new Map<() => Promise<boolean>, SharedEdits>();

/** Makes leaving the project or closing the window wait for its shared edits. */
export function protectSharedEdits(connection: SharedEdits, warn: ShowWarning): () => void {
  const flush = () => waitForSharedEditsFlush(connection, warn);
  const removeTask = addLeaveTask(flush);
  protectedEdits.set(flush, connection);
  return () => {
    removeTask();
    protectedEdits.delete(flush);
  };
}

/** Returns false when edits are still unsynced and the user has just been warned. */
export async function flushSharedEdits(): Promise<boolean> {
  const outcomes = await Promise.all([...protectedEdits.keys()].map(flush => flush()));
  return outcomes.every(Boolean);
}

/** The synchronous check for `beforeunload`, which cannot wait for a flush. */
export function hasUnsyncedSharedEdits(): boolean {
  return ![...protectedEdits.values()].every(isFlushed);
}
