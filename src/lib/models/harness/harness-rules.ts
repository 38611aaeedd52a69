/** Which harness can run which model. */
import type {ModelInfo, Room} from "#shared/service/records.ts";
import {
  findHarness,
  HARNESS_LABELS,
  type HarnessCatalog,
  type HarnessId,
  type HarnessInfo,
  harnessWording,
  isStrictHarness,
  type SupportedModel,
} from "./harness-catalog.ts";

/**
 * Only "native" lets modelRunsWithoutSubagents return true. For a harness marked "none" it returns
 * false, so code that describes a harness has to read this table as well, as harnessDetail does.
 */
export const HARNESS_SUBAGENT_SUPPORT: Readonly<Record<HarnessId, "native" | "none">> = {
  "claude-code": "native",
  codex: "native",
  opencode: "native",
  pi: "none",
};

/**
 * Matched as prefixes, so a longer name such as "gpt-5.6-sol-mini" belongs to the family too.
 */
const OPENAI_CHAT_MODEL_FAMILIES = ["gpt-5.6-sol", "gpt-5.6-terra", "gpt-5.6-luna"];
const ALIAS_WORDS = ["latest", "auto", "router"];
const SPECIAL_PURPOSE_WORDS = [
  "audio",
  "realtime",
  "embedding",
  "embeddings",
  "image",
  "images",
  "transcribe",
  "transcription",
  "tts",
  "whisper",
  "sora",
  "moderation",
];

/** Whether Codex runs sub-agents with this model. */
export function isOpenAiChatModel(id: string): boolean {
  // The id must be "openai/" plus 1 to 200 lower-case characters that begin and end with a letter
  // or digit; otherwise name is undefined and the answer is false. The word lists are compared
  // with whole words: "openai/gpt-5.6-sol-2026" splits into gpt, 5, 6, sol and 2026 and passes,
  // while "openai/gpt-5.6-sol-latest" fails on "latest".
  const name = /^openai\/([a-z0-9](?:[a-z0-9._-]{0,198}[a-z0-9])?)$/.exec(id)?.[1];
  return (
    name !== undefined &&
    OPENAI_CHAT_MODEL_FAMILIES.some(family => name.startsWith(family)) &&
    !name.split(/[._-]/).some(word => ALIAS_WORDS.includes(word) || SPECIAL_PURPOSE_WORDS.includes(word))
  );
}

/**
 * Supported-model lists are matched against this value, while a user's chosen model is looked up
 * by its plain id.
 */
export const canonicalModelId = (model: Pick<ModelInfo, "id" | "slug">): string => model.slug ?? model.id;

/**
 * A missing capability does not count as lacking tools. orderedSupportedModels relies on this,
 * because it passes nothing but an id.
 */
const lacksTools = ({capability}: Pick<ModelInfo, "capability">) =>
  capability === "chat" || capability === "unsupported";

/** True when the harness has sub-agents in general, but not with this model. */
export function modelRunsWithoutSubagents(
  harnessId: HarnessId,
  model: Pick<ModelInfo, "id" | "slug" | "capability"> | undefined,
  harness?: HarnessInfo,
): boolean {
  // False here does not promise sub-agents: it also covers a missing model, a model without tools
  // and a harness that has no sub-agents at all.
  if (!model || lacksTools(model) || HARNESS_SUBAGENT_SUPPORT[harnessId] !== "native") return false;
  const id = canonicalModelId(model);
  // Details that belong to another harness are ignored rather than applied to this one.
  const supported = harness?.id === harnessId ? harness.supportedModels : undefined;
  // Once one entry states a sub-agent flag, the catalog decides alone. A model that is not listed,
  // or whose entry has no flag, then gives false, and the name rule below is not consulted.
  if (supported?.some(entry => entry.subagents !== undefined))
    return supported.find(entry => entry.id === id)?.subagents === false;
  return harnessId === "codex" && id.startsWith("openai/") && !isOpenAiChatModel(id);
}

