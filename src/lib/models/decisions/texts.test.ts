/*
 * Checks the texts, chips and positions that explain a routed reply. Raw objects mostly pass
 * through `parseReplyDecision`, `parseDecisionReceipts` or `parseDecisionStatus` before a text
 * helper sees them, so an expected string covers both the parsing and the wording. The cases share
 * fixtures but change none of them, so their order does not matter.
 */
import {expect, test} from "vitest";
import {parseDecisionStatus} from "../routing/decision-status.ts";
import {smartRoutingCaption} from "../routing/smart-routing-texts.ts";
import {ENFORCED_FOCUS, receiptResponse, SONNET, statusResponse} from "../testing/fixtures.ts";
import {placeCard} from "./card-placement.ts";
import {costLine, decisionLines, formatUsd} from "./card-texts.ts";
import {decisionChipFor} from "./chip-info.ts";
import {parseDecisionReceipts} from "./receipts.ts";
import {parseReplyDecision} from "./reply-decision.ts";

/**
 * It has no `p`, so a percentage appears only in the cases that add one.
 */
const ROUTE = {point: "route", outcome: "changed", requestedModelId: "sonnet"};
/**
 * "sonnet" stays unnamed on purpose: the expected texts then show its raw id.
 */
const modelName = (id: string) => (id === "opus" ? "Opus" : undefined);

const chipFor = (decision: object, {checking = false, isRequester = true} = {}) =>
  decisionChipFor(
    parseReplyDecision({v: 1, ...decision}),
    checking,
    isRequester,
    {modelId: "opus"},
    modelName,
  );

// The fields are spread over `ROUTE`, so a case lists only what differs. In floating point 0.285 *
// 100 is 28.499999999999996, which `Math.round` would turn into 28, yet the text must say 29%.
test.each([
  [{p: 0.285}, "Maro chose Opus (29%). Usual: sonnet."],
  [{substituted: true}, "Maro chose Opus because sonnet can't take this message."],
  [{point: "effort", p: 1}, "Maro chose the default effort (100%)."],
  [{outcome: "kept", point: "effort", requestedEffort: "xhigh"}, "Maro kept Extra high effort."],
  [{outcome: "holdout"}, "Your usual model was used for this message."],
  [{outcome: "fallback", reason: "layer_unavailable"}, "Maro was unavailable, so Opus ran."],
  [{outcome: "fallback", reason: "single_candidate"}, "No other model qualifies; your usual one was used."],
  [{outcome: "fallback", reason: "margin_too_small"}, "Your usual model was used: choices too close."],
  [{outcome: "fallback", reason: "deadline"}, "Your usual model was used: Maro ran out of time."],
])("explains a route with %j", (fields, explanation) => {
  expect(chipFor({route: {...ROUTE, ...fields}})?.tooltip).toBe(`Opus · Default effort. ${explanation}`);
});

// A shown verdict outranks a running check, and the request for details appears only to the
// requester. Receipts alone give a chip with an empty label, whereas an empty decision gives no
// label at all.
test.each([
  [{route: ROUTE}, {checking: true}, "Checking…"],
  [
    {review: "clarify", completion: {verdict: "failed_checks", chip: true}},
    {checking: true},
    "Checks failed",
  ],
  [{route: ROUTE, review: "clarify"}, {}, "May need details"],
  [{route: ROUTE, review: "clarify"}, {isRequester: false}, "Default effort"],
  [{completion: {verdict: "needs_review", chip: true}}, {}, "Needs review"],
  [{completion: {verdict: "failed_checks", chip: false}, receipts: true}, {}, ""],
  [{}, {}, undefined],
])("chooses the most urgent chip for %j and %j", (decision, viewer, label) => {
  expect(chipFor(decision, viewer)?.label).toBe(label);
});

