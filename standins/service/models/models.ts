import {createHash} from "node:crypto";
import {accounts} from "../accounts/accounts.ts";
import {defineModule} from "../core.ts";
import {HttpError} from "../http/router.ts";
import {rooms} from "../projects/rooms.ts";

export interface Model {
  readonly id: string;
  readonly slug: string;
  readonly aliases: readonly string[];
  readonly name: string;
  readonly provider: string;
  readonly capability: "agent" | "chat" | "unsupported";
  readonly supportsTools: boolean;
  readonly contextLength: number;
  readonly disabledReason?: string;
}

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

export const MODELS: readonly Model[] = [
  model("anthropic/claude-sonnet-4.5", "Claude Sonnet 4.5", "Anthropic", 1_000_000),
  model("anthropic/claude-opus-4.5", "Claude Opus 4.5", "Anthropic", 200_000),
  model("openai/gpt-5.1-codex", "GPT-5.1 Codex", "OpenAI", 400_000),
  model("google/gemini-3-pro", "Gemini 3 Pro", "Google", 1_048_576),
  model("qwen/qwen3-coder", "Qwen3 Coder", "Qwen", 262_144),
  model("mistralai/mistral-large", "Mistral Large", "Mistral AI", 131_072, {
    capability: "chat",
    supportsTools: false,
  }),
  model("perplexity/sonar", "Sonar", "Perplexity", 127_072, {
    capability: "unsupported",
    supportsTools: false,
  }),
];

const supported = (provider: string) =>
  MODELS.filter(({id}) => id.startsWith(`${provider}/`)).map(({id, name}) => ({id, name, subagents: true}));

const HARNESSES = [
  {id: "opencode", name: "OpenCode", version: "1.4.0", available: true, protocol: "chat-completions"},
  {id: "pi", name: "Pi", version: "0.50.2", available: true, protocol: "chat-completions"},
  {
    id: "claude-code",
    name: "Claude Code",
    version: "2.1.0",
    available: true,
    protocol: "anthropic-messages",
    supportedModels: supported("anthropic"),
  },
  {
    id: "codex",
    name: "Codex",
    version: "0.90.0",
    available: true,
    protocol: "responses",
    supportedModels: supported("openai"),
  },
];

const EFFORTS = ["low", "medium", "high"];

/** The catalog of models, harnesses and effort levels. */
export const models = defineModule(core => {
  const {routes, settings} = core;
  const people = accounts(core);
  rooms(core).extendSnapshot(() => ({models: MODELS, agentMode: settings.agentMode}));

  /** Fingerprints the effort choices of a harness and model, so that stale ones are rejected. */
  const revisionOf = (harnessId: string, modelId: string) =>
    `sha256:${createHash("sha256")
      .update(JSON.stringify([harnessId, modelId, EFFORTS]))
      .digest("hex")}`;

  routes.get("/health", () => ({agentMode: settings.agentMode}));
  routes.get("/models", ctx => {
    people.authenticate(ctx);
    return {models: MODELS, status: "ready"};
  });
  routes.get("/harnesses", ctx => {
    people.authenticate(ctx);
    return {switchingEnabled: true, harnesses: HARNESSES.map(({protocol: _, ...harness}) => harness)};
  });
  routes.get("/harnesses/:harness/options", (ctx, id) => {
    people.authenticate(ctx);
    const harness = HARNESSES.find(candidate => candidate.id === id);
    const modelId = ctx.query.get("modelId") ?? "";
    if (!harness || !MODELS.some(candidate => candidate.id === modelId))
      throw new HttpError(404, "There are no options for this harness and model.");
    return {
      harnessId: id,
      harnessVersion: harness.version,
      requestedModelId: modelId,
      modelId,
      routeId: "openrouter",
      protocol: harness.protocol,
      capabilityRevision: revisionOf(id, modelId),
      available: true,
      effort: {choices: EFFORTS, mandatory: false, defaultLabel: "Engine default"},
    };
  });

  return {
    revisionOf,
    isSupported(harnessId: string, modelId: string): boolean {
      const supports = HARNESSES.find(({id}) => id === harnessId)?.supportedModels;
      return MODELS.some(
        ({id, capability}) =>
          id === modelId &&
          capability !== "unsupported" &&
          (!supports || supports.some(supported => supported.id === id)),
      );
    },
    /** The fields of a reply that identify its engine. */
    engine(harnessId: string) {
      const harness = HARNESSES.find(({id}) => id === harnessId);
      if (settings.agentMode === "preview" || !harness) return {executionMode: "preview"};
      return {executionMode: "coding", harness: {id: harness.id, version: harness.version}};
    },
  };
});
