import {useEffect, useRef, useState} from "react";
import type {ModelInfo, Room, Thread} from "#shared/service/records.ts";
import {useDecisionActions} from "#src/lib/models/decisions/composer-actions.ts";
import {effortUnavailableReason} from "#src/lib/models/effort/effort-options.ts";
import {useEffortPreference, useHarnessEffortOptions} from "#src/lib/models/effort/use-effort.ts";
import type {HarnessId} from "#src/lib/models/harness/harness-catalog.ts";
import {savedHarnessProblem} from "#src/lib/models/harness/harness-rules.ts";
import {useHarnessSelection} from "#src/lib/models/harness/harness-selection.ts";
import {useHarnessCatalog} from "#src/lib/models/harness/use-harness-catalog.ts";
import {isModelSelectable} from "#src/lib/models/model-menu.ts";
import {findModel} from "#src/lib/models/model-names.ts";
import {usePublishDecisionScope} from "#src/lib/models/routing/decision-scope.ts";
import {MODEL_PREFERENCE, useModelChoice} from "#src/lib/models/routing/model-choice.ts";
import {useRoutingLedger} from "#src/lib/models/routing/routing-ledger.ts";
import {
  autoEffortLabel,
  isAutoRouteActive,
  routingPreferenceFor,
} from "#src/lib/models/routing/routing-preference.ts";
import {useDecisionStatus} from "#src/lib/models/routing/use-decision-status.ts";
import {useSmartRouting} from "#src/lib/models/routing/use-smart-routing.ts";
import {useStore} from "#src/lib/state/use-store.ts";
import {persist, stored} from "#src/lib/storage/preferences.ts";
import {useConnectionStatus, useRoom} from "../room/room-context.ts";
import type {StudioController} from "../state/studio-controller.ts";
import type {ComposerController} from "./composer-controller.ts";
import {unsentClientIds} from "./pending-messages.ts";

function initialModelId({models}: Room): string {
  const saved = stored(MODEL_PREFERENCE);
  return typeof saved === "string" ? saved : (models[0]?.id ?? "");
}

interface ImportedModelInputs {
  readonly threadId: string | undefined;
  /** The model for the session's imported tool; undefined for other sessions, and until the tool's models are known. */
  readonly neededId: string | undefined;
  readonly modelId: string;
  readonly setModelId: (modelId: string) => void;
}

/** One visit to a session. It is settled once its model was applied or the user has chosen one. */
interface SessionVisit {
  readonly threadId: string | undefined;
  readonly isSettled: boolean;
  readonly swap?: {readonly appliedId: string; readonly previousId: string};
}

/**
 * Switches to the model that an imported session needs, once per visit, and back on leaving the session. Returns the
 * setter for the user's own choices, which are never replaced.
 */
function useImportedSessionModel({threadId, neededId, modelId, setModelId}: ImportedModelInputs) {
  const visit = useRef<SessionVisit>({threadId: undefined, isSettled: false});
  useEffect(() => {
    if (visit.current.threadId !== threadId) {
      const {swap} = visit.current;
      visit.current = {threadId, isSettled: false};
      // The needed model depends on the chosen one, so it is applied after the next render.
      if (swap?.appliedId === modelId) return setModelId(swap.previousId);
    }
    if (visit.current.isSettled || !neededId) return;
    const swap = neededId === modelId ? undefined : {appliedId: neededId, previousId: modelId};
    visit.current = {threadId, isSettled: true, swap};
    if (swap) setModelId(neededId);
  }, [threadId, neededId, modelId, setModelId]);

  return (id: string) => {
    visit.current = {threadId, isSettled: true};
    setModelId(id);
  };
}

interface AiSettingsInputs {
  readonly studio: StudioController;
  readonly composer: ComposerController;
  readonly thread: Thread | undefined;
  readonly models: readonly ModelInfo[];
}

/** The model, harness, effort and routing of the next request. Call it once per open project. */
export function useAiSettings({studio, composer, thread, models}: AiSettingsInputs) {
  const {accountId, roomId, token} = studio;
  const connected = useConnectionStatus(status => status.connected);
  const agentMode = useRoom(room => room.agentMode);
  const catalogModels = useStore(composer.state, state => state.catalogModels);
  const [modelId, setModelId] = useState(() => initialModelId(studio.connection.room.get()));
  const model = findModel(models, modelId);

  const catalog = useHarnessCatalog(connected);
  const {switchingEnabled} = catalog;
  const [harnessId, setHarness, {reason, compatibleModelId}] = useHarnessSelection(accountId, {
    roomId,
    agentMode,
    thread,
    catalog,
    models,
    model,
  });
  const neededId = reason === "imported-tool" ? (compatibleModelId ?? modelId) : undefined;
  const chooseModelId = useImportedSessionModel({threadId: thread?.id, neededId, modelId, setModelId});

  const [effort, setEffort] = useEffortPreference(accountId, harnessId, modelId);
  const effortOptions = useHarnessEffortOptions(
    accountId,
    token,
    harnessId,
    modelId,
    connected && switchingEnabled,
  );
  const {capabilities} = effortOptions;

  const decisionStatus = useDecisionStatus(token, connected, accountId);
  const smart = useSmartRouting(accountId, token, connected);
  const modelChoice = useModelChoice(smart, accountId);
  const routerCoversModel = isAutoRouteActive(decisionStatus, harnessId, model);
  const autoActive = smart.on && modelChoice.choice === "auto" && routerCoversModel;
  const effortLabel = autoEffortLabel(decisionStatus, smart.on, harnessId, capabilities);
  const ledger = useRoutingLedger(accountId, unsentClientIds);
  usePublishDecisionScope(roomId, token, harnessId, {accountId, modelId, autoModel: autoActive});
  useDecisionActions({
    setModel: chooseModelId,
    setEffort,
    changeDraft: composer.changeDraft,
    currentDraft: composer.draft.get,
  });

  // Under Auto the model is only the router's fallback, so a retired one is replaced without asking.
  const isUsable = (candidate: ModelInfo) =>
    isModelSelectable(candidate) && !savedHarnessProblem(harnessId, catalog, candidate);
  const fallbackId = modelChoice.auto && !model ? catalogModels?.find(isUsable)?.id : undefined;
  if (fallbackId) setModelId(fallbackId);

  const saveModel = (id: string) => {
    chooseModelId(id);
    persist(MODEL_PREFERENCE, id);
  };

  return {
    models,
    modelId,
    model,
    chooseModel(id: string): void {
      saveModel(id);
      modelChoice.pin();
    },

    catalog,
    switchingEnabled,
    harnessId,
    harnessProblem: savedHarnessProblem(harnessId, catalog, model),
    chooseHarness(id: HarnessId, newModelId?: string): void {
      setHarness(id);
      if (newModelId) saveModel(newModelId);
    },

    effort,
    setEffort,
    effortOptions,
    capabilities,
    /** The name of the default effort. */
    effortLabel,
    effortProblem: effortUnavailableReason(effort, capabilities),

    smart,
    /** The model menu's automatic entry. */
    router: smart.visible
      ? {auto: modelChoice.auto, available: routerCoversModel, onAuto: modelChoice.chooseAuto}
      : undefined,
    routingSaving: smart.pending,
    routingPreference: routingPreferenceFor({autoActive, smartOn: smart.on, effort, effortLabel}),
    decisionStatus,
    ledger,
  };
}

export type AiSettings = ReturnType<typeof useAiSettings>;
