/** The response of `GET /decisions/status`: what the router can do for this account. */
import * as z from "zod/mini";
import {booleanOrFalse, lenient, lenientString, withFallback} from "#shared/service/lenient.ts";
import {MODEL_PROTOCOLS} from "../effort/effort-options.ts";
import {HARNESS_IDS} from "../harness/harness-catalog.ts";
import {amount, isCleanId, keyOf, trimmedOrEmpty} from "./decision-fields.ts";

const FOCUS_BY_REASON = {
  operator_off: "off",
  preference_off: "off",
  unqualified_model: "shadow",
  qualified: "enforce",
  preference_unknown: "unknown",
  layer_unavailable: "unknown",
  canonical_unknown: "unknown",
  hq_missing: "unknown",
  default_tools_unobserved: "unknown",
} as const;

const cleanId = z.custom<string>(isCleanId);

const focusFields = z.strictObject({
  requestedHarness: z.enum(HARNESS_IDS),
  requestedModel: cleanId,
  canonicalModel: z.nullable(cleanId),
  variant: z.literal("default"),
  protocolVariant: z.nullable(z.enum(MODEL_PROTOCOLS)),
  toolSetDigest: z.nullable(z.string().check(z.regex(/^[0-9a-f]{64}$/))),
  eligible: z.nullable(z.boolean()),
  reason: keyOf(FOCUS_BY_REASON),
  effectiveFocus: z.enum(["off", "shadow", "enforce", "unknown"]),
});

/** The router's report on tool focus for one harness and model. */
export type SelectedFocus = Readonly<z.infer<typeof focusFields>>;

/** The settings row makes safety claims from this record, so it must not contradict itself. */
function isConsistent(focus: SelectedFocus): boolean {
  const {reason, effectiveFocus, eligible, canonicalModel, protocolVariant, toolSetDigest} = focus;
  if (effectiveFocus !== FOCUS_BY_REASON[reason]) return false;
  if (reason === "canonical_unknown" && canonicalModel !== null) return false;
  if (reason === "default_tools_unobserved" && (protocolVariant !== null || toolSetDigest !== null))
    return false;
  switch (effectiveFocus) {
    case "enforce":
      return eligible === true && ![canonicalModel, protocolVariant, toolSetDigest].includes(null);
    case "shadow":
      return eligible === false && canonicalModel !== null;
    case "unknown":
      return eligible === null;
    case "off":
      return eligible !== true;
  }
}

/** Only in "active" mode does the router decide for the user. */
const mode = withFallback(z.enum(["off", "shadow", "active"]), "off");

const decisionCoverageSchema = lenient(
  z.object({
    route: mode,
    effort: mode,
    completion: mode,
    focus: withFallback(z.enum(["enforce", "shadow", "off"]), "off"),
    chips: booleanOrFalse,
    reviewChips: booleanOrFalse,
    effortLevels: withFallback(amount(99), 0),
    shadowAdmitted7d: lenient(amount()),
  }),
);

type DecisionCoverage = Readonly<NonNullable<z.infer<typeof decisionCoverageSchema>>>;

/** An object of defaulted fields, which also reads as its defaults when it is missing. */
const defaultedObject = <Schema extends z.ZodMiniType>(schema: Schema) =>
  z.catch(schema, () => z.parse(schema, {}));

const decisionStatusSchema = z.object({
  enabled: z.boolean(),
  /** Whether the router can decide right now. */
  available: z.boolean(),
  backend: withFallback(z.enum(["maro", "rules", "off"]), "off"),
  reason: lenientString,
  modes: defaultedObject(
    z.object({
      route: mode,
      effort: mode,
      intake: mode,
      focus: mode,
      completion: mode,
      browser: mode,
      session: mode,
    }),
  ),
  /** The account's own switch. */
  userSetting: lenient(z.enum(["on", "off"])),
  autoModel: lenient(z.boolean()),
  coverage: z.object({
    opencode: decisionCoverageSchema,
    pi: decisionCoverageSchema,
    "claude-code": decisionCoverageSchema,
    codex: decisionCoverageSchema,
    "codex-lite": decisionCoverageSchema,
    chat: decisionCoverageSchema,
  }),
  overrides: withFallback(z.enum(["loaded", "invalid", "unavailable"]), "unavailable"),
  selectedFocus: lenient(focusFields.check(z.refine(isConsistent))),
  model: trimmedOrEmpty(64),
  registry: defaultedObject(
    z.object({
      version: trimmedOrEmpty(64),
      fresh: booleanOrFalse,
      unmatchedPopular: withFallback(amount(), 0),
    }),
  ),
});
export type DecisionStatus = Readonly<z.infer<typeof decisionStatusSchema>>;

/** Null when the service has no router; undefined until the first response. */
export type MaybeDecisionStatus = DecisionStatus | null | undefined;

export const parseDecisionStatus = (value: unknown): DecisionStatus | undefined =>
  z.safeParse(decisionStatusSchema, value).data;

/** The status, if the router is enabled and covers at least one harness. */
export const enabledStatus = (status: MaybeDecisionStatus): DecisionStatus | undefined =>
  status?.enabled && Object.values(status.coverage).some(Boolean) ? status : undefined;

/** What the router does for a harness, or for chat. Undefined while the router is not enabled. */
export const coverageOf = (
  status: MaybeDecisionStatus,
  key: keyof DecisionStatus["coverage"],
): DecisionCoverage | undefined => enabledStatus(status)?.coverage[key];
