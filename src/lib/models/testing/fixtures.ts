/*
 * Supplies sample models, harnesses and service responses that tests can share. The harness
 * records take model ids from the model constants, and the catalog gathers those records. The
 * effort and focus samples name the same harness and Sonnet id, so they agree with the catalog.
 * The response builders return a new object per call and spread their overrides last, which lets a
 * test replace a single field.
 */
import {testModel} from "#src/testing/records.ts";
import type {HarnessCatalog, HarnessId, HarnessInfo} from "../harness/harness-catalog.ts";
import {HARNESS_LABELS} from "../harness/harness-catalog.ts";

export const SONNET = testModel({
  id: "anthropic/claude-sonnet-4.5",
  name: "Anthropic: Claude Sonnet 4.5",
  provider: "Anthropic",
  aliases: ["~anthropic/sonnet-latest"],
  contextLength: 1_048_576,
});
export const OPUS = testModel({
  id: "anthropic/claude-opus-4.5",
  name: "Claude Opus 4.5",
  provider: "Anthropic",
});
export const CODEX_MODEL = testModel({id: "openai/gpt-5.1-codex", name: "GPT-5.1 Codex", provider: "OpenAI"});
/**
 * Its id differs from its slug, and `CODEX` lists it under the slug, so comparing ids alone does
 * not find this model among that harness's supported models.
 */
export const SOL = testModel({
  id: "sol",
  slug: "openai/gpt-5.6-sol",
  name: "GPT-5.6 Sol",
  provider: "OpenAI",
});
export const CHAT_MODEL = testModel({
  id: "acme/chat",
  name: "Chatty",
  capability: "chat",
  supportsTools: false,
});
export const MODELS = [SONNET, OPUS, CODEX_MODEL, SOL, CHAT_MODEL];

/**
 * Overrides replace whole fields, since the spread is shallow. Without a `supportedModels`
 * override the record has no such list, as with `OPENCODE` and `PI`.
 */
export const testHarness = (id: HarnessId, overrides: Partial<HarnessInfo> = {}): HarnessInfo => ({
  id,
  name: HARNESS_LABELS[id],
  version: "1.0",
  available: true,
  ...overrides,
});

export const OPENCODE = testHarness("opencode");
export const PI = testHarness("pi");
export const CLAUDE_CODE = testHarness("claude-code", {supportedModels: [{id: SONNET.id, name: "Sonnet"}]});
export const CODEX = testHarness("codex", {
  supportedModels: [
    {id: CODEX_MODEL.id, name: "Codex"},
    {id: "openai/gpt-5.6-sol", name: "Sol"},
  ],
});
export const CATALOG: HarnessCatalog = {
  switchingEnabled: true,
  harnesses: [OPENCODE, PI, CLAUDE_CODE, CODEX],
};

export const REVISION = `sha256:${"a".repeat(64)}`;

/** A response of the effort options route, for OpenCode and Sonnet. */
export const optionsResponse = (overrides: object = {}, effort: object = {}) => ({
  harnessId: "opencode",
  harnessVersion: "1.0",
  requestedModelId: SONNET.id,
  modelId: SONNET.id,
  routeId: "openrouter",
  protocol: "chat-completions",
  capabilityRevision: REVISION,
  available: true,
  effort: {choices: ["low", "high"], mandatory: false, defaultLabel: "Engine default", ...effort},
  ...overrides,
});

/** A response of the decision status route: the router is on and covers OpenCode. */
export const statusResponse = (overrides: object = {}) => ({
  enabled: true,
  available: true,
  backend: "maro",
  userSetting: "on",
  modes: {focus: "active"},
  coverage: {opencode: {route: "active", effort: "active"}},
  ...overrides,
});

/**
 * `statusResponse` does not include this focus by default. The digest is 64 bare characters,
 * without the `sha256:` prefix that `REVISION` has.
 */
export const ENFORCED_FOCUS = {
  requestedHarness: "opencode",
  requestedModel: SONNET.id,
  canonicalModel: SONNET.id,
  variant: "default",
  protocolVariant: "chat-completions",
  toolSetDigest: "b".repeat(64),
  eligible: true,
  reason: "qualified",
  effectiveFocus: "enforce",
} as const;

/** One entry of a receipts response. */
export const receiptResponse = (x: object = {}, overrides: object = {}) => ({
  event: {schemaVersion: 1, id: "receipt-1", x: {point: "route", mode: "active", ...x}},
  requesterName: "Ada",
  ...overrides,
});
