/*
 * Checks which effort options are accepted from the service, and how a chosen level is turned into
 * the options of a message. Most cases start from a valid response and spoil one detail, so a
 * rejection can be traced to that detail.
 */
import {expect, test} from "vitest";
import {optionsResponse, REVISION, SONNET} from "../testing/fixtures.ts";
import {normalizeEffortOptions} from "./effort-levels.ts";
import {effortOptionsFor, parseHarnessOptions} from "./effort-options.ts";

/**
 * `overrides` changes the top level and `effort` the nested object. The expected harness and model
 * stay fixed, so overriding an id creates a mismatch.
 */
const parse = (overrides?: object, effort?: object) =>
  parseHarnessOptions(optionsResponse(overrides, effort), "opencode", SONNET.id);

// "ultra" already fails the schema, while ["low", "low"] passes it and is caught later, because
// its set has one member for two choices.
test.each<[string, object, object?]>([
  ["another harness", {harnessId: "pi"}],
  ["another model", {requestedModelId: "acme/one"}],
  ["another harness's protocol", {protocol: "responses"}],
  ["an upper-case revision", {capabilityRevision: `sha256:${"A".repeat(64)}`}],
  ["a repeated level", {}, {choices: ["low", "low"]}],
  ["an unknown level", {}, {choices: ["ultra"]}],
  ["a mandatory effort that offers none", {}, {choices: ["none"], mandatory: true}],
  ["another default label", {}, {defaultLabel: "Default"}],
])("rejects options with %s", (_, overrides, effort) => {
  expect(parse(overrides, effort)).toBeUndefined();
});

test("only strict harnesses restrict the levels, and the service may resolve the model id", () => {
  // OpenCode has no list of its own and accepts "minimal"; the list for Codex starts at "low", so
  // the same choice voids its whole response.
  const effort = {choices: ["minimal"]};
  expect(parse({modelId: "resolved"}, effort)?.effort.choices).toEqual(["minimal"]);
  const response = optionsResponse({harnessId: "codex", protocol: "responses"}, effort);
  expect(parseHarnessOptions(response, "codex", SONNET.id)).toBeUndefined();
});

test("a level is sent only with the revision of options that offer it", () => {
  expect(effortOptionsFor("default")).toEqual({kind: "default"});
  expect(effortOptionsFor("high", parse())).toEqual({
    kind: "effort",
    effort: "high",
    capabilityRevision: REVISION,
  });
  expect(() => effortOptionsFor("high")).toThrow("Effort options are not ready.");
  expect(() => effortOptionsFor("max", parse())).toThrow("This effort is unavailable");
  // "high" is still offered here, but an unavailable harness blocks every level, and the service's
  // "Engine" is reworded.
  const paused = parse({available: false}, {disabledReason: "Engine paused"});
  expect(() => effortOptionsFor("high", paused)).toThrow("Harness paused");
});

// Null does not trigger the default parameter, and the strict schema refuses an extra `effort`
// next to "default".
test.each([
  null,
  {kind: "default", effort: "high"},
  {kind: "effort", effort: "high"},
  {kind: "effort", effort: "default", capabilityRevision: REVISION},
])("refuses the stored options %j", options => {
  expect(() => normalizeEffortOptions(options)).toThrow(expect.objectContaining({code: "invalid_options"}));
});
