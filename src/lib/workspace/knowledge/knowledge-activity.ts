import * as z from "zod/mini";
import {fieldOf, listOf} from "#shared/service/fields.ts";
import {lenient, lenientList, numberOrZero} from "#shared/service/lenient.ts";
import {clamp} from "#src/lib/clamp.ts";
import {api, apiPath} from "#src/lib/service/api.ts";
import {countText} from "#src/lib/text/text-limits.ts";

const KNOWLEDGE_ACTIVITY_LIMITS = {events: 24, references: 4, count: 1_000_000, timeMs: 86_400_000};
const KNOWLEDGE_OPERATIONS = ["list", "search", "read", "history", "write", "request"] as const;

const OPERATION_LABELS: Readonly<Record<KnowledgeActivityEvent["op"], string>> = {
  list: "Page list",
  search: "Search",
  read: "Page read",
  history: "Revision list",
  write: "Page save",
  request: "Knowledge request",
};

const countSchema = lenient(
  z.pipe(
    z.int().check(z.gte(0)),
    z.transform(count => Math.min(count, KNOWLEDGE_ACTIVITY_LIMITS.count)),
  ),
);
const referencesSchema = lenientList(z.object({id: z.guid(), revision: z.int().check(z.gte(1))}));
const eventSchema = z.object({
  op: z.enum([...KNOWLEDGE_OPERATIONS, "offered"]),
  outcome: z.enum(["success", "conflict", "failed", "uncertain"]),
  count: countSchema,
});
const activitySchema = z.object({offered: z.boolean(), events: z.array(z.unknown()), dropped: countSchema});

export interface KnowledgeActivityEvent {
  readonly op: (typeof KNOWLEDGE_OPERATIONS)[number];
  readonly outcome: z.infer<typeof eventSchema>["outcome"];
  readonly pages: z.infer<typeof referencesSchema>;
  /** The number of results, which may exceed the references in `pages`. */
  readonly count?: number;
  /** Milliseconds since the start of the run. */
  readonly at: number;
}

/** What one run did with the project's knowledge pages. */
export interface KnowledgeActivity {
  /** Knowledge was available to the run. */
  readonly offered: boolean;
  readonly events: readonly KnowledgeActivityEvent[];
  /** Operations that the service left out because of its limit. */
  readonly dropped: number;
}

function parseKnowledgeEvent(raw: unknown) {
  const event = z.safeParse(eventSchema, raw).data;
  if (!event || (event.op === "offered" && event.outcome !== "success")) return null;
  const references = listOf(raw, "pages").slice(0, KNOWLEDGE_ACTIVITY_LIMITS.references);
  return {...event, pages: z.parse(referencesSchema, references)};
}

/** Identifies the revision that a successful write created. A retried write reports it again. */
function savedRevision({op, outcome, pages: [page]}: KnowledgeActivityEvent): string | undefined {
  return op === "write" && outcome === "success" && page ? `${page.id}@${page.revision}` : undefined;
}

function appendKnowledgeEvent(activity: KnowledgeActivity, raw: unknown): KnowledgeActivity {
  const parsed = parseKnowledgeEvent(raw);
  if (!parsed) return activity;
  const {op} = parsed;
  if (op === "offered") return {...activity, offered: true};
  const at = clamp(
    Math.round(z.parse(numberOrZero, fieldOf(raw, "at"))),
    0,
    KNOWLEDGE_ACTIVITY_LIMITS.timeMs,
  );
  const event = {...parsed, op, at};
  const saved = savedRevision(event);
  if (saved && activity.events.some(earlier => savedRevision(earlier) === saved)) return activity;
  return {...activity, events: [...activity.events, event]};
}

/** Drops malformed events and references one by one. Null if the record itself is malformed. */
export function parseKnowledgeActivity(raw: unknown): KnowledgeActivity | null {
  const record = z.safeParse(activitySchema, raw).data;
  if (!record) return null;
  const {offered, events, dropped = 0} = record;
  return events
    .slice(0, KNOWLEDGE_ACTIVITY_LIMITS.events)
    .reduce(appendKnowledgeEvent, {offered, events: [], dropped});
}

export function knowledgeEventLabel({op, outcome, count}: KnowledgeActivityEvent): string {
  const label = OPERATION_LABELS[op];
  if (outcome === "conflict") return `${label} conflicted`;
  if (outcome === "uncertain") return `${label}: acknowledgment unconfirmed`;
  if (outcome === "failed") return `${label} failed`;
  return count === undefined ? `${label} succeeded` : `${label} succeeded · ${count} results`;
}

export function describeKnowledgeActivity({offered, events}: KnowledgeActivity): string {
  const successes = (op: string) =>
    events.filter(event => event.op === op && event.outcome === "success").length;
  const reads = countText(successes("read"), "page read");
  const writes = countText(successes("write"), "saved revision");
  const availability = offered
    ? "Knowledge was available to this run."
    : "Capability availability was not recorded.";
  return `${availability} ${reads} and ${writes} recorded.`;
}

/** Null if the service has no record of the run. */
export async function fetchKnowledgeActivity(
  {roomId, runId, token}: {readonly roomId: string; readonly runId: string; readonly token: string},
  signal: AbortSignal,
): Promise<KnowledgeActivity | null> {
  const response = await api(apiPath`/rooms/${roomId}/messages/${runId}/knowledge`, {token, signal});
  return fieldOf(response, "available") === true
    ? parseKnowledgeActivity(fieldOf(response, "activity"))
    : null;
}
