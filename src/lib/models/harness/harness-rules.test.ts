/*
 * Checks how the harness catalog is cleaned up, which harness may run which model, and what the
 * user reads when one may not. Service-like entries go through `normalizeHarnessCatalog`; the rule
 * and switch helpers mostly take ready-made fixtures instead. The later tests cover the choice of
 * a harness for new and imported sessions, and the second check after a switch is confirmed.
 */
import {describe, expect, test} from "vitest";
import {
  CATALOG,
  CHAT_MODEL,
  CLAUDE_CODE,
  CODEX,
  CODEX_MODEL,
  MODELS,
  OPENCODE,
  PI,
  SOL,
  SONNET,
  testHarness,
} from "../testing/fixtures.ts";
import {EMPTY_HARNESS_CATALOG, harnessWording, normalizeHarnessCatalog} from "./harness-catalog.ts";
import {
  checkHarness,
  defaultHarness,
  isOpenAiChatModel,
  modelRunsWithoutSubagents,
  resolveHarness,
  savedHarnessProblem,
} from "./harness-rules.ts";
import {
  harnessDetail,
  harnessOptionList,
  proposeHarnessSwitch,
  recheckHarnessSwitch,
} from "./harness-switch.ts";

describe("catalog", () => {
  const availability = (switchingEnabled: unknown, harnesses: unknown[]) =>
    normalizeHarnessCatalog({switchingEnabled, harnesses}).harnesses.map(({id, available}) => [
      id,
      available,
    ]);

  test("keeps the first valid entry of each known harness", () => {
    // Null, the numeric version and the unknown id are dropped. The entry with "yes" is valid, but
    // its availability reads as false, and being first it beats the proper `PI` after it.
    const entries = [null, {...PI, version: 1}, {...PI, available: "yes"}, PI, {...PI, id: "other"}];
    expect(availability(true, entries)).toEqual([["pi", false]]);
    // The text "true" is not a boolean, which voids the whole catalog and not just the switch.
    expect(availability("true", [PI])).toEqual([]);
  });

  test("only OpenCode is available while switching is off", () => {
    expect(availability(false, [OPENCODE, PI])).toEqual([
      ["opencode", true],
      ["pi", false],
    ]);
  });

  // The limits are 1 to 256 models and 240 characters for an id, so 0, 257 and 241 each fall just
  // outside. One bad model spoils the whole list, but the harness itself stays in the catalog as
  // unavailable.
  test.each([
    ["no", undefined],
    ["zero", []],
    ["too many", Array(257).fill({id: "a", name: "A"})],
    [
      "malformed",
      [
        {id: "a", name: "A"},
        {id: "b".repeat(241), name: "B"},
      ],
    ],
  ])("a strict harness with %s supported models is unavailable", (_, supportedModels) => {
    expect(availability(true, [{...CODEX, supportedModels}])).toEqual([["codex", false]]);
  });

  test("rewords the service's texts", () => {
    // "Engine default" has to be replaced before the general rule, which would make it "Harness
    // default". "engineers" stays because the pattern ends at a word boundary.
    expect(harnessWording("Coding engines are busy. Use Engine default or no engine for engineers.")).toBe(
      "Harnesses are busy. Use Effort default or no harness for engineers.",
    );
  });
});

// "solar" and "autonomous" show that a longer word is not mistaken for a shorter one inside it.
// The last id has 201 characters after the slash.
test.each([
  ["openai/gpt-5.6-solar", true],
  ["openai/gpt-5.6-sol-autonomous", true],
  ["openai/gpt-5.6-sol-latest", false],
  ["openai/gpt-5.6-terra_tts", false],
  ["openai/gpt-5.6-luna-", false],
  ["openai/gpt-4o", false],
  [`openai/${"gpt-5.6-sol".padEnd(201, "a")}`, false],
])("isOpenAiChatModel(%s) is %s", (id, expected) => {
  expect(isOpenAiChatModel(id)).toBe(expected);
});

test("the catalog's sub-agent flags override the built-in rule", () => {
  // Only Sol is listed, and with an explicit flag. The expected result then holds Sol alone,
  // without the model that the built-in rule had picked.
  const flagged = testHarness("codex", {
    supportedModels: [{id: "openai/gpt-5.6-sol", name: "Sol", subagents: false}],
  });
  const without = (harness: typeof CODEX) =>
    MODELS.filter(model => modelRunsWithoutSubagents("codex", model, harness));
  expect(without(CODEX)).toEqual([CODEX_MODEL]);
  expect(without(flagged)).toEqual([SOL]);
});

