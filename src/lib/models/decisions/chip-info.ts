/** Chooses the chip of a reply, and explains the router's choice in its tooltip. */
import type {Message} from "#shared/service/records.ts";
import {EFFORT_LABELS} from "../effort/effort-levels.ts";
import {labelOr, ROUTE_REASON_LABELS} from "./labels.ts";
import {type ReplyDecision, type RouteDecision, shownVerdict} from "./reply-decision.ts";

/**
 * The same shape serves each kind of chip, so a caller can draw one without knowing which rule
 * chose it.
 */
export interface DecisionChipInfo {
  /** Empty for the quiet chip, which only leads to the receipts. */
  readonly label: string;
  readonly tone: "checking" | "error" | "warning" | "muted" | "auto" | "quiet";
  readonly icon: "loader" | "alert" | "info" | "sparkles";
  readonly tooltip: string;
  /** The label already names the reply's effort. */
  readonly namesEffort?: true;
}

/**
 * Returns undefined for a model it cannot name, and callers depend on that to try their own
 * fallback. A namer that returned the id instead would stop the card from looking in the receipts.
 */
export type ModelNamer = (modelId: string) => string | undefined;

/**
 * The model and effort recorded on the message, as opposed to those requested, which are in the
 * route decision.
 */
export type RoutedReply = Pick<Message, "modelId" | "acceptedEffort">;

const CHECKING_CHIP: DecisionChipInfo = {
  label: "Checking…",
  tone: "checking",
  icon: "loader",
  tooltip: "Maro is checking the result.",
};

/**
 * Only verdicts that report a problem have an entry. Any other verdict finds nothing here, which
 * lets decisionChipFor go on to its next choice; adding a positive verdict would hide the route
 * chip for those replies.
 */
const VERDICT_CHIPS: Readonly<Partial<Record<string, DecisionChipInfo>>> = {
  failed_checks: {
    label: "Checks failed",
    tone: "error",
    icon: "alert",
    tooltip: "A test, build or lint command that ran after the last edit failed.",
  },
  incomplete: {
    label: "Incomplete",
    tone: "warning",
    icon: "alert",
    tooltip: "The reply says part of the request was not done.",
  },
  unverified: {
    label: "Not verified",
    tone: "warning",
    icon: "info",
    tooltip: "The reply claims checks that did not run, or tests were requested but none were added.",
  },
};

/**
 * Shared by two causes, a "stuck" review and a "needs_review" verdict, so the wording has to fit
 * both.
 */
const NEEDS_REVIEW_CHIP: DecisionChipInfo = {
  label: "Needs review",
  tone: "muted",
  icon: "info",
  tooltip: "Maro thinks this run stopped making progress. Review the result.",
};

/**
 * The last resort of decisionChipFor, for a decision that has receipts but nothing else to show.
 */
const QUIET_CHIP: DecisionChipInfo = {
  label: "",
  tone: "quiet",
  icon: "sparkles",
  tooltip: "Maro decisions for this reply",
};

/**
 * A missing or empty effort counts the same as "default", so the texts below need only two forms.
 */
const isExplicit = (effort: string | undefined) => Boolean(effort) && effort !== "default";

/** "High effort", or "Default effort". */
export const effortLabel = (effort: string | undefined): string =>
  `${isExplicit(effort) ? labelOr(EFFORT_LABELS, effort) : "Default"} effort`;

/**
 * The form for use inside a sentence: "Maro chose the default effort", where effortLabel would
 * give "Default effort".
 */
const effortPhrase = (effort: string | undefined) =>
  isExplicit(effort) ? effortLabel(effort) : "the default effort";

// 0.285 * 100 is 28.499999999999996, which would round down.
export const percent = (probability: number): string =>
  `${Math.round(Number((probability * 100).toFixed(6)))}%`;

/** " (72%)", or nothing. */
export const confidenceSuffix = (probability: number | undefined): string =>
  probability === undefined ? "" : ` (${percent(probability)})`;

/**
 * Lowers the first letter of a label placed after a colon, but keeps the name: "Not sampled"
 * becomes "not sampled", while "Maro is busy" stays as it is.
 */
const inSentence = (label: string) =>
  /^Maro\b/.test(label) ? label : label.charAt(0).toLowerCase() + label.slice(1);

/**
 * The model and effort are the ones on the message; "usual" is the requested model, undefined when
 * the route has no requested id.
 */
interface RouteWords {
  readonly model: string;
  readonly usual: string | undefined;
  readonly effort: string | undefined;
}

