/** The router's summary on an assistant message. */
import * as z from "zod/mini";
import {fieldOf} from "#shared/service/fields.ts";
import {lenient} from "#shared/service/lenient.ts";
import {EFFORT_LABELS} from "../effort/effort-levels.ts";
import {boundedText, keyOf, probability} from "../routing/decision-fields.ts";
import {
  ATTENTION_LABELS,
  DECISION_KIND_LABELS,
  DECISION_OUTCOME_LABELS,
  DECISION_VERDICT_LABELS,
  ROUTE_REASON_LABELS,
} from "./labels.ts";

// All or nothing: a partly read route could explain the wrong decision.
const routeDecisionSchema = z.object({
  /** "route" is the choice of model. */
  point: keyOf(DECISION_KIND_LABELS),
  outcome: keyOf(DECISION_OUTCOME_LABELS),
  p: z.optional(probability),
  reason: z.optional(keyOf(ROUTE_REASON_LABELS)),
  /** The user's usual model and effort. */
  requestedModelId: z.optional(boundedText(240)),
  requestedEffort: z.optional(keyOf(EFFORT_LABELS)),
  /** The usual model could not take the message. */
  substituted: z.optional(z.literal(true)),
});
export type RouteDecision = Readonly<z.infer<typeof routeDecisionSchema>>;

/** `chip` says whether the verdict is shown on the reply. */
const completionVerdictSchema = z.object({verdict: keyOf(DECISION_VERDICT_LABELS), chip: z.boolean()});

type CompletionVerdict = z.infer<typeof completionVerdictSchema>;

const replyDecisionSchema = z.object({
  v: z.literal(1),
  route: lenient(routeDecisionSchema),
  review: lenient(keyOf(ATTENTION_LABELS)),
  completion: lenient(completionVerdictSchema),
  receipts: lenient(z.literal(true)),
});
export type ReplyDecision = Readonly<z.infer<typeof replyDecisionSchema>>;

/** An unreadable part sets `receipts`, so that the reply still leads to its details. */
export function parseReplyDecision(value: unknown): ReplyDecision | undefined {
  if (value === undefined) return undefined;
  const {data} = z.safeParse(replyDecisionSchema, value);
  if (!data) return undefined;
  const hasUnreadablePart = (["route", "review", "completion"] as const).some(
    part => data[part] === undefined && fieldOf(value, part) !== undefined,
  );
  return hasUnreadablePart ? {...data, receipts: true} : data;
}

/** The completion verdict, if it is meant to be shown. */
export const shownVerdict = (
  decision: ReplyDecision | undefined,
): CompletionVerdict["verdict"] | undefined =>
  decision?.completion?.chip ? decision.completion.verdict : undefined;
