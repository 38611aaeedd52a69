import type {Message, ModelInfo, Room} from "#shared/service/records.ts";
import {capitalize} from "../text/text-limits.ts";
import {HARNESS_LABELS} from "./harness/harness-catalog.ts";
import type {ProviderIconKey} from "./provider-logos.ts";

export interface ProviderInfo {
  readonly name: string;
  readonly icon?: ProviderIconKey;
}

/** Keyed by the lower-case first segment of a model id. */
const MODEL_PROVIDERS = new Map<string, ProviderInfo>([
  ["anthropic", {name: "Anthropic", icon: "anthropic"}],
  ["openai", {name: "OpenAI", icon: "openai"}],
  ["google", {name: "Google", icon: "google"}],
  ["deepseek", {name: "DeepSeek", icon: "deepseek"}],
  ["mistralai", {name: "Mistral AI", icon: "mistral"}],
  ["meta", {name: "Meta", icon: "meta"}],
  ["meta-llama", {name: "Meta", icon: "meta"}],
  ["qwen", {name: "Qwen", icon: "qwen"}],
  ["x-ai", {name: "xAI", icon: "xai"}],
  ["moonshotai", {name: "Moonshot AI", icon: "moonshot"}],
  ["z-ai", {name: "Z.ai", icon: "zai"}],
  ["minimax", {name: "MiniMax", icon: "minimax"}],
  ["cohere", {name: "Cohere", icon: "cohere"}],
  ["perplexity", {name: "Perplexity", icon: "perplexity"}],
  ["microsoft", {name: "Microsoft", icon: "microsoft"}],
  ["nvidia", {name: "NVIDIA", icon: "nvidia"}],
  ["bytedance", {name: "ByteDance", icon: "bytedance"}],
  ["ai21", {name: "AI21", icon: "ai21"}],
  ["nousresearch", {name: "Nous Research", icon: "nousresearch"}],
]);

/** The local coding tools that sessions can be imported from. */
export const HARNESS_TOOL_NAMES = {
  codex: HARNESS_LABELS.codex,
  "claude-code": HARNESS_LABELS["claude-code"],
} as const;

/** In code points. Applies only when a model has no better name than its raw id. */
const MODEL_NAME_MAX = 60;

const alphanumeric = (text: string) => text.toLowerCase().replace(/[^a-z0-9]/g, "");
const providerSegment = (id: string) => id.split("/", 1)[0] ?? "";

/** Strips the provider, a trailing "[tag]" and a trailing date. */
export const normalizeModelId = (id: string): string =>
  id
    .trim()
    .toLowerCase()
    .replace(/^[^/]*\//, "")
    .replace(/\[[^\]]*\]$/, "")
    .replace(/[-@]\d{8}$/, "");

/** Equal for ids that differ only in provider, case, separators, date or tag. */
const modelKey = (id: string): string => alphanumeric(normalizeModelId(id));

export function modelProvider(model: Pick<ModelInfo, "id" | "provider">): ProviderInfo {
  const key = providerSegment(model.id).replace(/^~/, "").toLowerCase();
  return MODEL_PROVIDERS.get(key) ?? {name: model.provider || key};
}

/** The model's name without its "<Provider>: " prefix. */
export function modelShortName(model: Pick<ModelInfo, "id" | "name" | "provider">): string {
  const name = model.name.trim();
  const colon = name.indexOf(":");
  if (colon <= 0) return name;
  const prefix = alphanumeric(name.slice(0, colon));
  const rest = name.slice(colon + 1).trim();
  const providerNames = [model.provider ?? "", providerSegment(model.id), modelProvider(model).name];
  return rest && providerNames.some(provider => alphanumeric(provider) === prefix) ? rest : name;
}

export const findModel = (models: readonly ModelInfo[], id: string | undefined): ModelInfo | undefined =>
  id === undefined ? undefined : models.find(model => model.id === id || model.aliases?.includes(id));

// Every message in a transcript looks its model up, and a catalog has hundreds of entries.
const catalogIndexes = new WeakMap<readonly ModelInfo[], ReadonlyMap<string, ModelInfo>>();

function indexByKey(catalog: readonly ModelInfo[]): ReadonlyMap<string, ModelInfo> {
  const cached = catalogIndexes.get(catalog);
  if (cached) return cached;
  const index = new Map<string, ModelInfo>();
  for (const model of catalog)
    for (const id of [model.id, model.slug ?? "", ...(model.aliases ?? [])]) {
      const key = modelKey(id);
      if (key && !index.has(key)) index.set(key, model);
    }
  catalogIndexes.set(catalog, index);
  return index;
}

/** Derives a name from the naming schemes of well-known model families. */
function familyName(id: string): string | undefined {
  const familyFirst = /^claude-(opus|sonnet|haiku)-(\d{1,2}(?:-\d{1,2})?)$/.exec(id);
  if (familyFirst) {
    const [, family = "", version = ""] = familyFirst;
    return `Claude ${capitalize(family)} ${version.replace("-", ".")}`;
  }
  const versionFirst = /^claude-(\d{1,2}(?:-\d{1,2})?)-(opus|sonnet|haiku)$/.exec(id);
  if (versionFirst) {
    const [, version = "", family = ""] = versionFirst;
    return `Claude ${version.replace("-", ".")} ${capitalize(family)}`;
  }
  if (/^gpt-\d+(?:\.\d+)?[a-z]?(?:-[a-z0-9]+)*$/.test(id)) {
    const [, version, ...words] = id.split("-");
    return [`GPT-${version}`, ...words.map(capitalize)].join(" ");
  }
  return /^o\d+(?:-[a-z0-9]+)*$/.test(id) ? id.replaceAll("-", " ") : undefined;
}

/** A readable name for any model id, listed or not. Placeholders such as "<synthetic>" have none. */
export function modelDisplayName(
  modelId: string | undefined,
  catalog: readonly ModelInfo[] = [],
): string | undefined {
  const id = modelId?.trim();
  if (!id || id.startsWith("<")) return undefined;
  const listed = indexByKey(catalog).get(modelKey(id));
  if (listed) return modelShortName(listed);
  const characters = [...id];
  return (
    familyName(normalizeModelId(id)) ??
    (characters.length > MODEL_NAME_MAX ? `${characters.slice(0, MODEL_NAME_MAX - 1).join("")}…` : id)
  );
}

/** Names the model of an imported message, or its tool when the model is unknown. */
export function originModelLabel(
  {tool, model}: {readonly tool: string; readonly model?: string | undefined},
  catalog: readonly ModelInfo[] = [],
): string | undefined {
  const toolName = tool === "codex" || tool === "claude-code" ? HARNESS_TOOL_NAMES[tool] : undefined;
  return modelDisplayName(model, catalog) ?? toolName;
}

/** The model name shown for a message. */
export function messageModelLabel(
  {role, origin, executionMode, modelId, authorName}: Message,
  models: readonly ModelInfo[],
  agentMode: Room["agentMode"],
): string {
  const isReply = role === "assistant";
  const imported = isReply && origin && originModelLabel(origin, models);
  if (imported) return imported;
  if (isReply && (executionMode ?? agentMode) === "preview") return "Preview AI";
  const model = findModel(models, modelId);
  return (model && modelShortName(model)) || (isReply ? authorName : modelId) || "Lumora AI";
}
