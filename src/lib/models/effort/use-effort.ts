/*
 * Remembers the chosen effort for each account, harness and model, and loads the levels that the
 * service offers for that pair. The two hooks are independent: one reads and writes a device
 * store, the other polls the service. A stored choice is therefore not checked against the loaded
 * options here.
 */
import {useCallback, useState} from "react";
import {api, apiPath} from "#src/lib/service/api.ts";
import {useResource} from "#src/lib/state/use-resource.ts";
import {useStore} from "#src/lib/state/use-store.ts";
import {createAccountDeviceStore} from "#src/lib/storage/account-device-store.ts";
import {CATALOG_POLLING} from "../catalog-polling.ts";
import type {HarnessId} from "../harness/harness-catalog.ts";
import {type EffortChoice, isEffortChoice} from "./effort-levels.ts";
import {type HarnessOptions, parseHarnessOptions} from "./effort-options.ts";

const EFFORT_PREFERENCE_EVENT = "lumora:effort-preference";
const LOAD_FAILED = "Effort options could not load. Retry, or use Effort default.";

/**
 * JSON keeps the three parts apart even if an id contains a colon or a comma, so two combinations
 * cannot share a key.
 */
const effortPreferenceKey = (accountId: string, harnessId: HarnessId, modelId: string) =>
  `lumora:effort:v1:${JSON.stringify([accountId, harnessId, modelId])}`;

// An account has many of these, so the store is indexed by storage key.
const effortPreferences = createAccountDeviceStore<EffortChoice>({
  // The store's account argument is already the complete storage key.
  name: key => key,
  event: EFFORT_PREFERENCE_EVENT,
  initial: "default",
  // An unknown stored value falls back to "default", which needs no capability revision.
  normalize: stored => (isEffortChoice(stored) ? stored : "default"),
  isSame: Object.is,
  maxLength: 40,
});

/** Each combination of harness and model remembers its own effort. */
export function useEffortPreference(
  accountId: string,
  harnessId: HarnessId,
  modelId: string,
): [EffortChoice, (choice: EffortChoice) => void] {
  const key = effortPreferenceKey(accountId, harnessId, modelId);
  const setChoice = useCallback((choice: EffortChoice) => void effortPreferences.save(key, choice), [key]);
  return [useStore(effortPreferences.forAccount(key)), setChoice];
}

export interface EffortOptionsState {
  /** False during background refreshes. */
  readonly loading: boolean;
  /**
   * Undefined until a load succeeds and again after a failure; no level can be sent then, only the
   * default.
   */
  readonly capabilities: HarnessOptions | undefined;
  readonly error: string | undefined;
  readonly refresh: () => void;
}

/** The effort options of exactly this harness and model: those of the previous pair are dropped at once. */
export function useHarnessEffortOptions(
  accountId: string,
  token: string,
  harnessId: HarnessId,
  modelId: string,
  enabled: boolean,
): EffortOptionsState {
  // Part of the resource key, so raising it makes `refresh` request the options anew.
  const [attempt, setAttempt] = useState(0);
  const {data, error, loading} = useResource(
    enabled && modelId ? [accountId, harnessId, modelId, attempt] : null,
    async signal => {
      const response = await api(apiPath`/harnesses/${harnessId}/options?modelId=${modelId}`, {
        token,
        signal,
      });
      const options = parseHarnessOptions(response, harnessId, modelId);
      // An invalid or mismatched response has to count as a failed load, not as a load without
      // options.
      if (!options) throw new Error(LOAD_FAILED);
      return options;
    },
    CATALOG_POLLING,
  );
  const refresh = useCallback(() => setAttempt(count => count + 1), []);
  // On an error any earlier data is withheld, because its revision may no longer be valid. The
  // message is the same whatever the cause.
  return error === undefined
    ? {loading, capabilities: data, error: undefined, refresh}
    : {loading, capabilities: undefined, error: LOAD_FAILED, refresh};
}
