/*
 * Checks how raw model ids and catalog entries turn into readable names, and how the menu search
 * filters and orders models. Most tests are tables in which a row pairs an input with its exact
 * result. The shared fixtures serve as the catalog, so changing their names, aliases or order can
 * break the expectations here.
 */
import {expect, test} from "vitest";
import {searchModels} from "./model-menu.ts";
import {
  modelDisplayName,
  modelProvider,
  modelShortName,
  normalizeModelId,
  originModelLabel,
} from "./model-names.ts";
import {MODELS, OPUS, SOL, SONNET} from "./testing/fixtures.ts";

// The tag is removed before the date, so a tag in front of a date stays. Seven digits are not a
// date, and only the first path segment is dropped.
test.each([
  [" Anthropic/Claude-Sonnet-4@20250514 ", "claude-sonnet-4"],
  ["anthropic/claude-sonnet-4-5-20250929[1m]", "claude-sonnet-4-5"],
  ["openai/gpt-5[beta]-20250101", "gpt-5[beta]"],
  ["a/b/c-2025010", "b/c-2025010"],
])("normalizes %j", (id, normalized) => {
  expect(normalizeModelId(id)).toBe(normalized);
});

// "constructor" is also a property that plain objects inherit, so this row fails if the provider
// lookup stops using a Map.
test.each([
  [{id: "~Anthropic/claude-opus"}, {name: "Anthropic", icon: "anthropic"}],
  [{id: "acme/model", provider: "Acme Labs"}, {name: "Acme Labs"}],
  [{id: "constructor/model", provider: ""}, {name: "constructor"}],
])("finds the provider of %j", (model, provider) => {
  expect(modelProvider(model)).toEqual(provider);
});

// A prefix goes only if it names the provider and text remains after it, and only the first colon
// counts.
test.each([
  ["meta-llama/llama-3.3", " Meta: Llama 3.3 70B ", "Llama 3.3 70B"],
  ["openai/gpt-4o", "GPT-4o: mini", "GPT-4o: mini"],
  ["anthropic/x", "Anthropic:", "Anthropic:"],
  ["provider/x", "Provider: Name: Two", "Name: Two"],
])("strips only a provider prefix: %s, %j", (id, name, short) => {
  expect(modelShortName({id, name})).toBe(short);
});

// Each duck is one code point but two UTF-16 units. The 70 ducks are cut to 59 plus the ellipsis,
// which makes 60 and shows that no character is split.
test.each([
  ["sonnet_latest", "Claude Sonnet 4.5"],
  ["gpt-5-6-sol-20260101", "GPT-5.6 Sol"],
  ["anthropic/claude-haiku-4-5", "Claude Haiku 4.5"],
  ["claude-3-7-sonnet", "Claude 3.7 Sonnet"],
  ["openai/gpt-5.1-codex-mini", "GPT-5.1 Codex Mini"],
  ["openai/o4-mini-high", "o4 mini high"],
  ["🦆".repeat(70), `${"🦆".repeat(59)}…`],
  ["<synthetic>", undefined],
  [" ", undefined],
])("names the model %j", (id, name) => {
  expect(modelDisplayName(id, MODELS)).toBe(name);
});

test("an imported message without a model is named after its tool", () => {
  expect(originModelLabel({tool: "codex", model: "<synthetic>"})).toBe("Codex");
  expect(originModelLabel({tool: "pi"})).toBeUndefined();
});

// The expected arrays also fix the order: results follow the catalog, and a pinned model moves to
// the front only when the query is empty.
test("searches every word across name, provider, id and aliases, and lists the pinned model first without a query", () => {
  expect(searchModels(MODELS, " LATEST anthropic ", SOL)).toEqual([SONNET]);
  expect(searchModels(MODELS, "claude", OPUS)).toEqual([SONNET, OPUS]);
  expect(searchModels([SONNET, OPUS, SOL], "", SOL)).toEqual([SOL, SONNET, OPUS]);
});