// Codex cannot run `SONNET`, so its rows describe a replacement: Sol first, the other model when
// Sol is disabled, and none when tool support is not confirmed.
test.each([
  ["a supported model", CLAUDE_CODE, SONNET, MODELS, "1.0 · edits project files"],
  ["no sub-agents at all", PI, SONNET, MODELS, "1.0 · edits project files · no subagents"],
  [
    "no sub-agents for the model",
    CODEX,
    CODEX_MODEL,
    MODELS,
    "1.0 · edits project files · no subagents with this model",
  ],
  ["a replacement with sub-agents", CODEX, SONNET, MODELS, "Uses GPT-5.6 Sol · confirm model switch"],
  [
    "a disabled replacement",
    CODEX,
    SONNET,
    [CODEX_MODEL, {...SOL, disabledReason: "Busy"}],
    "Uses GPT-5.1 Codex · no subagents · confirm model switch",
  ],
  [
    "unconfirmed tool support",
    CODEX,
    SONNET,
    [{...SOL, supportsTools: undefined}],
    "Codex or Sol is not available in your model list.",
  ],
  ["a chat model in OpenCode", OPENCODE, CHAT_MODEL, MODELS, "Chat only with this model · no harness"],
  ["a chat model elsewhere", PI, CHAT_MODEL, MODELS, "Choose a model that can use coding tools."],
  [
    "maintenance",
    {...PI, available: false, disabledReason: "Coding engine maintenance"},
    SONNET,
    MODELS,
    "Harness maintenance",
  ],
])("describes a harness with %s", (_, harness, model, models, detail) => {
  expect(harnessDetail(harness, model, models)).toBe(detail);
});

test("lists every harness while switching is off, each with its reason", () => {
  // Two harnesses go in and four come out. The missing two are shown as still being checked
  // because `loading` is true.
  const options = harnessOptionList([OPENCODE, PI], {switchingEnabled: false, loading: true});
  expect(options.map(harness => checkHarness(harness, SONNET, MODELS))).toMatchObject([
    {allowed: true},
    {reason: "Harness switching is temporarily unavailable. Refresh to check again."},
    {reason: "Checking harness availability…"},
    {reason: "Checking harness availability…"},
  ]);
});

/**
 * One more than the two that the catalog's Codex message names; with three, the message speaks of
 * a compatible model in general.
 */
const threeModels = testHarness("codex", {supportedModels: ["a", "b", "c"].map(id => ({id, name: id}))});

// An empty catalog is no problem for OpenCode, but an entry that says it is unavailable is. Every
// row uses `SONNET`, which is why Codex asks for another model.
test.each([
  ["opencode", EMPTY_HARNESS_CATALOG, undefined],
  [
    "pi",
    EMPTY_HARNESS_CATALOG,
    "Pi is currently unavailable. Refresh the list or choose OpenCode for your next request.",
  ],
  [
    "opencode",
    {switchingEnabled: false, harnesses: [{...OPENCODE, available: false}]},
    "This harness is not available yet.",
  ],
  [
    "pi",
    {switchingEnabled: true, harnesses: []},
    "Your saved harness is unavailable. Choose another harness.",
  ],
  ["codex", CATALOG, "Choose Codex or Sol to use Codex."],
  [
    "codex",
    {switchingEnabled: true, harnesses: [threeModels]},
    "Choose a compatible OpenAI model to use Codex.",
  ],
] as const)("reports the problem of a saved %s (%#)", (id, catalog, problem) => {
  expect(savedHarnessProblem(id, catalog, SONNET)).toBe(problem);
});

// The second and third lines each change one condition, and either is enough to fall back to
// OpenCode.
test("defaults to Pi only for an agent model in a live project", () => {
  expect(defaultHarness(CATALOG, SONNET, "live")).toBe("pi");
  expect(defaultHarness(CATALOG, SONNET, "preview")).toBe("opencode");
  expect(defaultHarness(CATALOG, CHAT_MODEL, "live")).toBe("opencode");
});

test("an imported session uses its own choice, then its tool, then the account's harness", () => {
  const inputs = {
    account: "pi",
    source: {tool: "codex"},
    catalog: CATALOG,
    model: SONNET,
    models: MODELS,
  } as const;
  expect(resolveHarness({...inputs, threadChoice: "opencode"})).toEqual({
    harness: "opencode",
    reason: "thread-choice",
  });
  // Codex cannot run the current model, so the result also names the one to switch to.
  expect(resolveHarness(inputs)).toEqual({
    harness: "codex",
    reason: "imported-tool",
    compatibleModelId: SOL.id,
  });
  // With `SONNET` as the only model Codex has no replacement, so the imported tool is passed over
  // for the account's harness.
  expect(resolveHarness({...inputs, models: [SONNET]})).toEqual({harness: "pi", reason: "account"});
});

test("a confirmation is void once the selection or the proposed model has changed", () => {
  const from = {scopeKey: "ada", harness: "pi", model: SONNET} as const;
  // The proposal is always made from the same state; `change` and `models` describe what is true
  // at the time of confirming.
  const recheck = (change: object, models = MODELS) =>
    recheckHarnessSwitch(
      proposeHarnessSwitch(from, "codex", SOL),
      {...from, ...change},
      CATALOG.harnesses,
      models,
    );
  // A copy of the model must still pass, since a reloaded list can hold new objects for the same
  // models.
  expect(recheck({model: {...SONNET}})).toMatchObject({allowed: true, switchTo: SOL});
  for (const change of [{scopeKey: "bob"}, {harness: "opencode"}, {model: CHAT_MODEL}])
    expect(recheck(change)).toMatchObject({reason: expect.stringContaining("Your selection changed.")});
  // Without Sol the replacement would be the other Codex model, which the user never confirmed.
  expect(recheck({}, [CODEX_MODEL])).toMatchObject({
    reason: expect.stringContaining("The compatible model changed."),
  });
});
