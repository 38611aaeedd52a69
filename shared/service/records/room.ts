import * as z from "zod/mini";
import {
  filteredList,
  id,
  lenient,
  lenientList,
  lenientString,
  lenientTime,
  numeric,
  stringOrEmpty,
  withFallback,
} from "../lenient.ts";
import {releaseCoordinationSchema, sessionMessageSchema} from "./coordination.ts";
import {messageSchema} from "./message.ts";
import {modelInfoSchema} from "./model.ts";
import {fileConflictSchema, repositoryConflictSchema, repositoryReferenceSchema} from "./repository.ts";
import {activeRunSchema, runStageSchema} from "./run.ts";
import {threadSchema} from "./thread.ts";

/** A colour and nothing else. Peers choose their own, and it becomes part of larger CSS values. */
const colorSchema = z
  .string()
  .check(z.regex(/^(?:#[\da-f]{3,8}|[a-z]+|(?:rgb|hsl|hwb|(?:ok)?lab|(?:ok)?lch)a?\([\w\s.,%/+-]*\))$/i));

export const memberSchema = z.object({
  id,
  name: stringOrEmpty,
  /** "owner" for the project's owner. */
  role: withFallback(z.string(), "editor"),
  image: lenient(z.nullable(z.string())),
  color: lenient(colorSchema),
});
export type Member = Readonly<z.infer<typeof memberSchema>>;

/** A project, as its members see it. */
export const roomSchema = z.object({
  id,
  name: stringOrEmpty,
  createdAt: lenientTime,
  revision: z.pipe(numeric, z.int()),
  // Not defaulted: a broken response must be rejected rather than shown as an empty project.
  threads: filteredList(threadSchema),
  messages: filteredList(messageSchema),
  activeRuns: lenientList(activeRunSchema),
  runStages: lenient(filteredList(runStageSchema)),
  models: lenientList(modelInfoSchema),
  agentMode: withFallback(z.enum(["preview", "live"]), "live"),
  conflicts: lenientList(fileConflictSchema),
  projectRepository: lenient(repositoryReferenceSchema),
  repositoryConflicts: lenientList(repositoryConflictSchema),
  sessionMessages: lenientList(sessionMessageSchema),
  releaseCoordination: lenient(releaseCoordinationSchema),
});
export type Room = Readonly<z.infer<typeof roomSchema>>;

/** The response to creating, joining or opening a project. */
export const sessionBundleSchema = z.object({
  room: roomSchema,
  member: memberSchema,
  token: z.string(),
  inviteCode: stringOrEmpty,
});
export type SessionBundle = Readonly<z.infer<typeof sessionBundleSchema>>;

/** An entry of the account's project list. */
export const roomSummarySchema = z.object({
  id,
  name: stringOrEmpty,
  role: lenientString,
  updatedAt: lenientTime,
  private: lenient(z.boolean()),
});
export type RoomSummary = Readonly<z.infer<typeof roomSummarySchema>>;

/** The response of `GET /rooms`. */
export const roomListSchema = z.object({rooms: lenientList(roomSummarySchema)});
