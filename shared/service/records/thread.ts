import * as z from "zod/mini";
import {
  id,
  lenient,
  lenientId,
  lenientNumber,
  lenientString,
  lenientTime,
  numberOrZero,
  numeric,
  opaqueValue,
  stringOrEmpty,
  timeOrEmpty,
  timestamp,
  withFallback,
} from "../lenient.ts";
import {IMPORTED_MESSAGE_TOOLS} from "./message.ts";

/** The token counts of a session's latest model request. */
const lastUsageCallSchema = z.object({
  modelId: stringOrEmpty,
  contextWindow: lenientNumber,
  inputTokens: lenientNumber,
  measuredAt: lenientTime,
});
export type LastUsageCall = Readonly<z.infer<typeof lastUsageCallSchema>>;

/** A session of a project. */
export const threadSchema = z.object({
  id,
  title: stringOrEmpty,
  /** True until the first message or a rename gives the session its title. */
  titlePending: lenient(z.boolean()),
  /** Absent when every member may use the session's agent. */
  ownerId: lenientId,
  createdAt: timeOrEmpty,
  archivedAt: lenient(z.nullable(timestamp)),
  /** The local coding tool that the session was imported from. */
  source: lenient(z.object({tool: z.enum(IMPORTED_MESSAGE_TOOLS)})),
  /** "release-coordinator" for the session that coordinates a release. */
  automation: lenientString,
  imported: lenient(
    z.object({
      /** If unknown, earlier messages are loaded until the service reports no more. */
      messageCount: withFallback(numeric, Number.POSITIVE_INFINITY),
      /** How many of the newest imported messages the room includes. */
      tailCount: numberOrZero,
      /** Changes when the history is imported again. */
      generation: lenient(opaqueValue),
      lastActivityAt: lenientTime,
    }),
  ),
  lastUsageCall: lenient(lastUsageCallSchema),
  usage: z.optional(z.unknown()),
  contextMaintenance: z.optional(z.unknown()),
});
export type Thread = Readonly<z.infer<typeof threadSchema>>;
