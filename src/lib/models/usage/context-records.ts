import * as z from "zod/mini";
import {
  booleanOrFalse,
  lenient,
  lenientString,
  nonEmptyString,
  numeric,
  timeOrEmpty,
} from "#shared/service/lenient.ts";

/** The service's own values, which are echoed back unchanged. */
const opaque = z.optional(z.unknown());

const nativeContextSchema = z.object({
  /** "native-estimate" when `tokens` is an estimate. */
  source: lenientString,
  /** Null when the service does not know the size. */
  tokens: lenient(z.nullable(numeric)),
  contextWindow: numeric,
  measuredAt: timeOrEmpty,
});
export type NativeContext = Readonly<z.infer<typeof nativeContextSchema>>;

/** The state of one compaction request. */
export const contextMaintenanceSchema = z.object({
  status: z.enum(["pending", "uncertain", "complete", "failed"]),
  requestId: nonEmptyString,
  expectedNativeSessionId: opaque,
  expectedSessionRevision: opaque,
  error: lenientString,
  result: lenient(z.object({context: lenient(nativeContextSchema)})),
});
export type ContextMaintenance = Readonly<z.infer<typeof contextMaintenanceSchema>>;

export type CompactionRequest = Pick<
  ContextMaintenance,
  "requestId" | "expectedNativeSessionId" | "expectedSessionRevision"
>;

export const threadContextSchema = z.object({
  /** Whether the engine's native context can be compacted now. */
  capability: z.object({
    available: booleanOrFalse,
    busy: booleanOrFalse,
    reason: lenientString,
    nativeSessionId: opaque,
    sessionRevision: opaque,
  }),
  context: lenient(nativeContextSchema),
  /** Read with `parseTaskRoutingDecision`. */
  taskRouting: z.optional(z.unknown()),
  maintenance: lenient(contextMaintenanceSchema),
});
export type ThreadContextSnapshot = Readonly<z.infer<typeof threadContextSchema>>;

/** The newest entry of a session's `contextMaintenance`. */
export const latestMaintenance = (list: unknown): ContextMaintenance | undefined =>
  Array.isArray(list) ? z.safeParse(contextMaintenanceSchema, list.at(-1)).data : undefined;
