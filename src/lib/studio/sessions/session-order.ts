import type {Message, Room, Thread} from "#shared/service/records.ts";

const timeOf = (text: string | undefined) => Date.parse(text ?? "") || 0;

// The session list is re-sorted on every stream delta, and parsing dates would dominate that.
const messageTimes = new WeakMap<Message, number>();

function messageActivity(message: Message): number {
  let time = messageTimes.get(message);
  if (time === undefined) {
    time = Math.max(timeOf(message.createdAt), timeOf(message.completedAt));
    messageTimes.set(message, time);
  }
  return time;
}

/** Most recently active first; ties go to the newer session, then to the lower id. */
export function sortThreadsByActivity(threads: readonly Thread[], messages: readonly Message[]): Thread[] {
  const latest = new Map<string, number>();
  for (const message of messages) {
    const time = messageActivity(message);
    if (time > (latest.get(message.threadId) ?? 0)) latest.set(message.threadId, time);
  }
  return threads
    .map(thread => {
      const created = timeOf(thread.createdAt);
      const activity = Math.max(created, timeOf(thread.imported?.lastActivityAt), latest.get(thread.id) ?? 0);
      return {thread, created, activity};
    })
    .sort((a, b) => b.activity - a.activity || b.created - a.created || (a.thread.id < b.thread.id ? -1 : 1))
    .map(({thread}) => thread);
}

/** The most recently active session that is not archived, or "". */
export function initialThreadId(threads: readonly Thread[], messages: readonly Message[]): string {
  const active = threads.filter(thread => !thread.archivedAt);
  return sortThreadsByActivity(active, messages)[0]?.id ?? "";
}

/**
 * The session to show for a new session list. A current session that was never `seen` in a list is kept: the list
 * may predate its creation.
 */
export function pickActiveThread(
  seen: ReadonlySet<string>,
  current: string,
  threads: readonly Thread[],
  messages: readonly Message[],
  followNewest: boolean,
): string {
  const keepsCurrent = current !== "" && (!seen.has(current) || threads.some(({id}) => id === current));
  if (keepsCurrent && !followNewest) return current;
  return initialThreadId(threads, messages) || current;
}

/** Marks a session that this window adds to the room itself. The first snapshot that lists it replaces the copy. */
export const asUnconfirmed = (thread: Thread) => ({...thread, unconfirmed: true});

/** Adds the sessions that the service has listed to `seen`. */
export function addSeenThreads(seen: Set<string>, threads: readonly Thread[]): void {
  for (const thread of threads) if (!("unconfirmed" in thread)) seen.add(thread.id);
}

/** The project has nothing but the untouched session that it was created with. */
export function isFreshWorkspace({threads, messages}: Pick<Room, "threads" | "messages">): boolean {
  const [only] = threads;
  if (!only || threads.length > 1) return false;
  return only.titlePending === true && !only.imported && !messages.some(({threadId}) => threadId === only.id);
}

/** Another member owns the session, so requests to its agent need their approval. */
export const isForeignThread = (thread: Thread | undefined, memberId: string): boolean =>
  Boolean(thread?.ownerId) && thread?.ownerId !== memberId;
