import {createLatestRequest} from "#src/lib/state/latest-request.ts";
import type {Store} from "#src/lib/state/store.ts";
import {type KnowledgeCursor, knowledgeApi, type PageRevision} from "./knowledge-client.ts";
import {type KnowledgeState, type PageHistory, settle} from "./knowledge-state.ts";

const EMPTY_HISTORY: PageHistory = {revisions: [], nextCursor: null, previewed: null, loading: false};

/** Drives the history dialog of the open page. */
export function createPageHistory(projectId: string, state: Store<KnowledgeState>) {
  const request = createLatestRequest();

  async function load(
    history: PageHistory,
    fetchChanges: (pageId: string, signal: AbortSignal) => Promise<Partial<PageHistory>>,
  ): Promise<void> {
    const {page} = state.get();
    if (!page) return;
    const signal = request.next();
    state.patch({history: {...history, loading: true}});
    const changes = await settle(state, signal, fetchChanges(page.id, signal));
    if (!signal.aborted) state.patch({history: {...history, ...changes, loading: false}});
  }

  return {
    /** Opens the dialog, or appends the revisions that are older than the cursor. */
    loadPageHistory(before?: KnowledgeCursor): Promise<void> {
      const history = (before !== undefined && state.get().history) || EMPTY_HISTORY;
      return load(history, async (pageId, signal) => {
        const {pages, nextCursor} = await knowledgeApi.history(projectId, pageId, before, signal);
        return {revisions: [...history.revisions, ...pages], nextCursor};
      });
    },

    previewRevision: ({revision}: PageRevision): Promise<void> =>
      load(state.get().history ?? EMPTY_HISTORY, async (pageId, signal) => ({
        previewed: await knowledgeApi.read(projectId, pageId, signal, revision),
      })),

    closeHistory(): void {
      request.abort();
      state.patch({history: null});
    },
  };
}
