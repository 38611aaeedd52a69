/** The models and harnesses that the service offers. */

export interface Model {
  readonly id: string;
  readonly slug: string;
  /**
   * Other ids under which `findModel` finds this model.
   */
  readonly aliases: readonly string[];
  readonly name: string;
  readonly provider: string;
  readonly capability: "agent" | "chat" | "unsupported";
  readonly supportsTools: boolean;
  readonly contextLength: number;
  /**
   * If set, the model stays listed but `canRun` refuses it for each harness.
   */
  readonly disabledReason?: string;
}

/**
 * Fills in the defaults of an enabled agent model. `more` is spread last, so it overrides them.
 * The name gets the provider in front, as in "Anthropic: Claude Opus 4.5", and `modelsOf` depends
 * on that form.
 */
const model = (
  id: string,
  name: string,
  provider: string,
  contextLength: number,
  more?: Partial<Model>,
): Model => ({
  id,
  slug: id,
  aliases: [],
  name: `${provider}: ${name}`,
  provider,
  capability: "agent",
  supportsTools: true,
  contextLength,
  ...more,
});

/**
 * The list below holds this same object, so comparing it by identity with a result of `findModel`
 * works.
 */
export const STRONG_MODEL = model("anthropic/claude-opus-4.5", "Claude Opus 4.5", "Anthropic", 200_000);
export const LIGHT_MODEL = model("anthropic/claude-haiku-4.5", "Claude Haiku 4.5", "Anthropic", 200_000);

export const MODELS: readonly Model[] = [
  model("anthropic/claude-sonnet-4.5", "Claude Sonnet 4.5", "Anthropic", 1_000_000, {
    aliases: ["~anthropic/claude-sonnet-latest"],
  }),
  STRONG_MODEL,
  LIGHT_MODEL,
  model("openai/gpt-5.1-codex", "GPT-5.1 Codex", "OpenAI", 400_000),
  model("openai/gpt-5.6-sol", "GPT-5.6 Sol", "OpenAI", 400_000),
  model("google/gemini-3-pro", "Gemini 3 Pro", "Google", 1_048_576),
  model("deepseek/deepseek-v3.2", "DeepSeek V3.2", "DeepSeek", 163_840),
  model("qwen/qwen3-coder", "Qwen3 Coder", "Qwen", 262_144),
  model("moonshotai/kimi-k2", "Kimi K2", "Moonshot AI", 262_144, {
    disabledReason: "The provider is over capacity. Try again later.",
  }),
  model("mistralai/mistral-large", "Mistral Large", "Mistral AI", 131_072, {
    capability: "chat",
    supportsTools: false,
  }),
  model("perplexity/sonar", "Sonar", "Perplexity", 127_072, {
    capability: "unsupported",
    supportsTools: false,
  }),
];

/**
 * Resolves "~anthropic/claude-sonnet-latest" to Claude Sonnet 4.5. An undefined id matches
 * nothing.
 */
export const findModel = (modelId: string | undefined): Model | undefined =>
  MODELS.find(({id, aliases}) => id === modelId || aliases.some(alias => alias === modelId));

/**
 * Cuts the provider from the name: for "Anthropic", 9 + 2 characters remove "Anthropic: ". It runs
 * while `HARNESSES` is being built, so `MODELS` must be defined before that.
 */
const modelsOf = (provider: string) =>
  MODELS.filter(candidate => candidate.provider === provider).map(({slug, name}) => ({
    id: slug,
    name: name.slice(provider.length + 2),
    subagents: slug !== "openai/gpt-5.1-codex",
  }));

/**
 * An entry without `supportedModels` has no restriction by list.
 */
export const HARNESSES = [
  {id: "opencode", name: "OpenCode", version: "1.4.0", protocol: "chat-completions"},
  {id: "pi", name: "Pi", version: "0.50.2", protocol: "chat-completions"},
  {
    id: "claude-code",
    name: "Claude Code",
    version: "2.1.0",
    protocol: "anthropic-messages",
    supportedModels: modelsOf("Anthropic"),
  },
  {id: "codex", name: "Codex", version: "0.90.0", protocol: "responses", supportedModels: modelsOf("OpenAI")},
];

export const findHarness = (harnessId: string | null) => HARNESSES.find(({id}) => id === harnessId);

/** Only OpenCode accepts chat models, and a harness with a list of models accepts no others. */
export function canRun(harnessId: string, {slug, capability, disabledReason}: Model): boolean {
  if (disabledReason || capability === "unsupported") return false;
  if (capability === "chat") return harnessId === "opencode";
  // Claude Code with an OpenAI model is false, since its list lacks the slug. Without a list the
  // lookup gives undefined, which becomes true.
  return findHarness(harnessId)?.supportedModels?.some(({id}) => id === slug) ?? true;
}
