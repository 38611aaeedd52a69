/** The router's detailed records of one reply. Read field by field: a bad field costs only itself. */
import * as z from "zod/mini";
import {fieldOf} from "#shared/service/fields.ts";
import {booleanOrFalse, lenient, lenientList, withFallback} from "#shared/service/lenient.ts";
import {takeCodeUnits} from "#src/lib/text/text-limits.ts";
import {amount, boundedText, probability, trimmedOrEmpty, trimmedText} from "../routing/decision-fields.ts";
import {OTHER_LABEL} from "./labels.ts";

/**
 * Limits both the receipts in a response and the focus steps in one receipt.
 */
const MAX_ENTRIES = 64;

const usd = amount(1_000_000);

const decisionModelRefSchema = lenient(
  z.object({modelId: trimmedText(240), modelName: trimmedText(120), effort: trimmedText(32)}),
);

export type DecisionModelRef = Readonly<NonNullable<z.infer<typeof decisionModelRefSchema>>>;

/**
 * Not lenient in itself: a null modelUsd is a valid "no cost known", but a missing one fails. The
 * receipt then loses its whole outcome, as {maroUsd: 1} does in the tests.
 */
const outcomeSchema = z.object({
  verdict: trimmedOrEmpty(32),
  /** The model's cost of the run. */
  modelUsd: z.nullable(usd),
  /** The router's cost of the reply. */
  maroUsd: usd,
  basis: trimmedOrEmpty(32),
});
export type ReceiptOutcome = Readonly<z.infer<typeof outcomeSchema>>;

/**
 * A null focus is allowed and means that none was picked. The list of names is lenient, so a fifth
 * name makes it undefined and leaves parseFocusStep to decide whether that matters.
 */
const focusStepSchema = z.object({
  /** The step's number. */
  s: z.int().check(z.gte(0), z.lte(64)),
  /** The focus that was picked. */
  f: z.nullable(boundedText(32)),
  /** Whether that focus admitted the step's tool. */
  adm: boundedText(32),
  obs: z.object({
    kind: withFallback(z.enum(["tool", "end", "none", "other"]), "other"),
    names: lenient(z.array(boundedText(48)).check(z.maxLength(4))),
    /** The number of tools beyond those named. */
    more: withFallback(amount(9999), 0),
  }),
});

function parseFocusStep(value: unknown) {
  const {data} = z.safeParse(focusStepSchema, value);
  if (!data) return undefined;
  const {obs, ...step} = data;
  // Only tool steps need names. For the other kinds, whatever came with them is replaced by an
  // empty list and zero, so a bad list cannot cost the step.
  if (obs.kind !== "tool") return {...step, kind: obs.kind, names: [], more: 0};
  // Undefined names drop a tool step, but an empty list is truthy and keeps it. A fractional count
  // is rounded, so 1.6 more tools show as "+2".
  return obs.names && {...step, kind: obs.kind, names: obs.names, more: Math.round(obs.more)};
}
export type FocusStep = Readonly<NonNullable<ReturnType<typeof parseFocusStep>>>;

/**
 * The schema version, the nested objects and the requester's name have no fallback: if one of them
 * is missing, the whole receipt is unreadable.
 */
const receiptSchema = z.object({
  event: z.object({
    schemaVersion: z.literal(1),
    id: trimmedOrEmpty(120),
    result: lenient(z.object({kind: z.literal("selected"), candidateId: trimmedText(120)})),
    candidates: lenientList(z.object({id: z.string(), summary: trimmedText(96)})),
    validation: trimmedOrEmpty(32),
    fallback: trimmedText(120),
    selectedProbability: lenient(probability),
    confidence: lenient(probability),
    x: z.object({
      point: trimmedOrEmpty(32),
      mode: trimmedOrEmpty(32),
      holdout: booleanOrFalse,
      requested: decisionModelRefSchema,
      applied: lenient(
        z.object({changed: booleanOrFalse, route: decisionModelRefSchema, verdict: trimmedText(32)}),
      ),
      review: trimmedText(32),
      policy: trimmedText(64),
      questionSet: trimmedText(64),
      maroModel: trimmedText(64),
      requestId: trimmedText(64),
      call: lenient(z.object({latencyMs: lenient(amount(600_000)), costUsd: lenient(usd)})),
    }),
  }),
  requesterName: z.string(),
  judged: trimmedText(300),
  outcome: lenient(outcomeSchema),
  focusPath: lenient(z.array(z.unknown())),
});

/**
 * The cut comes before the parsing, so unreadable values use up places too: 70 values give at most
 * 64 entries, even if some of those 64 are bad. The empty array makes flatMap drop a failed one.
 */
const parseEach = <Entry>(
  values: readonly unknown[],
  parse: (value: unknown) => Entry | undefined,
): Entry[] => values.slice(0, MAX_ENTRIES).flatMap(value => parse(value) ?? []);

function parseDecisionReceipt(value: unknown) {
  const {data} = z.safeParse(receiptSchema, value);
  if (!data) return undefined;
  const {event, requesterName, judged, outcome, focusPath} = data;
  // Takes out the fields that are joined or renamed below, so the spread passes on only those that
  // keep their name.
  const {policy, questionSet, maroModel, requestId, call, ...decision} = event.x;
  const selected = event.result?.candidateId;
  // Flattens the nested event into what the card reads. The probability of the selected candidate
  // is preferred and the general confidence fills in when it is missing or out of range: 2 and 0.5
  // give 0.5. Blank version parts are left out of the joined text.
  return {
    ...decision,
    id: event.id,
    requesterName: takeCodeUnits(requesterName.trim(), 120) || OTHER_LABEL,
    /** The router's one-line reading of the request. */
    judged,
    selected,
    selectedSummary: event.candidates.find(({id}) => id === selected)?.summary,
    validation: event.validation,
    /** The usual choice. */
    fallback: event.fallback,
    probability: event.selectedProbability ?? event.confidence,
    versions: [policy, questionSet, maroModel, requestId].filter(Boolean).join(" · "),
    latencyMs: call?.latencyMs === undefined ? undefined : Math.round(call.latencyMs),
    maroUsd: call?.costUsd,
    outcome,
    focusPath: focusPath && parseEach(focusPath, parseFocusStep),
  };
}
export type DecisionReceipt = Readonly<NonNullable<ReturnType<typeof parseDecisionReceipt>>>;

/**
 * Lets the caller tell "no receipts" from "a response that made no sense", which would both be an
 * empty list.
 */
export interface DecisionReceipts {
  readonly entries: readonly DecisionReceipt[];
  /** The response was not a list, or none of its entries could be read. */
  readonly bad: boolean;
}

export function parseDecisionReceipts(response: unknown): DecisionReceipts {
  // Accepts a bare list as well as an object that holds it under "receipts".
  const list = Array.isArray(response) ? response : fieldOf(response, "receipts");
  if (!Array.isArray(list)) return {entries: [], bad: true};
  const entries = parseEach(list, parseDecisionReceipt);
  // An empty list is a good answer. A partly readable one is good too, and its bad entries vanish
  // without a sign.
  return {entries, bad: list.length > 0 && entries.length === 0};
}
