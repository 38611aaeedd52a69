/**
 * Unsaved drafts of an account whose session expired. They stay in this window's memory until the account opens their
 * project again.
 */

import {createLeavePrompt} from "./leave-prompt.ts";

interface Keeper {
  keep(): void;
  clear(): void;
  isEmpty(): boolean;
}

const keepers: Keeper[] = [];
let ownerId: string | undefined;

/** Creates the store for one kind of editor, which has at most one draft per project. */
export function createKeptDrafts<Draft>() {
  const editors = new Map<string, () => Draft | null>();
  const kept = new Map<string, Draft>();
  keepers.push({
    keep() {
      for (const [projectId, unsavedDraft] of editors) {
        const draft = unsavedDraft();
        if (draft) kept.set(projectId, draft);
      }
    },
    clear: () => kept.clear(),
    isEmpty: () => kept.size === 0,
  });

  return {
    get: (projectId: string): Draft | undefined => kept.get(projectId),

    /** Hands the project's draft over to its editor. Returns a function that unregisters the editor. */
    attach(projectId: string, unsavedDraft: () => Draft | null): () => void {
      kept.delete(projectId);
      editors.set(projectId, unsavedDraft);
      return () => editors.delete(projectId);
    },
  };
}

/** Must be called before the expired session's project unmounts. */
export function keepUnsavedDrafts(accountId: string): void {
  dropKeptDrafts(accountId);
  ownerId = accountId;
  for (const keeper of keepers) keeper.keep();
}

/** Drops the drafts, unless they belong to the given account. */
export function dropKeptDrafts(exceptAccountId?: string): void {
  if (exceptAccountId !== undefined && exceptAccountId === ownerId) return;
  for (const keeper of keepers) keeper.clear();
}

export const hasKeptDrafts = (): boolean => !keepers.every(keeper => keeper.isEmpty());

export const keptDraftsPrompt = createLeavePrompt();

/** Asks the user before the window closes or the account signs out, if drafts would be lost. */
export const mayDropKeptDrafts = async (): Promise<boolean> => !hasKeptDrafts() || keptDraftsPrompt.ask();
