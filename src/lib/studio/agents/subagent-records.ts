/*
 * Validates raw sub-agent records and supplies the vocabulary for their statuses. A record passes
 * through one schema, from which the record type is also inferred, so checks and type cannot drift
 * apart. The status lists feed the schema's enum, the status type and the two predicates alike.
 * Only a bad id or name rejects a whole record.
 */
import * as z from "zod/mini";
import {lenient, withFallback} from "#shared/service/lenient.ts";
import {EFFORT_LEVELS} from "#src/lib/models/effort/effort-levels.ts";
import {HARNESS_IDS} from "#src/lib/models/harness/harness-catalog.ts";
import {cleanLine, cleanText} from "#src/lib/text/text-limits.ts";

/** Only the service enforces `agentsPerMessage` and `depth`. */
export const SUBAGENT_LIMITS = {
  agentsPerMessage: 32,
  depth: 4,
  id: 80,
  launchId: 200,
  name: 120,
  kind: 64,
  task: 1000,
  activity: 200,
  summary: 4000,
  error: 500,
  model: 120,
  nickname: 64,
  role: 64,
  toolUses: 1_000_000,
  tokens: 10_000_000_000,
  durationMs: 604_800_000,
} as const;

/**
 * "unknown" belongs to neither list, so `isWorking` and `isSettled` are both false for it. One
 * being false does not imply the other is true.
 */
const WORKING_STATUSES = ["starting", "running", "waiting", "awaiting-approval"] as const;
const SETTLED_STATUSES = ["complete", "cancelled", "error"] as const;
const SUBAGENT_STATUSES = [...WORKING_STATUSES, ...SETTLED_STATUSES, "unknown"] as const;
export type SubagentStatus = (typeof SUBAGENT_STATUSES)[number];

export const isWorking = (status: SubagentStatus): boolean => WORKING_STATUSES.some(s => s === status);
export const isSettled = (status: SubagentStatus): boolean => SETTLED_STATUSES.some(s => s === status);

/**
 * The offset is mandatory, because `Date.parse` reads a date-time without one as local time, which
 * would differ between devices. Seconds are optional.
 */
const ISO_TIME = /^\d{4}-\d{2}-\d{2}T\d{2}:\d{2}(?::\d{2}(?:\.\d{1,9})?)?(?:Z|[+-]\d{2}:?\d{2})$/;

/** A string that is not empty after cleaning. */
const cleaned = (clean: typeof cleanLine, limit: number) =>
  z.string().check(
    z.overwrite(text => clean(text, limit)),
    z.minLength(1),
  );
/**
 * A number above the maximum fails the check; it is not clamped to the limit.
 */
const count = (max: number) => lenient(z.int().check(z.minimum(0), z.maximum(max)));
/**
 * Ids are checked but never rewritten, since a `parentId` has to equal another record's id
 * exactly.
 */
const agentId = z.string().check(z.regex(/^[A-Za-z0-9_.:-]+$/), z.maxLength(SUBAGENT_LIMITS.id));
/**
 * The pattern checks the shape and `Date.parse` the values: "2024-13-01T00:00Z" fits the pattern
 * but has no month 13.
 */
const time = lenient(
  z.string().check(z.refine(text => ISO_TIME.test(text) && !Number.isNaN(Date.parse(text)))),
);

/**
 * `id` and `name` stand without a lenient or fallback wrapper, which is what makes them required.
 * Wrapping a new field keeps one bad value from costing the whole record.
 */
const subagentSchema = z.object({
  id: agentId,
  parentId: withFallback(z.nullable(agentId), null),
  name: cleaned(cleanLine, SUBAGENT_LIMITS.name),
  status: withFallback(z.enum(SUBAGENT_STATUSES), "unknown"),
  kind: lenient(cleaned(cleanLine, SUBAGENT_LIMITS.kind)),
  model: lenient(cleaned(cleanLine, SUBAGENT_LIMITS.model)),
  nickname: lenient(cleaned(cleanLine, SUBAGENT_LIMITS.nickname)),
  role: lenient(cleaned(cleanLine, SUBAGENT_LIMITS.role)),
  task: lenient(cleaned(cleanText, SUBAGENT_LIMITS.task)),
  summary: lenient(cleaned(cleanText, SUBAGENT_LIMITS.summary)),
  error: lenient(cleaned(cleanText, SUBAGENT_LIMITS.error)),
  background: lenient(z.boolean()),
  depth: lenient(z.int().check(z.minimum(1))),
  startedAt: time,
  endedAt: time,
  durationMs: count(SUBAGENT_LIMITS.durationMs),
  lastActivity: lenient(z.object({label: cleaned(cleanLine, SUBAGENT_LIMITS.activity), at: time})),
  toolUses: count(SUBAGENT_LIMITS.toolUses),
  tokens: count(SUBAGENT_LIMITS.tokens),
  effort: lenient(z.enum(["default", ...EFFORT_LEVELS])),
  harness: lenient(z.enum(HARNESS_IDS)),
  /** The tool call that launched it. Never cleaned, because it must match that call's id. */
  launchId: lenient(
    z.string().check(z.regex(/^[^\p{Control}\p{Surrogate}]+$/u), z.maxLength(SUBAGENT_LIMITS.launchId)),
  ),
  /** Reconstructed from a spawn call instead of reported by the service. */
  derived: lenient(z.literal(true)),
});
export type SubagentRecord = Readonly<z.infer<typeof subagentSchema>>;

/** Drops malformed fields. Returns undefined for a record without a valid id and name. */
export function normalizeSubagent(raw: unknown): SubagentRecord | undefined {
  // `safeParse` reports failure by leaving `data` undefined instead of throwing. A record that
  // names itself as parent becomes a root here; longer cycles show only across records and are cut
  // in `buildSubagentTree`.
  const {data} = z.safeParse(subagentSchema, raw);
  return data && data.parentId === data.id ? {...data, parentId: null} : data;
}

/**
 * Has no entry for "unknown", whose text depends on the context. `subagentStatusText` must
 * therefore handle that status before the lookup.
 */
const STATUS_TEXTS = {
  starting: "Starting",
  running: "Working",
  waiting: "Waiting",
  "awaiting-approval": "Needs your permission",
  complete: "Done",
  cancelled: "Stopped",
  error: "Failed",
} as const;

export function subagentStatusText(status: SubagentStatus, context: "live" | "history"): string {
  if (status !== "unknown") return STATUS_TEXTS[status];
  return context === "live" ? "Status unavailable" : "Status not saved";
}