/**
 * The cases go from specific to general. A substitution is explained by its cause and leaves out
 * the confidence, because the usual model could not take the message. Otherwise p 0.72 gives a
 * sentence such as "Maro chose M1 · High effort (72%). Usual: M2."
 */
function explainChange(route: RouteDecision, {model, usual, effort}: RouteWords): string {
  const confidence = confidenceSuffix(route.p);
  if (route.point === "effort") return `Maro chose ${effortPhrase(effort)}${confidence}.`;
  if (route.substituted && usual) return `Maro chose ${model} because ${usual} can't take this message.`;
  const choice = effort ? `${model} · ${effortPhrase(effort)}` : model;
  return `Maro chose ${choice}${confidence}.${usual ? ` Usual: ${usual}.` : ""}`;
}

/**
 * Gives one explanation for each outcome. The usual effort comes from the route's request, not
 * from the message, since it describes what was asked for.
 */
function explainRoute(route: RouteDecision, words: RouteWords): string {
  const isModel = route.point === "route";
  const what = isModel ? "model" : "effort";
  const usualEffort = effortPhrase(route.requestedEffort);
  switch (route.outcome) {
    case "changed":
      return explainChange(route, words);
    case "kept":
      // The requested model is the one that was kept; the message's model stands in when the
      // request named none.
      return `Maro kept ${isModel ? (words.usual ?? words.model) : usualEffort}${confidenceSuffix(route.p)}.`;
    case "review":
      return `Maro kept your usual ${what} because the request may need details.`;
    case "holdout":
      return `Your usual ${what} was used for this message.`;
    case "fallback": {
      const {reason} = route;
      // The reasons handled first have sentences of their own. The rest are appended from the
      // label table, so a label there must also read well after a colon, as in "Your usual model
      // was used: not sampled."
      if (reason === "layer_unavailable")
        return `Maro was unavailable, so ${isModel ? words.model : usualEffort} ran.`;
      if (reason === "no_candidates" || reason === "single_candidate")
        return `No other ${what} qualifies; your usual one was used.`;
      return `Your usual ${what} was used${reason ? `: ${inSentence(ROUTE_REASON_LABELS[reason])}` : ""}.`;
    }
  }
}

/**
 * Both names pass through the namer and fall back to the id, so an unknown model is still
 * identified. Only a message without a model id reads "your model".
 */
function routeChip(route: RouteDecision, message: RoutedReply, modelName: ModelNamer): DecisionChipInfo {
  const nameOf = (id: string | undefined) => (id ? (modelName(id) ?? id) : undefined);
  const model = nameOf(message.modelId) ?? "your model";
  const label = effortLabel(message.acceptedEffort);
  const words = {model, usual: nameOf(route.requestedModelId), effort: message.acceptedEffort};
  return {
    label,
    tone: route.outcome === "changed" ? "auto" : "muted",
    icon: "sparkles",
    tooltip: `${model} · ${label}. ${explainRoute(route, words)}`,
    namesEffort: true,
  };
}

/** Advice that is only of use to the member who made the request. */
function attentionChip(decision: ReplyDecision): DecisionChipInfo | undefined {
  // "clarify" is tested first, so it wins over a "needs_review" verdict. The sentence about the
  // kept model is added only if the decision was about a model.
  if (decision.review === "clarify") {
    const kept = decision.route?.point === "route" ? " Maro kept your usual model." : "";
    const tooltip = `This request may need more detail.${kept}`;
    return {label: "May need details", tone: "warning", icon: "info", tooltip};
  }
  const needsReview = decision.review === "stuck" || shownVerdict(decision) === "needs_review";
  return needsReview ? NEEDS_REVIEW_CHIP : undefined;
}

/** The highest-priority chip for a reply. */
export function decisionChipFor(
  decision: ReplyDecision | undefined,
  checking: boolean,
  viewerIsRequester: boolean,
  message: RoutedReply,
  modelName: ModelNamer,
): DecisionChipInfo | undefined {
  // A recorded completion ends the checking chip even if the checking mark is still set, so a lost
  // end event cannot hide a finished verdict.
  if (checking && !decision?.completion) return CHECKING_CHIP;
  if (!decision) return undefined;
  // The order is the priority: a reported problem, then advice for the requester, then the route,
  // then the quiet chip. Other viewers skip the advice and see the route chip instead.
  return (
    VERDICT_CHIPS[shownVerdict(decision) ?? ""] ??
    (viewerIsRequester ? attentionChip(decision) : undefined) ??
    (decision.route && routeChip(decision.route, message, modelName)) ??
    (decision.receipts && QUIET_CHIP)
  );
}
