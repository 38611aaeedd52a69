import {isNonArrayObject} from "#shared/service/fields.ts";
import {createStore, type ReadableStore} from "#src/lib/state/store.ts";
import {readSessionJson, writeSessionJson} from "#src/lib/storage/web-storage.ts";

function readEntries(key: string): ReadonlyMap<string, string> {
  const stored = readSessionJson(key);
  const entries = isNonArrayObject(stored) ? Object.entries(stored) : [];
  return new Map(
    entries.flatMap(([threadId, source]) => (typeof source === "string" ? [[threadId, source]] : [])),
  );
}

/**
 * Lets a session take over the attachment list of a deleted one. The list keeps its key, so uploads that are
 * still running finish into it.
 */
export function createAttachmentSessions(accountId: string, roomId: string) {
  const storageKey = `lumora:attachment-threads:${JSON.stringify([accountId, roomId])}`;
  const entries = createStore(readEntries(storageKey));
  const sourceOf = (threadId: string) => entries.get().get(threadId) ?? threadId;

  return {
    entries: entries satisfies ReadableStore<unknown>,

    /** The key of the session's attachment drafts. */
    draftKey: (threadId: string): string => JSON.stringify([accountId, roomId, sourceOf(threadId)]),

    inherit(fromThreadId: string, toThreadId: string): void {
      if (entries.get().has(toThreadId)) return;
      entries.set(new Map(entries.get()).set(toThreadId, sourceOf(fromThreadId)));
      writeSessionJson(storageKey, Object.fromEntries(entries.get()));
    },
  };
}
