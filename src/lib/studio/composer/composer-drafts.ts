import {createStore, type ReadableStore} from "#src/lib/state/store.ts";
import {onVisible} from "#src/lib/state/wake-sources.ts";
import {accountKey, createPreferences} from "#src/lib/storage/preferences.ts";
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

/**
 * One member's unsent text per session. The account's windows share the stored text, but each keeps what was typed in
 * it, and its field changes only with its own edits and when another window has sent the same text.
 */
export function createComposerDrafts({accountId, roomId, memberId}: DraftOwner) {
  /** What was typed here, and "" once it was sent. Also covers storage that refuses a write. */
  const memory = new Map<string, string>();
  /** The text in the field. */
  let shown = {threadId: "", text: "", revision: -1};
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

  /** Another window's newer text stays. */
  const forgetStored = (threadId: string, text: string): void => {
    if (readStored(threadId) === text) forget(nameOf(threadId));
  };

  /** Lets an empty field take up what another window has stored since. */
  const forgetCleared = (threadId: string): void => {
    if (memory.get(threadId) === "") memory.delete(threadId);
  };

  /** A sent draft is removed from storage, whereas one that the user deletes is stored as "". */
  const onStorage = ({key, oldValue, newValue}: StorageEvent): void => {
    const isOfKey = (threadId: string) => key === accountKey(accountId, nameOf(threadId));
    const threadId = [shown.threadId, ...memory.keys()].find(isOfKey);
    if (threadId === undefined || newValue !== null) return;
    // The field may show a draft that was restored from storage, which another window has replaced since.
    const text = threadId === shown.threadId ? shown.text : memory.get(threadId);
    if (oldValue === JSON.stringify(text)) {
      memory.set(threadId, "");
      notify();
    } else if (text) write(threadId, text);
  };

  return {
    read,
    write,

    /** The text for the field of the session on screen. */
    show(threadId: string): string {
      const isSelected = shown.threadId === threadId;
      if (isSelected && shown.revision === revision.get()) return shown.text;
      if (!isSelected) forgetCleared(threadId);
      shown = {threadId, text: read(threadId), revision: revision.get()};
      return shown.text;
    },

    /** Clears the sent text. Whatever has replaced it, here or in another window, stays. */
    clearSent(threadId: string, draft: string): void {
      memory.set(threadId, remainingDraft({draft}, memory.get(threadId) ?? draft));
      forgetStored(threadId, draft);
      notify();
    },

    /** Does nothing if the target has a draft of its own. */
    move(fromThreadId: string, toThreadId: string): void {
      const text = read(fromThreadId);
      if (!text || read(toThreadId)) return;
      memory.delete(fromThreadId);
      forgetStored(fromThreadId, text);
      write(toThreadId, text);
    },

    /** Follows the account's other windows. Returns a dispose function. */
    watch(): () => void {
      window.addEventListener("storage", onStorage);
      // Nobody has read the field of a hidden tab, so it may change.
      const stop = onVisible(() => {
        forgetCleared(shown.threadId);
        notify();
      });
      return () => {
        window.removeEventListener("storage", onStorage);
        stop();
      };
    },

    /** Changes whenever any draft may have. */
    revision: revision satisfies ReadableStore<number>,
  };
}
