/*
 * Builds the wording of a reply's decision card from the reply's decision, the message and the
 * receipts. decisionLines is the main path: it picks the facts to show and hands each to a small
 * formatter, ending in ordered pairs of term and value. Model names come from the caller's namer
 * first, then from the receipts, then fall back to the raw id. Codes become words through the
 * label tables, so an unknown focus or cost basis still gets a readable text. The functions keep
 * no state and change none of their arguments.
 */
import {EFFORT_LABELS} from "../effort/effort-levels.ts";
import {modelShortName} from "../model-names.ts";
import {effortLabel, type ModelNamer, percent, type RoutedReply} from "./chip-info.ts";
import {
  ADMISSION_LABELS,
  COST_BASIS_LABELS,
  DECISION_KIND_LABELS,
  DECISION_OUTCOME_LABELS,
  DECISION_VERDICT_LABELS,
  FOCUS_LABELS,
  labelOr,
  OTHER_LABEL,
} from "./labels.ts";
import type {DecisionModelRef, DecisionReceipt, FocusStep, ReceiptOutcome} from "./receipts.ts";
import {type ReplyDecision, type RouteDecision, shownVerdict} from "./reply-decision.ts";

/** Amounts below a cent keep one significant digit. */
export function formatUsd(amount: number): string {
  // NaN, infinities, zero and negative amounts all show as "$0", so no caller has to check an
  // amount first.
  if (!Number.isFinite(amount) || amount <= 0) return "$0";
  if (amount >= 0.01) return `$${amount.toFixed(2)}`;
  // From 0.000001 up, numbers convert to strings without an exponent.
  const rounded = Number(amount.toPrecision(1));
  // The test uses the rounded value: 0.0042 gives "$0.004", 0.00000096 rounds up to "$0.000001",
  // and 0.0000004 would print as 4e-7, so it becomes "<$0.000001".
  return rounded < 0.000001 ? "<$0.000001" : `$${rounded}`;
}

/**
 * An "unavailable" basis hides the amount even when one is present. An observed cost stands alone,
 * while the others carry their basis, as in "$0.50 (charged)".
 */
function runCost({modelUsd, basis}: ReceiptOutcome): string {
  if (modelUsd === null || basis === "unavailable") return "cost unavailable";
  if (basis === "observed") return formatUsd(modelUsd);
  if (basis === "estimate") return `about ${formatUsd(modelUsd)} (estimate)`;
  return `${formatUsd(modelUsd)} (${labelOr(COST_BASIS_LABELS, basis)})`;
}

/**
 * The outcome's own router cost replaces the sum of the receipts, so the two are not added. An
 * outcome with maroUsd 0.01 and an observed modelUsd of 0.5 gives "Maro $0.01 · run $0.50".
 */
export const costLine = (receiptsUsd: number, outcome?: ReceiptOutcome): string =>
  outcome ? `Maro ${formatUsd(outcome.maroUsd)} · run ${runCost(outcome)}` : `Maro ${formatUsd(receiptsUsd)}`;

export function focusStepText({s, f, adm, kind, names, more}: FocusStep): string {
  const tools = names.join(", ") + (more ? ` +${more}` : "");
  // The object holds a text for each kind and is indexed at once, so a new kind needs an entry
  // here.
  const what = {tool: tools, end: "run ended", none: "no tool", other: OTHER_LABEL}[kind];
  // A null focus means that none was picked, which must stay distinct from an unknown code, shown
  // as "Other".
  const focus = f === null ? "No focus" : labelOr(FOCUS_LABELS, f);
  return `Step ${s} · ${focus} · ${what} · ${labelOr(ADMISSION_LABELS, adm)}`;
}

/** The receipt that feedback on a decision point refers to: the applied one if there is one. */
export function receiptIdAt(receipts: readonly DecisionReceipt[], point: string | undefined) {
  const atPoint = receipts.filter(receipt => receipt.point === point);
  // Without an active receipt, the first one at the point is used. An empty id becomes undefined,
  // so callers have one case for "no receipt".
  return (atPoint.find(({mode}) => mode === "active") ?? atPoint[0])?.id || undefined;
}

