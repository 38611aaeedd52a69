import * as z from "zod/mini";
import {lenient, lenientList, lenientString, nonEmptyString, stringOrEmpty} from "../lenient.ts";

/** Context sent from one session to another, which the recipient accepts or declines. */
export const sessionMessageSchema = z.object({
  id: nonEmptyString,
  sourceThreadId: z.string(),
  targetThreadId: z.string(),
  recipientId: lenientString,
  /** "agent", or anything else for a person. */
  kind: stringOrEmpty,
  authorName: stringOrEmpty,
  content: z.string(),
  status: z.enum(["pending", "accepted", "declined"]),
  /** Set once an accepted message has reached the agent. */
  deliveredAt: lenientString,
  steeringRunId: lenientString,
});
export type SessionMessage = Readonly<z.infer<typeof sessionMessageSchema>>;

export const releaseCoordinationSchema = z.object({
  coordinatorThreadId: z.string(),
  /** "complete", "needs-attention", "queued", or anything else while in progress. */
  status: stringOrEmpty,
  /** A participant's status is "preparing", "finished" or another value. */
  participants: lenientList(z.object({threadId: z.string(), status: stringOrEmpty})),
  /** The session that is publishing. */
  publisher: lenient(z.object({threadId: z.string()})),
});
export type ReleaseCoordination = Readonly<z.infer<typeof releaseCoordinationSchema>>;
