import {createStore, type ReadableStore} from "#src/lib/state/store.ts";
import {createPreferences} from "#src/lib/storage/preferences.ts";
import {remainingDraft} from "./pending-messages.ts";

/** Shared by the window, so that a send which outlives its Studio still clears the draft in the reopened one. */
const revision = createStore(0);
const notify = () => revision.update(count => count + 1);

const isString = (value: unknown) => typeof value === "string";

interface DraftOwner {
  readonly accountId: string;
  readonly roomId: string;
  readonly memberId: string;
}

/** One member's unsent text per session. Memory takes precedence, because storage may refuse a write. */
export function createComposerDrafts({accountId, roomId, memberId}: DraftOwner) {
  const memory = new Map<string, string>();
  // Pinned to the account: a response can arrive after the window has signed out.
  const {stored, persist, forget, setPreferenceScope} = createPreferences();
  setPreferenceScope(accountId);

  const nameOf = (threadId: string) => `draft:${roomId}:${threadId}:${memberId}`;
  const readStored = (threadId: string) => stored(nameOf(threadId), "", isString);
  const read = (threadId: string): string => memory.get(threadId) ?? readStored(threadId);

  const write = (threadId: string, text: string): void => {
    memory.set(threadId, text);
    persist(nameOf(threadId), text);
    notify();
  };

  return {
    read,
    write,

    /** Clears the sent text. Whatever has replaced it, here or in another window, stays. */
    clearSent(threadId: string, draft: string): void {
      const held = memory.get(threadId);
      if (held !== undefined) memory.set(threadId, remainingDraft({draft}, held));
      persist(nameOf(threadId), remainingDraft({draft}, readStored(threadId)));
      notify();
    },

    /** Does nothing if the target has a draft of its own. */
    move(fromThreadId: string, toThreadId: string): void {
      const text = read(fromThreadId);
      if (!text || read(toThreadId)) return;
      memory.delete(fromThreadId);
      forget(nameOf(fromThreadId));
      write(toThreadId, text);
    },

    /** Changes whenever any draft may have. */
    revision: revision satisfies ReadableStore<number>,
  };
}
