/** How the service chose the context for a session's newest AI request. */
import * as z from "zod/mini";
import {keyOf} from "../routing/decision-fields.ts";

/**
 * The schema takes its accepted reasons from these keys, so a new reason needs an entry here.
 * Apart from `selected`, the texts explain why the existing context was kept.
 */
const TASK_ROUTING_REASON_TEXTS = {
  selected: "The request continues the current task.",
  selector_unavailable: "Automatic selection was unavailable, so the existing context was kept.",
  uncertain: "The relationship to earlier work was uncertain, so the existing context was kept.",
  conflicting_evidence: "The context checks disagreed, so the existing context was kept.",
  invalid_selection: "The selection could not be validated, so the existing context was kept.",
  request_too_large: "The request exceeded the selection limit, so the existing context was kept.",
  state_changed: "The task state changed during selection, so the existing context was kept.",
  cancelled: "Selection was cancelled, so the existing context was kept.",
  selection_failed: "Selection could not finish, so the existing context was kept.",
} as const;

const MODES = {
  fresh: {label: "Fresh · start separate work", text: "The request was treated as independent work."},
  carry: {
    label: "Carry · start with selected excerpts",
    text: "The new work needs selected details from earlier messages.",
  },
  resume: {label: "Resume · return to earlier work", text: "The request was linked to an earlier task."},
  continue: {label: "Continue · keep existing context", text: TASK_ROUTING_REASON_TEXTS.selected},
} as const;

const NATIVE_BEHAVIOR_TEXTS = {
  "replay-requested": "Start with selected history",
  "reuse-requested": "Continue previous context if possible",
  legacy: "Continue normally",
} as const;

/**
 * Zero passes, while -1 and 1.5 do not.
 */
const count = z.int().check(z.gte(0));

/**
 * The pattern demands UTC with either no fraction or exactly three digits. It checks only the
 * shape, so month 13 matches it and is turned down by the `Date.parse` check that follows.
 */
const taskRoutingSchema = z.object({
  v: z.literal(1),
  mode: keyOf(MODES),
  reason: keyOf(TASK_ROUTING_REASON_TEXTS),
  decidedAt: z.string().check(
    z.regex(/^\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d(?:\.\d{3})?Z$/),
    z.refine(time => !Number.isNaN(Date.parse(time))),
  ),
  historyMessages: count,
  selectedExcerpts: count,
  nativeBehavior: keyOf(NATIVE_BEHAVIOR_TEXTS),
});
export type TaskRoutingDecision = Readonly<z.infer<typeof taskRoutingSchema>>;

/**
 * `safeParse` reports a mismatch instead of throwing, so an unreadable value, including undefined,
 * gives undefined.
 */
export const parseTaskRoutingDecision = (value: unknown): TaskRoutingDecision | undefined =>
  z.safeParse(taskRoutingSchema, value).data;

/**
 * Only `selected` lets the mode explain itself. Mode `fresh` with reason `selected` reads "The
 * request was treated as independent work.", whereas `fresh` with `uncertain` keeps the Fresh
 * label but explains that the existing context was kept.
 */
export const describeTaskRouting = ({mode, reason, nativeBehavior}: TaskRoutingDecision) => ({
  label: MODES[mode].label,
  explanation: reason === "selected" ? MODES[mode].text : TASK_ROUTING_REASON_TEXTS[reason],
  engineContext: NATIVE_BEHAVIOR_TEXTS[nativeBehavior],
});
