/** The words shown for the router's codes. */

type LabelTable = Readonly<Record<string, string>>;

export const OTHER_LABEL = "Other";

/** Checks only the table's own keys, so a code such as "constructor" has no label. */
const ownLabel = (table: LabelTable, code: unknown): string | undefined =>
  typeof code === "string" && Object.hasOwn(table, code) ? table[code] : undefined;

/**
 * Takes unknown, so callers may pass a missing or malformed code directly and still get a text.
 */
export const labelOr = (table: LabelTable, code: unknown): string => ownLabel(table, code) ?? OTHER_LABEL;

/**
 * Indexed directly by a route's point, without a fallback, so each point a route decision can have
 * needs an entry.
 */
export const DECISION_KIND_LABELS = {route: "Model", effort: "Effort"} as const;

/**
 * The card puts these in lower case before the confidence, as in "kept 72%", so they must read
 * well in both forms. They are indexed without a fallback.
 */
export const DECISION_OUTCOME_LABELS = {
  changed: "Changed",
  kept: "Kept",
  fallback: "Usual choice",
  review: "Kept for review",
  holdout: "Comparison group",
} as const;

/**
 * The chips in chip-info.ts spell out the same two texts themselves, so a change of wording has to
 * be made in both places.
 */
export const ATTENTION_LABELS = {clarify: "May need details", stuck: "Needs review"} as const;

/**
 * Looked up directly by the shown verdict. The chips for failed, incomplete, unverified and
 * needs-review results repeat these words as literals, and the two sets must be kept in step by
 * hand.
 */
export const DECISION_VERDICT_LABELS = {
  verified_complete: "Verified",
  answered: "Answered",
  unverified: "Not verified",
  incomplete: "Incomplete",
  failed_checks: "Checks failed",
  needs_review: "Needs review",
  not_checked: "Not checked",
} as const;

/**
 * In lower case because the run cost puts them in brackets after an amount. That text words the
 * observed, estimate and unavailable cases itself, so there only "charged" is read from this
 * table; any unlisted basis becomes "Other".
 */
export const COST_BASIS_LABELS = {
  observed: "observed",
  charged: "charged",
  estimate: "estimate",
  unavailable: "unavailable",
} as const;

/**
 * Has no entry for a missing focus: focusStepText handles null itself, before it looks here.
 */
export const FOCUS_LABELS = {
  inspect: "Inspect",
  implement: "Implement",
  verify: "Verify",
  answer: "Answer",
} as const;

/**
 * These end a step's line, after the focus and the tools, and so start in lower case: "Step 3 ·
 * Implement · edit · admitted".
 */
export const ADMISSION_LABELS = {
  yes: "admitted",
  no: "not admitted",
  outside_universe: "outside every focus",
  "n/a": "no tool",
} as const;

/**
 * Covers more points than the kinds above, since a receipt's point is free text while a route
 * decision is about a model or an effort.
 */
export const DECISION_STEP_LABELS = {
  route: "Model",
  effort: "Effort",
  intake: "Intake",
  focus: "Focus",
  completion: "Check",
  browser: "Browser",
  session: "Session",
} as const;

/**
 * "active" is also the code that the card compares with to find the receipt that was applied; only
 * the words on the right are free to change.
 */
export const DECISION_MODE_LABELS = {shadow: "Recorded only", active: "Applied"} as const;

/**
 * The codes and words differ on purpose in places: "accepted" reads as "validated", so match on
 * the code and not on the text.
 */
export const RECEIPT_STATUS_LABELS = {
  accepted: "validated",
  rejected: "rejected",
  stale: "stale",
  expired: "expired",
  unauthorized: "not allowed",
  not_checked: "not checked",
} as const;

/** Why the router kept the usual choice. */
export const ROUTE_REASON_LABELS = {
  mode_off: "Maro is off here",
  user_off: "Smart routing is off",
  account_off: "Off for this account",
  harness_not_enabled: "Not enabled for this harness",
  pinned_model: "You chose the model",
  pinned_effort: "You chose the effort",
  no_qualified_effort: "No qualified effort levels",
  no_candidates: "No other model qualifies",
  single_candidate: "Only one choice qualifies",
  no_user_task: "No request to judge",
  invalid_input: "The request could not be read",
  credential_unavailable: "Maro is not set up",
  circuit_open: "Maro paused after errors",
  rate_limited: "Maro is busy",
  budget_exhausted: "Maro budget reached",
  request_too_large: "Request too large for Maro",
  layer_unavailable: "Maro was unavailable",
  not_sampled: "Not sampled",
  transport_error: "Maro could not be reached",
  credential_rejected: "Maro key rejected",
  http_error: "Maro returned an error",
  invalid_response: "Maro answer could not be read",
  maro_escalated: "Maro asked for a person",
  low_confidence: "Maro was unsure",
  low_fit: "No choice fit well",
  selector_abstained: "Maro abstained",
  unprepared_choice: "Choice was not prepared",
  stale_tool_bundle: "Tools changed",
  cancelled: "Cancelled",
  invalid_id: "Unknown choice",
  wrong_selection: "Wrong selection",
  stale_revision: "Request changed",
  expired: "Choice expired",
  unmet_precondition: "Precondition not met",
  stale_read_set: "Inputs changed",
  unauthorized: "Not allowed",
  superseded: "Superseded",
  suspended_subagent: "Paused for a helper agent",
  unsupported_harness: "Not observed for this harness",
  run_ended: "Run ended",
  deadline: "Maro ran out of time",
  model_mismatch: "Model changed",
  route_rejected: "Route rejected",
  price_changed: "Price changed",
  needs_clarification: "Request may need details",
  assessment_uncertain: "Assessment was unsure",
  below_departure_threshold: "Not sure enough to switch",
  margin_too_small: "Choices too close",
  upgrade_not_warranted: "Upgrade not needed",
  cap_headroom: "Run cap too tight",
  upgrade_budget: "Upgrade budget used",
  downgrade_not_safe: "Cheaper model not safe",
  critical_no_downgrade: "Critical request",
  assessment_conflict: "Assessments disagreed",
  unsafe_action: "Unsafe action",
  holdout: "Comparison group",
} as const;
