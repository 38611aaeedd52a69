import * as z from "zod/mini";
import {id, lenient, lenientId, lenientList, lenientTime, stringOrEmpty} from "../lenient.ts";

/** Context sent from one session to another, which the recipient accepts or declines. */
export const sessionMessageSchema = z.object({
  id,
  sourceThreadId: id,
  targetThreadId: id,
  recipientId: lenientId,
  /** "agent", or anything else for a person. */
  kind: stringOrEmpty,
  authorName: stringOrEmpty,
  content: stringOrEmpty,
  status: z.enum(["pending", "accepted", "declined"]),
  /** Set once an accepted message has reached the agent. */
  deliveredAt: lenientTime,
  steeringRunId: lenientId,
});
export type SessionMessage = Readonly<z.infer<typeof sessionMessageSchema>>;

export const releaseCoordinationSchema = z.object({
  coordinatorThreadId: id,
  /** "complete", "needs-attention", "queued", or anything else while in progress. */
  status: stringOrEmpty,
  /** A participant's status is "preparing", "finished" or another value. */
  participants: lenientList(z.object({threadId: id, status: stringOrEmpty})),
  /** The session that is publishing. */
  publisher: lenient(z.object({threadId: id})),
});
export type ReleaseCoordination = Readonly<z.infer<typeof releaseCoordinationSchema>>;