test("formats small amounts with one significant digit", () => {
  // 0.00000096 rounds up to the smallest amount that is written out; 0.0000004 is too small for
  // that and gets the "<" form.
  const amounts = [Number.NaN, 1.5, 0.0096, 0.00005, 0.00000096, 0.0000004];
  expect(amounts.map(formatUsd)).toEqual(["$0", "$1.50", "$0.01", "$0.00005", "$0.000001", "<$0.000001"]);
});

test.each([
  ["observed", 1.234, "run $1.23"],
  ["estimate", 1.234, "run about $1.23 (estimate)"],
  ["guess", 1.234, "run $1.23 (Other)"],
  ["observed", null, "run cost unavailable"],
])("states a cost with the basis %s and the amount %s", (basis, modelUsd, text) => {
  // The 9 must not show up in the text: the first amount comes from `maroUsd`.
  expect(costLine(9, {verdict: "", maroUsd: 0.02, modelUsd, basis})).toBe(`Maro $0.02 · ${text}`);
});

test("summarizes a decision from the applied receipt, which also names unlisted models", () => {
  const requested = {modelId: "acme/old", modelName: "Acme: Old"};
  // The shadow receipt adds to the cost, 0.004 + 0.003 = 0.007, but its judgement must not replace
  // the applied one.
  const {entries} = parseDecisionReceipts([
    receiptResponse({mode: "shadow", applied: {changed: true}, call: {costUsd: 0.004}}, {judged: "Ignored"}),
    receiptResponse({requested, applied: {changed: true}, call: {costUsd: 0.003}}, {judged: "Hard"}),
  ]);
  const decision = parseReplyDecision({v: 1, route: {...ROUTE, requestedModelId: "acme/old", p: 0.724}});
  expect(decisionLines(decision, {modelId: "opus", acceptedEffort: "high"}, entries, modelName)).toEqual([
    ["Model", "Opus · High effort · changed 72%"],
    ["Asked by", "Ada · Auto · usual Old"],
    ["Judged", "Hard"],
    ["Cost", "Maro $0.007"],
  ]);
});

// Each later case breaks one condition of the first, which is enough to lose the claim.
test.each([
  [{}, SONNET.id, "Maro can check default tool dispatch"],
  [{}, "acme/one", "tool support is unknown"],
  [{modes: {focus: "off"}}, SONNET.id, "tool support is unknown"],
  [{backend: "rules"}, SONNET.id, "tool support is unknown"],
  [{available: false}, SONNET.id, "Maro is unavailable right now."],
])("claims enforcement only when it is real: %j, %s", (fields, modelId, text) => {
  const status = parseDecisionStatus(statusResponse({selectedFocus: ENFORCED_FOCUS, ...fields}));
  expect(smartRoutingCaption(status, true, undefined, {harness: "opencode", modelId})).toContain(text);
});

// The card starts 6 below its chip: 120 + 6 = 126. On the right it keeps 16 free: 1200 - 360 - 16
// = 824. The capped height ends 8 above the band's bottom: 700 - 8 - 326 = 366. A chip outside the
// band counts as being at its edge, hence 50 + 6 = 56.
test.each([
  ["below", {left: 100, top: 100, bottom: 120}, {left: 100, top: 126, maxHeight: 520}],
  [
    "above and inside the right edge",
    {left: 1180, top: 600, bottom: 620},
    {left: 824, top: 192, maxHeight: 520},
  ],
  ["on the larger side, capped", {left: 8, top: 300, bottom: 320}, {left: 8, top: 326, maxHeight: 366}],
  [
    "at the top edge once its chip is past it",
    {left: 8, top: -90, bottom: -70},
    {left: 8, top: 56, maxHeight: 520},
  ],
  [
    "at the bottom edge once its chip is past it",
    {left: 8, top: 900, bottom: 920},
    {left: 8, top: 292, maxHeight: 520},
  ],
])("places the card %s", (_, anchor, placement) => {
  const geometry = {
    band: {top: 50, bottom: 700},
    card: {width: 360, contentHeight: 400},
    page: {width: 1200, height: 800},
  };
  expect(placeCard({anchor, ...geometry})).toEqual(placement);
});
