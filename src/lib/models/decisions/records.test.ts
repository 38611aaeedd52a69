/*
 * Checks how the parsers for reply decisions, router status and receipts treat malformed input.
 * Most cases start from a valid fixture, spoil a few fields and compare what is left. The shared
 * rule is that a bad optional field is dropped or given a default, while a missing essential
 * rejects the object around it. The focus path is also run through the card's text function, so
 * those expectations depend on the label tables as well.
 */
import {describe, expect, test} from "vitest";
import {parseDecisionStatus} from "../routing/decision-status.ts";
import {ENFORCED_FOCUS, receiptResponse, statusResponse} from "../testing/fixtures.ts";
import {focusStepText} from "./card-texts.ts";
import {parseDecisionReceipts} from "./receipts.ts";
import {parseReplyDecision} from "./reply-decision.ts";

describe("reply decision", () => {
  // The number is not coerced from a string. A bare version is a valid decision and gets no
  // receipts flag.
  test("needs version 1", () => {
    expect(parseReplyDecision({v: "1"})).toBeUndefined();
    expect(parseReplyDecision({v: 1})).toEqual({v: 1});
  });

  test.each([{substituted: false}, {reason: "constructor"}, {p: 1.01}, {requestedModelId: "m".repeat(241)}])(
    "drops a route with %j, keeps the rest and still offers the receipts",
    fields => {
      const route = {point: "route", outcome: "kept", ...fields};
      // toEqual proves that no part of the bad route is left. The receipts flag is absent from the
      // input, so the parser itself adds it when it drops the route.
      expect(parseReplyDecision({v: 1, route, review: "stuck"})).toEqual({
        v: 1,
        review: "stuck",
        receipts: true,
      });
    },
  );
});

describe("status", () => {
  test("defaults malformed fields, and rejects a response without its essentials", () => {
    // Each entry is wrong in a different way: an unknown mode and too high a level count under
    // "pi", another key, and an array in place of an object.
    const coverage = {pi: {route: "on", effortLevels: 100}, other: {route: "active"}, codex: []};
    const status = parseDecisionStatus({
      enabled: true,
      available: false,
      backend: 1,
      coverage,
      registry: null,
    });
    expect(status).toMatchObject({
      backend: "off",
      modes: {focus: "off"},
      registry: {fresh: false},
      model: "",
    });
    // Only "pi" survives, with its bad values reset to "off" and 0. An array in place of the whole
    // coverage object is an essential gone wrong and rejects the status.
    expect(status?.coverage).toEqual({pi: expect.objectContaining({route: "off", effortLevels: 0})});
    expect(parseDecisionStatus(statusResponse({coverage: []}))).toBeUndefined();
  });

  test.each([
    [{}, true],
    [{reason: "unqualified_model", effectiveFocus: "shadow", eligible: false}, true],
    [{reason: "operator_off", effectiveFocus: "off", eligible: false}, true],
    [{extra: 1}, false],
    [{eligible: null}, false],
    [{toolSetDigest: null}, false],
    [{reason: "operator_off"}, false],
    [{reason: "operator_off", effectiveFocus: "off"}, false],
    [{reason: "canonical_unknown", effectiveFocus: "unknown", eligible: null}, false],
    [{reason: "default_tools_unobserved", effectiveFocus: "unknown", eligible: null}, false],
  ])("a selected focus with %j is accepted: %s", (fields, isAccepted) => {
    // The changed fields are laid over a valid enforced focus, so a row shows the effect of that
    // combination. A reason alone is refused, for instance, while the same reason with matching
    // focus and eligibility passes.
    const selectedFocus = {...ENFORCED_FOCUS, ...fields};
    const status = parseDecisionStatus(statusResponse({selectedFocus}));
    // The status must survive in both cases; a refused focus only becomes undefined.
    expect(status).toMatchObject({enabled: true, selectedFocus: isAccepted ? selectedFocus : undefined});
  });
});

describe("receipts", () => {
  test.each([
    ["an empty list", [], 0, false],
    ["only unreadable entries", [1, receiptResponse({}, {requesterName: undefined})], 0, true],
    ["no list", {}, 0, true],
    ["one readable entry", {receipts: [null, receiptResponse()]}, 1, false],
    ["too many entries", Array(70).fill(receiptResponse()), 64, false],
  ])("reads a response with %s", (_, response, count, bad) => {
    // Matching on length checks the count without listing the entries. The 70 copies must come
    // back as 64 and still not be marked bad.
    expect(parseDecisionReceipts(response)).toMatchObject({entries: {length: count}, bad});
  });

  test("reads each field on its own", () => {
    // The holdout value 1 must become false, not true, and a negative cost must disappear without
    // harming the latency beside it.
    const x = {policy: " p1 ", requestId: "r", holdout: 1, call: {latencyMs: 12.6, costUsd: -1}};
    const {event} = receiptResponse(x);
    // The null candidate must not spoil the list: the summary of "b" is still found.
    const selection = {
      result: {kind: "selected", candidateId: "b"},
      candidates: [null, {id: "a", summary: "A"}, {id: "b", summary: "B"}],
      selectedProbability: 2,
      confidence: 0.5,
    };
    // A blank requester name is readable and becomes "Other", unlike an undefined one, which makes
    // the receipt unreadable. The outcome lacks its model cost and is dropped.
    const receipt = {event: {...event, ...selection}, requesterName: " ", outcome: {maroUsd: 1}};
    expect(parseDecisionReceipts([receipt]).entries[0]).toMatchObject({
      requesterName: "Other",
      versions: "p1 · r",
      holdout: false,
      latencyMs: 13,
      maroUsd: undefined,
      selectedSummary: "B",
      probability: 0.5,
      outcome: undefined,
    });
  });

  test("never cuts a text inside a surrogate pair", () => {
    // The text is 299 letters and an emoji of two code units, 301 in all. A plain cut at 300 would
    // keep half of the emoji, so the result must stop at 299.
    const {entries} = parseDecisionReceipts([receiptResponse({}, {judged: `${"a".repeat(299)}😀`})]);
    expect(entries[0]?.judged).toBe("a".repeat(299));
  });

  test("drops unreadable focus steps", () => {
    // Builds a step in which only the observation and the focus vary, so the differences in the
    // expected lines come from those two.
    const step = (obs: object, f: string | null = "implement") => ({s: 3, f, adm: "yes", obs});
    const focusPath = [
      step({kind: "tool", names: ["edit", "bash"], more: 1.6}),
      step({kind: "tool", names: [..."abcde"]}),
      step({kind: "end"}, null),
      step({kind: "thinking"}, "toString"),
    ];
    const [receipt] = parseDecisionReceipts([receiptResponse({}, {focusPath})]).entries;
    // Four steps give three lines, because the one with five names is dropped. The focus
    // "toString" must read "Other", which shows that names inherited from Object are not taken for
    // labels.
    expect(receipt?.focusPath?.map(focusStepText)).toEqual([
      "Step 3 · Implement · edit, bash +2 · admitted",
      "Step 3 · No focus · run ended · admitted",
      "Step 3 · Other · Other · admitted",
    ]);
  });
});
