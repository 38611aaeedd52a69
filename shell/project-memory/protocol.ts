/** What the project-memory broker and its client, the Tobble CLI, must agree on. */
import {join} from "node:path";
import * as z from "zod/mini";

export const MEMORY_UNAVAILABLE = "External project Knowledge is unavailable.";
export const MAX_CALL_BYTES = 512 * 1024;
export const MAX_BROKER_RESPONSE_BYTES = 1024 * 1024;

const FORWARDED_STATUSES = [400, 403, 409, 413, 429];

/** The broker's only refusal. Clients see nothing but its status. */
export class MemoryUnavailableError extends Error {
  readonly status: number;

  constructor(status = 403) {
    super(MEMORY_UNAVAILABLE);
    this.status = FORWARDED_STATUSES.includes(status) ? status : 503;
  }
}

export const descriptorFileIn = (controlRoot: string) => join(controlRoot, "broker.json");

/** The descriptor file. Sending `binding` proves that a client could read it. */
export const memoryBrokerRecordSchema = z.object({
  version: z.literal(1),
  socketPath: z.string(),
  binding: z.string(),
});
export type MemoryBrokerRecord = z.infer<typeof memoryBrokerRecordSchema>;

/** A connection carries one call, ended by a half-close, and one response. */
export const memoryCallSchema = z.strictObject({
  binding: z.string(),
  clientSessionId: z.string().check(z.regex(/^[A-Za-z0-9._:-]{1,200}$/)),
  /** The real path of the checkout's Git common folder. */
  commonDir: z.string(),
  /** Forwarded to the service unchanged. */
  operation: z.custom<unknown>(value => value !== undefined),
  projectId: z.string(),
  tool: z.enum(["codex", "claude", "external"]),
});

export type ProjectMemoryCall = z.infer<typeof memoryCallSchema>;

export const memoryResponseSchema = z.union([
  z.object({ok: z.literal(true), value: z.unknown()}),
  z.object({ok: z.literal(false), status: z.int()}),
]);

export type ProjectMemoryAnswer = z.infer<typeof memoryResponseSchema>;
