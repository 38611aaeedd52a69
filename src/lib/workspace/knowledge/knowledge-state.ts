import {isTokenRefusal} from "#src/lib/service/api.ts";
import {createStore, type Store} from "#src/lib/state/store.ts";
import {
  type KnowledgeCursor,
  type KnowledgePage,
  knowledgeErrorText,
  type ListedPage,
  type PageRevision,
} from "./knowledge-client.ts";
import {type PageDraft, samePageDraft} from "./page-draft.ts";
import type {PageIndex} from "./page-tree.ts";

export interface PageHistory {
  readonly revisions: readonly PageRevision[];
  readonly nextCursor: KnowledgeCursor | null;
  readonly previewed: KnowledgePage | null;
  readonly loading: boolean;
}

export interface KnowledgeState {
  readonly pages: PageIndex;
  readonly listLoading: boolean;
  readonly query: string;
  readonly results: readonly ListedPage[];
  readonly searching: boolean;
  readonly expanded: ReadonlySet<string>;

  /** The saved revision that the draft is based on; null for a new page. */
  readonly page: KnowledgePage | null;
  readonly draft: PageDraft | null;
  /**
   * A later revision of the open page, held back because the draft has changes. As the merge base, it is also `page`,
   * and remains here until the draft has been saved.
   */
  readonly newer: KnowledgePage | null;
  readonly pageLoading: boolean;
  readonly saving: boolean;
  readonly mode: "preview" | "edit";
  /** Null while the history dialog is closed. */
  readonly history: PageHistory | null;

  /** The half that the narrow layout shows. */
  readonly area: "list" | "page";
  /** Incremented to focus the title field. */
  readonly titleFocusRequest: number;
  readonly error: string;
  readonly notice: string;
  /** Set permanently once the service refuses access. */
  readonly readOnly: boolean;
}

export const createKnowledgeState = (): Store<KnowledgeState> =>
  createStore<KnowledgeState>({
    pages: new Map(),
    listLoading: true,
    query: "",
    results: [],
    searching: false,
    expanded: new Set(),
    page: null,
    draft: null,
    newer: null,
    pageLoading: false,
    saving: false,
    mode: "preview",
    history: null,
    area: "list",
    titleFocusRequest: 0,
    error: "",
    notice: "",
    readOnly: false,
  });

/** A page that was never saved counts as changed even while it is empty. */
export const isPageChanged = ({page, draft}: KnowledgeState): boolean =>
  draft !== null && (!page || !samePageDraft(draft, page));

export function reportError(state: Store<KnowledgeState>, error: unknown): void {
  state.patch({error: knowledgeErrorText(error), readOnly: state.get().readOnly || isTokenRefusal(error)});
}

/** Resolves to the result, or to null if the request was aborted or its failure has been reported. */
export async function settle<Result>(
  state: Store<KnowledgeState>,
  signal: AbortSignal,
  request: Promise<Result>,
): Promise<Result | null> {
  try {
    const result = await request;
    return signal.aborted ? null : result;
  } catch (error) {
    if (!signal.aborted) reportError(state, error);
    return null;
  }
}
