import {addLeaveTask} from "./leave-guards.ts";

const SHARED_EDITS_FLUSH_MS = 3_000;
const SHARED_EDITS_WARNING_WINDOW_MS = 60_000;
export const SHARED_EDITS_WARNING =
  "Your latest shared-file edits haven’t reached the server yet. Leave again to go without them, or wait until you’re back online.";

/** The connection of a shared document, as far as a leave looks at it. */
export interface SharedEdits {
  readonly hasUnsyncedChanges: boolean;
  on(event: "unsyncedChanges", listener: () => void): unknown;
  off(event: "unsyncedChanges", listener: () => void): unknown;
}

type ShowWarning = (text: string) => void;

/** When the user was last warned about a connection's edits. */
const warnedAt = new WeakMap<SharedEdits, number>();
const untouched = new WeakSet<SharedEdits>();

/**
 * Says whether the user has changed the document since it last matched the server. A connection also counts as
 * unsynced while it greets the server, and for good once the project is refused: nothing is lost by leaving it.
 */
export function markSharedEdits(connection: SharedEdits, hasEdits: boolean): void {
  if (hasEdits) untouched.delete(connection);
  else untouched.add(connection);
}

const isFlushed = (connection: SharedEdits) => !connection.hasUnsyncedChanges || untouched.has(connection);

/**
 * Gives the latest edits time to reach the server. False keeps the user, with a warning; leaving again within a
 * minute goes without them.
 */
export async function waitForSharedEditsFlush(
  connection: SharedEdits,
  warn: ShowWarning,
  ms: number = SHARED_EDITS_FLUSH_MS,
  now: () => number = Date.now,
): Promise<boolean> {
  if (isFlushed(connection)) return true;
  const lastWarning = warnedAt.get(connection);
  if (lastWarning !== undefined && now() - lastWarning < SHARED_EDITS_WARNING_WINDOW_MS) return true;

  const {promise, resolve} = Promise.withResolvers<boolean>();
  const look = () => {
    if (isFlushed(connection)) resolve(true);
  };
  const timer = setTimeout(() => resolve(false), ms);
  connection.on("unsyncedChanges", look);
  const hasFlushed = await promise;
  clearTimeout(timer);
  connection.off("unsyncedChanges", look);

  if (hasFlushed) return true;
  warnedAt.set(connection, now());
  warn(SHARED_EDITS_WARNING);
  return false;
}

const protectedEdits = new Set<() => Promise<boolean>>();

/** Has every way out of the project, and of the window, wait for its shared edits. */
export function protectSharedEdits(connection: SharedEdits, warn: ShowWarning): () => void {
  const flush = () => waitForSharedEditsFlush(connection, warn);
  const removeTask = addLeaveTask(flush);
  protectedEdits.add(flush);
  return () => {
    removeTask();
    protectedEdits.delete(flush);
  };
}

/** False when edits have not reached the server, and the user has just been told so. */
export async function flushSharedEdits(): Promise<boolean> {
  const outcomes = await Promise.all([...protectedEdits].map(flush => flush()));
  return outcomes.every(Boolean);
}