function nameInReceipts(receipts: readonly DecisionReceipt[], id: string): string | undefined {
  const namesModel = (model?: DecisionModelRef) =>
    model?.modelId === id && model.modelName && model.modelName !== id;
  // Receipts are searched in list order, the requested model before the applied one. A name equal
  // to the id is skipped, because a later entry may hold a real one.
  const name = receipts
    .flatMap(({requested, applied}) => [requested, applied?.route])
    .find(namesModel)?.modelName;
  return name && modelShortName({id, name});
}

type NameOf = (modelId: string) => string;

/**
 * For a model choice of "M1" at high effort with p 0.72, the text is "M1 · High effort · changed
 * 72%". For an effort choice, the bare effort label comes first and no model is named.
 */
function routeText(route: RouteDecision, {modelId, acceptedEffort}: RoutedReply, nameOf: NameOf): string {
  const choice =
    route.point === "route"
      ? [modelId ? nameOf(modelId) : OTHER_LABEL, acceptedEffort && effortLabel(acceptedEffort)]
      : [labelOr(EFFORT_LABELS, acceptedEffort || "default")];
  const outcome = DECISION_OUTCOME_LABELS[route.outcome].toLowerCase();
  const confidence = route.p === undefined ? "" : ` ${percent(route.p)}`;
  // The filter drops a missing effort, which would otherwise leave an empty part between two
  // separators.
  return [...choice, outcome + confidence].filter(Boolean).join(" · ");
}

function askedByText(requester: string, route: RouteDecision | undefined, nameOf: NameOf): string {
  if (!route) return requester;
  if (route.point === "effort") return `${requester} · Auto effort`;
  return `${requester} · Auto${route.requestedModelId ? ` · usual ${nameOf(route.requestedModelId)}` : ""}`;
}

/** The card's summary, as terms and values. Lines that need receipts are missing until those have loaded. */
export function decisionLines(
  decision: ReplyDecision | undefined,
  message: RoutedReply,
  receipts: readonly DecisionReceipt[],
  modelName: ModelNamer,
): (readonly [term: string, value: string])[] {
  const route = decision?.route;
  const verdict = shownVerdict(decision);
  const [first] = receipts;
  const nameOf = (id: string) => modelName(id) ?? nameInReceipts(receipts, id) ?? id;
  // The reading is taken only from a receipt that really altered this reply: same point as the
  // route, active, not a holdout, and with a changed result.
  const judged = receipts.find(
    ({judged, point, mode, holdout, applied}) =>
      judged && point === route?.point && mode === "active" && !holdout && applied?.changed,
  )?.judged;
  // Either source is enough, so the holdout line can appear from the decision before any receipt
  // is there.
  const isHoldout = route?.outcome === "holdout" || receipts.some(({holdout}) => holdout);
  const outcome = receipts.find(receipt => receipt.outcome)?.outcome;
  const receiptsUsd = receipts.reduce((sum, {maroUsd = 0}) => sum + maroUsd, 0);

  // The order of the pushes is the order of the lines on the card.
  const lines: (readonly [string, string])[] = [];
  if (route) lines.push([DECISION_KIND_LABELS[route.point], routeText(route, message, nameOf)]);
  if (first) lines.push(["Asked by", askedByText(first.requesterName, route, nameOf)]);
  if (judged) lines.push(["Judged", judged]);
  if (verdict) lines.push(["Check", DECISION_VERDICT_LABELS[verdict]]);
  if (isHoldout) lines.push(["Holdout", "Comparison group: your usual choice ran for this message."]);
  // An outcome shows its cost even when it is zero; without an outcome, a zero sum leaves the line
  // out.
  if (outcome || receiptsUsd > 0) lines.push(["Cost", costLine(receiptsUsd, outcome)]);
  return lines;
}