/** The order in which replacement models are proposed: those with sub-agents first. */
function orderedSupportedModels(harness: HarnessInfo): SupportedModel[] {
  // False becomes 0 and sorts first. If A has subagents false and B has true, the ranks are 1 and
  // 0 and the order becomes B, A. The sort is stable and works on a copy, so equal ranks keep the
  // catalog order and the catalog itself is not changed.
  const rank = ({id}: SupportedModel) => Number(modelRunsWithoutSubagents(harness.id, {id}, harness));
  return (harness.supportedModels ?? []).toSorted((a, b) => rank(a) - rank(b));
}

const joinNames = (models: readonly SupportedModel[]) => models.map(({name}) => name).join(" or ");

const notAvailableText = ({disabledReason}: HarnessInfo) =>
  harnessWording(disabledReason || "This harness is not available yet.");

/** Why the harness cannot run the model; undefined when it can. */
function harnessUnavailableReason(harness: HarnessInfo, model?: ModelInfo): string | undefined {
  if (!harness.available) return notAvailableText(harness);
  const supported = harness.supportedModels;
  // A missing list sets no limit on the model. When there is a list, having no chosen model counts
  // as no match.
  if (supported && !supported.some(({id}) => model && id === canonicalModelId(model))) {
    const maker = harness.id === "codex" ? "OpenAI" : "Claude";
    // Two entries are spelled out, as in "Choose A or B to use …"; three or more are replaced by a
    // general phrase to keep the text short.
    const wanted = supported.length <= 2 ? joinNames(supported) : `a compatible ${maker} model`;
    return `Choose ${wanted} to use ${harness.name}.`;
  }
  // OpenCode is exempt, so it accepts a chat model or no model at all. For the others an unknown
  // supportsTools passes, and only an explicit false is refused; checkHarness is stricter for
  // strict harnesses.
  if (harness.id !== "opencode" && (!model || lacksTools(model) || model.supportsTools === false))
    return "Choose a model that can use coding tools.";
  return undefined;
}

/** Why a message cannot be sent with the user's saved harness; undefined when it can. */
export function savedHarnessProblem(
  harnessId: HarnessId,
  catalog: HarnessCatalog,
  model?: ModelInfo,
): string | undefined {
  const harness = findHarness(catalog.harnesses, harnessId);
  // With switching on, the saved harness gets the full check against the model. With it off, the
  // model is not looked at and OpenCode is the only harness that can pass.
  if (catalog.switchingEnabled)
    return harness
      ? harnessUnavailableReason(harness, model)
      : "Your saved harness is unavailable. Choose another harness.";
  const isListedUnavailable = harness !== undefined && !harness.available;
  // A reason from the catalog is more precise than the general text at the end, so it goes first.
  // OpenCode enters here even without a reason, because the next step would let it through.
  if (isListedUnavailable && (harness.disabledReason || harnessId === "opencode"))
    return notAvailableText(harness);
  // OpenCode is blocked only when the catalog lists it as unavailable. With switching off, a
  // catalog that does not list it still lets messages be sent.
  if (harnessId === "opencode") return undefined;
  return `${HARNESS_LABELS[harnessId]} is currently unavailable. Refresh the list or choose OpenCode for your next request.`;
}

/**
 * Test `allowed` first: it decides whether a reason or a harness id is present. An allowed result
 * may still require a change of model through switchTo.
 */
export type HarnessCheck =
  | {readonly allowed: false; readonly reason: string}
  | {
      readonly allowed: true;
      readonly harnessId: HarnessId;
      /** The model that the user must switch to. */
      readonly switchTo?: ModelInfo;
    };

