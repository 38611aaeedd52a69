import * as z from "zod/mini";
import {type Thread, threadSchema} from "#shared/service/records.ts";
import {isTyping} from "#src/lib/focus.ts";
import {api, apiPath, errorText, REQUEST_TIMEOUT_MS} from "#src/lib/service/api.ts";
import {addSeenThreads, asUnconfirmed, initialThreadId, pickActiveThread} from "../sessions/session-order.ts";
import type {StudioCore} from "./studio-core.ts";
import {focusComposer, recoverComposerFocus} from "./studio-focus.ts";

const archiveResponseSchema = z.pick(threadSchema, {archivedAt: true});

/** The composer's drafts and attachments, which must survive the deletion of their session. */
export interface UnsentWork {
  /** The session has a draft, or the composer last showed it with attachments. */
  readonly holdsWork: (threadId: string) => boolean;
  /** Moves the draft and the attachments, each unless the target has its own. */
  readonly moveWork: (fromThreadId: string, toThreadId: string) => void;
}

/** Chooses the session on screen, and creates and archives sessions. */
export function createSessionOperations(core: StudioCore) {
  const {connection, state, token, save} = core;
  const roomId = connection.room.get().id;
  const seen = new Set(connection.room.get().threads.map(({id}) => id));
  let isReplacing = false;

  const show = (threadId: string, apply = state.patch) => {
    apply({threadId});
    core.keepAtBottom();
  };

  const selectSession = (threadId: string): void => {
    save({threadId, mobilePane: "chat"});
    core.closeMobileSidebar("session");
    state.patch({followNewest: false, followedMemberId: null, mobilePane: "chat"});
    show(threadId);
  };

  const postThread = () =>
    api(apiPath`/rooms/${roomId}/threads`, {
      method: "POST",
      body: {},
      token,
      schema: threadSchema,
      timeoutMs: REQUEST_TIMEOUT_MS,
    });

  const addToRoom = (thread: Thread) =>
    connection.setRoom(room =>
      room.threads.some(({id}) => id === thread.id)
        ? room
        : {...room, threads: [...room.threads, asUnconfirmed(thread)]},
    );

  /** The selection stays on the deleted session, which keeps the composer busy, until its work has a new home. */
  const replaceSession = async (from: string, work: UnsentWork) => {
    isReplacing = true;
    state.patch({followNewest: false});
    // If no session can be created, the newest active one takes the work.
    const created = await postThread().catch(() => undefined);
    if (created) addToRoom(created);
    isReplacing = false;
    const {threads, messages} = connection.room.get();
    const target = created?.id ?? initialThreadId(threads, messages);
    if (!target || target === from) return;
    work.moveWork(from, target);
    if (state.get().threadId !== from) return;
    show(target);
    recoverComposerFocus();
  };

  const reconcileSelection = (work: UnsentWork) => {
    const {threads, messages} = connection.room.get();
    const {threadId, followNewest, conversationsCopying, conversationsCopied} = state.get();
    // The last copied sessions can arrive after the copy has reported its end.
    const isCopying =
      conversationsCopying ||
      (conversationsCopied &&
        threads.some(({id, imported, source}) => (imported || source) && !seen.has(id)));
    const candidate = pickActiveThread(seen, threadId, threads, messages, followNewest && isCopying);
    addSeenThreads(seen, threads);
    if (isReplacing) return;

    const hasVanished = seen.has(threadId) && !threads.some(({id}) => id === threadId);
    if (hasVanished && work.holdsWork(threadId)) void replaceSession(threadId, work);
    else if (candidate !== threadId) show(candidate, core.replaceScreen);
  };

  return {
    selectSession,

    /** Call on any interaction with the session on screen, so that arriving sessions no longer replace it. */
    stopFollowingNewest: (): void => state.patch({followNewest: false}),

    /** Never rejects: a failure is shown as a notice. */
    async createSession(): Promise<void> {
      const {creatingSession, dialog} = state.get();
      if (creatingSession) return;
      const {activeElement} = document;
      core.removeNotice({owner: "new-session"});
      state.patch({creatingSession: true});
      try {
        const thread = await postThread();
        // Otherwise the rest of what the user has begun to type elsewhere would go to the composer.
        if (!isTyping() || document.activeElement === activeElement) focusComposer();
        selectSession(thread.id);
        addToRoom(thread);
      } catch (error) {
        core.showNotice({owner: "new-session", text: errorText(error)});
      } finally {
        // Not a dialog that has been opened since. After a failure too, because it covers the notice.
        state.patch({creatingSession: false, ...(state.get().dialog === dialog && {dialog: null})});
      }
    },

    async setSessionArchived(threadId: string, archived: boolean): Promise<void> {
      state.patch({followNewest: false});
      const {archivedAt} = await api(apiPath`/rooms/${roomId}/threads/${threadId}`, {
        method: "PATCH",
        body: {archived},
        token,
        schema: archiveResponseSchema,
        timeoutMs: REQUEST_TIMEOUT_MS,
      });
      connection.setRoom(room => ({
        ...room,
        threads: room.threads.map(thread => (thread.id === threadId ? {...thread, archivedAt} : thread)),
      }));
    },

    /** Keeps the selection valid as the room's session list changes. Returns a dispose function. */
    watchSessions(work: UnsentWork): () => void {
      let {threads} = connection.room.get();
      return connection.room.subscribe(() => {
        if (connection.room.get().threads === threads) return;
        ({threads} = connection.room.get());
        reconcileSelection(work);
      });
    },
  };
}
