/** The entries of the harness menu, and the confirmation of a switch that also changes the model. */
import type {ModelInfo} from "#shared/service/records.ts";
import {modelShortName} from "../model-names.ts";
import {
  findHarness,
  HARNESS_IDS,
  HARNESS_LABELS,
  type HarnessId,
  type HarnessInfo,
} from "./harness-catalog.ts";
import {
  canonicalModelId,
  checkHarness,
  HARNESS_SUBAGENT_SUPPORT,
  type HarnessCheck,
  modelRunsWithoutSubagents,
} from "./harness-rules.ts";

interface CatalogState {
  readonly switchingEnabled: boolean;
  readonly loading: boolean;
  readonly error?: string | undefined;
}

/** All four harnesses, including those that the catalog does not list. */
export function harnessOptionList(
  harnesses: readonly HarnessInfo[],
  {switchingEnabled, loading, error}: CatalogState,
): HarnessInfo[] {
  // This covers only harnesses missing from the catalog. Loading takes precedence over an error,
  // so an old error is not shown during a new attempt.
  const unlistedReason = loading
    ? "Checking harness availability…"
    : error || "Availability has not been confirmed. Refresh the harness list to try again.";
  // HARNESS_IDS fixes the entries and their order; the catalog only fills in the details.
  return HARNESS_IDS.map(id => {
    const listed = findHarness(harnesses, id);
    if (!listed)
      return {id, name: HARNESS_LABELS[id], version: "", available: false, disabledReason: unlistedReason};
    // With switching off, the other harnesses are shown as unavailable even if the catalog says
    // otherwise. The change is made on a copy, which leaves the catalog entry intact.
    if (switchingEnabled || id === "opencode") return listed;
    const disabledReason =
      listed.disabledReason || "Harness switching is temporarily unavailable. Refresh to check again.";
    return {...listed, available: false, disabledReason};
  });
}

/** What choosing this harness would mean with the chosen model. */
export function harnessDetail(
  harness: HarnessInfo,
  model: ModelInfo | undefined,
  models: readonly ModelInfo[],
): string {
  const check = checkHarness(harness, model, models);
  if (!check.allowed) return check.reason;
  // Judged by the model that would actually run, which is the proposed one when a switch is
  // needed.
  const lacksSubagents = modelRunsWithoutSubagents(harness.id, check.switchTo ?? model, harness);
  if (check.switchTo)
    return `Uses ${modelShortName(check.switchTo)}${lacksSubagents ? " · no subagents" : ""} · confirm model switch`;
  // Only OpenCode gets this far with a chat model, because checkHarness refuses it for the others
  // or proposes another model.
  if (model?.capability === "chat") return "Chat only with this model · no harness";
  const detail = `${harness.version} · edits project files`;
  // The table has to be asked first, since lacksSubagents is false for a harness that never has
  // sub-agents.
  if (HARNESS_SUBAGENT_SUPPORT[harness.id] === "none") return `${detail} · no subagents`;
  return lacksSubagents ? `${detail} · no subagents with this model` : detail;
}

export interface CurrentSelection {
  /** The account id. */
  readonly scopeKey: string;
  readonly harness: HarnessId;
  readonly model: ModelInfo | undefined;
}

/** What the user saw when the switch dialog opened. */
export interface HarnessSwitchConfirmation {
  readonly scopeKey: string;
  readonly fromHarness: HarnessId;
  /** The `modelIdentity` of the chosen model. */
  readonly fromModel: string;
  readonly toHarness: HarnessId;
  /**
   * The id and the canonical id are both kept, so the recheck also notices when the same id has
   * come to stand for a different model.
   */
  readonly toModel: string;
  readonly toCanonicalModel: string;
}

/**
 * Comparing text instead of objects lets a reloaded but equal model count as unchanged. No model
 * gives "[null,null]", which is a valid identity too.
 */
const modelIdentity = (model: ModelInfo | undefined) => JSON.stringify([model?.id, model?.slug]);

export const proposeHarnessSwitch = (
  from: CurrentSelection,
  toHarness: HarnessId,
  to: ModelInfo,
): HarnessSwitchConfirmation => ({
  scopeKey: from.scopeKey,
  fromHarness: from.harness,
  fromModel: modelIdentity(from.model),
  toHarness,
  toModel: to.id,
  toCanonicalModel: canonicalModelId(to),
});

/** Refuses a switch when the selection or the proposed model has changed since the dialog opened. */
export function recheckHarnessSwitch(
  {scopeKey, fromHarness, fromModel, toHarness, toModel, toCanonicalModel}: HarnessSwitchConfirmation,
  current: CurrentSelection,
  options: readonly HarnessInfo[],
  models: readonly ModelInfo[],
): HarnessCheck {
  const target = findHarness(options, toHarness);
  // Account, harness and model must all be as they were, since the dialog's text described that
  // starting point.
  if (
    !target ||
    current.scopeKey !== scopeKey ||
    current.harness !== fromHarness ||
    modelIdentity(current.model) !== fromModel
  )
    return {allowed: false, reason: "Your selection changed. Close this dialog and choose a harness again."};

  // The check runs again on current data, so a harness that has become unavailable since then is
  // refused with its own reason.
  const check = checkHarness(target, current.model, models);
  if (!check.allowed) return check;
  const {switchTo} = check;
  // The same replacement must come out again. If the chosen model has meanwhile become usable,
  // switchTo is undefined and the confirmation is refused as well, because the user agreed to a
  // model change that is no longer needed.
  return switchTo?.id === toModel && canonicalModelId(switchTo) === toCanonicalModel
    ? check
    : {allowed: false, reason: "The compatible model changed. Close this dialog to review the new choice."};
}