/** Whether the user can switch to a harness with the chosen model, or with another one from `models`. */
export function checkHarness(
  harness: HarnessInfo,
  model: ModelInfo | undefined,
  models: readonly ModelInfo[],
): HarnessCheck {
  if (!harness.available) return {allowed: false, reason: notAvailableText(harness)};
  const isStrict = isStrictHarness(harness.id);
  // A strict harness needs a known, non-empty list. For other harnesses a missing list means no
  // restriction, so this case must be settled before the general checks.
  if (isStrict && !harness.supportedModels?.length)
    return {allowed: false, reason: "Supported models are not available yet."};

  // A strict harness needs capability "agent" and supportsTools exactly true. A model whose tool
  // support is unknown passes harnessUnavailableReason but is refused here.
  const isUsable = (candidate: ModelInfo) =>
    !candidate.disabledReason &&
    !harnessUnavailableReason(harness, candidate) &&
    (!isStrict || (candidate.capability === "agent" && candidate.supportsTools === true));
  const allowed = {allowed: true, harnessId: harness.id} as const;
  // The entry in `models` is judged, not the object passed in, so a chosen model that is no longer
  // listed does not pass at this step.
  if (models.some(candidate => candidate.id === model?.id && isUsable(candidate))) return allowed;

  if (harness.supportedModels) {
    // The first supported id with a usable entry wins, so a model with sub-agents is proposed
    // before one without.
    for (const {id} of orderedSupportedModels(harness)) {
      const switchTo = models.find(candidate => canonicalModelId(candidate) === id && isUsable(candidate));
      if (switchTo) return {...allowed, switchTo};
    }
    const reason = `${joinNames(harness.supportedModels)} is not available in your model list.`;
    return {allowed: false, reason};
  }
  // Reached only without a list of supported models, so no replacement is proposed. A chosen model
  // that is absent from `models` can still be allowed here if nothing speaks against it.
  const reason = model?.disabledReason || harnessUnavailableReason(harness, model);
  return reason ? {allowed: false, reason} : allowed;
}

/** The harness of an account that has not chosen one. */
export function defaultHarness(
  catalog: HarnessCatalog,
  model: ModelInfo | undefined,
  agentMode: Room["agentMode"],
): HarnessId {
  // Pi needs a live room, switching turned on and an enabled agent model that it can run. If one
  // condition fails, the result is OpenCode, which is returned without a check of its own.
  const pi = findHarness(catalog.harnesses, "pi");
  const canUsePi =
    agentMode === "live" &&
    catalog.switchingEnabled &&
    model?.capability === "agent" &&
    !model.disabledReason &&
    pi !== undefined &&
    !harnessUnavailableReason(pi, model);
  return canUsePi ? "pi" : "opencode";
}

export interface HarnessSelection {
  readonly harness: HarnessId;
  readonly reason: "thread-choice" | "imported-tool" | "account";
  /** The model to use with an imported tool's harness, when it cannot run the chosen one. */
  readonly compatibleModelId?: string | undefined;
}

interface HarnessInputs {
  readonly account: HarnessId;
  readonly threadChoice?: HarnessId | undefined;
  /** The tool that the session was imported from. */
  readonly source?: {readonly tool: string} | undefined;
  readonly catalog: HarnessCatalog;
  readonly model?: ModelInfo | undefined;
  readonly models: readonly ModelInfo[];
}

/**
 * The session's own choice comes first, then the tool it was imported from, then the account. A
 * session choice is returned unchecked, so its availability has to be tested separately, as
 * savedHarnessProblem does. If a session came from "codex" and the chosen model does not fit but
 * another one does, the result is codex with that model's id in compatibleModelId.
 */
export function resolveHarness(inputs: HarnessInputs): HarnessSelection {
  const {account, threadChoice, source, catalog, model, models} = inputs;
  if (threadChoice) return {harness: threadChoice, reason: "thread-choice"};
  const tool = catalog.switchingEnabled ? findHarness(catalog.harnesses, source?.tool) : undefined;
  // Only a strict harness is adopted from an import; other tools fall through to the account's
  // harness.
  const check = tool && isStrictHarness(tool.id) ? checkHarness(tool, model, models) : undefined;
  return check?.allowed
    ? {harness: check.harnessId, reason: "imported-tool", compatibleModelId: check.switchTo?.id}
    : {harness: account, reason: "account"};
}
