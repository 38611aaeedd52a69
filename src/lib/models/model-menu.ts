/** The entries and texts of the model menu. */
import type {ModelInfo} from "#shared/service/records.ts";
import {findHarness, HARNESS_LABELS, type HarnessId, type HarnessInfo} from "./harness/harness-catalog.ts";
import {modelRunsWithoutSubagents} from "./harness/harness-rules.ts";

export const MARO_AUTO_LABEL = "Maro · Auto";
/**
 * Must stay lower case, because matcherFor lowers the query but not the text.
 */
const ROUTER_SEARCH_TEXT = "maro auto automatic";

export interface RouterEntryState {
  /** The model choice is automatic and smart routing is on. */
  readonly auto: boolean;
  /** The router covers the current harness. */
  readonly available: boolean;
}

/**
 * Words may appear in any order and as parts of longer words: "auto ma" matches "maro auto
 * automatic". An empty query leaves no words, and then every text matches.
 */
function matcherFor(query: string): (text: string) => boolean {
  const words = query.toLowerCase().split(/\s+/).filter(Boolean);
  return text => words.every(word => text.includes(word));
}

export const matchesRouterEntry = (query: string): boolean => matcherFor(query)(ROUTER_SEARCH_TEXT);

/** The models that contain every word of the query, in catalog order. Without a query, `pinned` comes first. */
export function searchModels(
  models: readonly ModelInfo[],
  query: string,
  pinned?: ModelInfo,
): readonly ModelInfo[] {
  // A query of spaces counts as none. The pinned model is compared by reference, so it must be the
  // same object as in `models`, or it would be listed twice.
  if (!query.trim()) return pinned ? [pinned, ...models.filter(model => model !== pinned)] : models;
  const matches = matcherFor(query);
  // The fields are joined before matching, so one word may match the provider and another an
  // alias.
  return models.filter(({name, provider = "", id, aliases = []}) =>
    matches([name, provider, id, ...aliases].join(" ").toLowerCase()),
  );
}

export const isModelSelectable = (model: ModelInfo): boolean =>
  !model.disabledReason && model.capability !== "unsupported";

export function modelDescription(
  model: ModelInfo,
  harness: HarnessId | undefined,
  harnesses: readonly HarnessInfo[],
): string {
  // A model can be unselectable through its capability alone, without a reason, and then gets the
  // general text.
  if (!isModelSelectable(model)) return model.disabledReason || "Unavailable for this session";
  if (model.capability === "chat") return "Chat only · no file edits";
  return harness && modelRunsWithoutSubagents(harness, model, findHarness(harnesses, harness))
    ? `Edits project files · no subagents with ${HARNESS_LABELS[harness]}`
    : "Edits project files";
}

/**
 * The leading space belongs to the result, so the surrounding sentence reads correctly with or
 * without a harness.
 */
const withHarness = (harness?: HarnessId) => (harness ? ` with ${HARNESS_LABELS[harness]}` : "");

export function routerDescription(router: RouterEntryState, modelName: string, harness?: HarnessId): string {
  return router.available
    ? "Picks a stronger or lighter model for each task"
    : `Not available${withHarness(harness)} yet · runs ${modelName || "your saved model"}`;
}

export function triggerTooltip(
  router: RouterEntryState | undefined,
  modelName: string,
  harness?: HarnessId,
): string {
  // Without router state the tooltip only names the model. With it, a pinned model comes next, and
  // availability matters only when the choice is automatic.
  if (!router) return `Model: ${modelName || "choose a model"}`;
  if (!router.auto) return `${modelName || "Choose a model"}. Choose ${MARO_AUTO_LABEL} to let Maro choose.`;
  return router.available
    ? "Maro chooses a stronger or lighter model for each task. Choose a model to pin it."
    : `Maro can’t choose models${withHarness(harness)} yet, so ${modelName || "your saved model"} runs.`;
}
