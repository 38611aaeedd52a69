import {type ApiRequest, api, errorStatus} from "#src/lib/service/api.ts";
import {createStore, type ReadableStore} from "#src/lib/state/store.ts";
import {MODELS_TIMEOUT_MS} from "../catalog-polling.ts";
import {type StatusCache, statusCache} from "./status-cache.ts";

/** The control that started a save, so that a failure is shown beside it. */
export type SaveSource = "switch" | "model-menu";

interface PreferenceSave {
  readonly accountId: string;
  readonly value: boolean;
  readonly source: SaveSource;
  readonly token?: string | undefined;
  readonly onSaved?: () => void;
}

/** A save that is running or has failed. */
export interface DecisionSaveState extends PreferenceSave {
  readonly pending: boolean;
  readonly error: string;
}

/** Saves the account's smart-routing switch and updates the cached statuses with the outcome. */
export function createPreferenceSaver(cache: StatusCache, request: ApiRequest = api) {
  const store = createStore<DecisionSaveState | undefined>(undefined);
  let currentAccount: string | undefined;
  let queue = Promise.resolve();

  const send = async (save: DecisionSaveState) => {
    const isLatest = () => store.get() === save;
    if (!isLatest()) return;
    const {accountId, value, token} = save;
    try {
      const body = {smartRouting: value};
      await request("/decisions/preference", {method: "POST", body, token, timeoutMs: MODELS_TIMEOUT_MS});
      if (isLatest()) save.onSaved?.();
      if ((currentAccount ?? accountId) === accountId) cache.applySavedSetting(value ? "on" : "off");
    } catch (error) {
      if (errorStatus(error) === 404) cache.markRouterAbsent();
      else if (isLatest()) store.set({...save, pending: false, error: "Couldn’t save"});
    }
    if (isLatest()) store.set(undefined);
  };

  const saveState: ReadableStore<DecisionSaveState | undefined> = store;
  return {
    saveState,

    /** Saves never overlap, and one that is superseded before its turn is not sent. Never rejects. */
    saveDecisionPreference(save: PreferenceSave): Promise<void> {
      const state = {...save, pending: true, error: ""};
      store.set(state);
      queue = queue.then(() => send(state));
      return queue;
    },

    /** Clears the previous account's statuses and save errors. */
    switchDecisionAccount(accountId: string): void {
      if (!accountId || accountId === currentAccount) return;
      const isFirst = currentAccount === undefined;
      currentAccount = accountId;
      if (isFirst) return;
      cache.dropOtherAccounts(accountId);
      store.update(save => (save?.accountId === accountId ? save : undefined));
    },
  };
}

export const {saveState, saveDecisionPreference, switchDecisionAccount} = createPreferenceSaver(statusCache);
