import * as z from "zod/mini";
import {
  filteredList,
  id,
  lenient,
  lenientId,
  lenientNumber,
  lenientString,
  lenientTime,
  nonEmptyString,
  numberOrZero,
  numeric,
  stringOrEmpty,
  timeOrEmpty,
  withFallback,
} from "../lenient.ts";

export const MESSAGE_ROLES = ["user", "assistant", "system"] as const;
/** A newer service may add statuses, which read as "unknown". */
const MESSAGE_STATUSES = ["complete", "queued", "streaming", "error", "cancelled", "unknown"] as const;
export const IMPORTED_MESSAGE_TOOLS = ["codex", "claude-code"] as const;

/** Per field, how much the service cut from the text. Above 0, the field is only a preview. */
const truncationSchema = z.record(z.string(), withFallback(z.coerce.number(), 0));

const toolCallSchema = z.object({
  id,
  name: stringOrEmpty,
  title: stringOrEmpty,
  /** "running", "error", or anything else for a call that finished normally. */
  status: stringOrEmpty,
  startedAt: lenientTime,
  completedAt: lenientTime,
  input: lenientString,
  output: lenientString,
  stderr: lenientString,
  exitCode: lenientNumber,
  signal: lenientString,
  reason: lenient(z.enum(["timeout", "cancelled", "permission-denied", "no-files"])),
  truncated: lenient(truncationSchema),
  summary: lenientString,
  /** The sub-agent that made the call. */
  agentId: lenientId,
});
export type ToolCall = Readonly<z.infer<typeof toolCallSchema>>;

export const messageAttachmentSchema = z.object({
  id,
  name: withFallback(nonEmptyString, "Attachment"),
  /** In bytes. */
  size: numberOrZero,
  mimeType: withFallback(z.string(), "application/octet-stream"),
  /** The service has a preview image. */
  preview: z.optional(z.coerce.boolean()),
});
export type MessageAttachment = Readonly<z.infer<typeof messageAttachmentSchema>>;

/** A member's reaction, or the AI's acknowledgement of a request. */
const messageReactionSchema = z.union([
  z.object({kind: z.literal("member"), memberId: id, name: stringOrEmpty, emoji: z.string()}),
  z.object({kind: z.literal("ai"), runId: id, modelName: stringOrEmpty, emoji: z.string()}),
]);
export type MessageReaction = Readonly<z.infer<typeof messageReactionSchema>>;

/** Where a message imported from a local coding tool came from. */
export const messageOriginSchema = z.object({
  tool: z.enum(IMPORTED_MESSAGE_TOOLS),
  sessionId: stringOrEmpty,
  importedAt: stringOrEmpty,
  model: lenientString,
});
export type MessageOrigin = Readonly<z.infer<typeof messageOriginSchema>>;

/** Where a user message splits the reply that was streaming when it was sent. */
const runBoundarySchema = z.object({runId: id, contentOffset: numeric});
export type RunBoundary = Readonly<z.infer<typeof runBoundarySchema>>;

export const messageSchema = z.object({
  id,
  threadId: id,
  role: z.enum(MESSAGE_ROLES),
  status: withFallback(z.enum(MESSAGE_STATUSES), "unknown"),
  content: stringOrEmpty,
  createdAt: timeOrEmpty,
  completedAt: lenientTime,
  /** The model has finished, while tools may still run. */
  modelCompletedAt: lenientTime,
  authorId: lenientId,
  authorName: lenientString,
  authorImage: lenient(z.nullable(z.string())),
  modelId: lenientString,
  acceptedEffort: lenientString,
  /** "chat", "preview" or "coding". */
  executionMode: lenientString,
  harness: lenient(z.object({id, version: stringOrEmpty})),
  origin: lenient(messageOriginSchema),
  /** The run that this message steers, and when its agent received it. */
  steering: lenient(z.object({runId: id, deliveredAt: lenientTime, delivery: lenientString})),
  /** The run whose question this message answers. */
  questionAnswer: lenient(z.object({runId: id})),
  runBoundary: lenient(runBoundarySchema),
  /** Offsets at which the text sections of a reply begin. */
  contentBreaks: lenient(filteredList(z.number())),
  truncated: lenient(truncationSchema),
  attachments: lenient(filteredList(messageAttachmentSchema)),
  tools: lenient(filteredList(toolCallSchema)),
  reactions: lenient(filteredList(messageReactionSchema)),
  agents: z.optional(z.unknown()),
  decision: z.optional(z.unknown()),
});
export type Message = Readonly<z.infer<typeof messageSchema>>;

/** The reply may still change. */
export const isLive = ({status}: Pick<Message, "status">): boolean =>
  status === "streaming" || status === "queued";

/** The reply has ended for good. */
export const isSettled = (message: Pick<Message, "status">): boolean =>
  message.status !== "unknown" && !isLive(message);
