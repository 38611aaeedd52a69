import * as z from "zod/mini";
import {
  booleanOrFalse,
  epochMs,
  filteredList,
  id,
  lenient,
  lenientList,
  lenientString,
  lenientTime,
  numberOrZero,
  stringOrEmpty,
  timeOrEmpty,
  withFallback,
} from "#shared/service/lenient.ts";
import {messageSchema} from "#shared/service/records.ts";
import {personSchema} from "../person.ts";

const projectSchema = z.object({id, name: stringOrEmpty});

const friendSchema = z.extend(personSchema, {
  online: booleanOrFalse,
  /** The project that the friend has open, if the user may watch it. */
  project: lenient(projectSchema),
});
export type PartyFriend = Readonly<z.infer<typeof friendSchema>>;

export const partyInvitationSchema = z.object({
  id,
  /** Only guaranteed in the response that creates the invitation. */
  code: stringOrEmpty,
  used: booleanOrFalse,
  revoked: booleanOrFalse,
  /** Epoch milliseconds. */
  expiresAt: lenient(epochMs),
  createdAt: timeOrEmpty,
});
export type PartyInvitation = Readonly<z.infer<typeof partyInvitationSchema>>;

export const partyInvitationPreviewSchema = z.object({person: personSchema});
export type PartyInvitationPreview = Readonly<z.infer<typeof partyInvitationPreviewSchema>>;

const ownProjectSchema = z.object({
  id,
  activeRuns: numberOrZero,
  waitingQuestions: numberOrZero,
  lastRunEndedAt: lenientTime,
  lastRunOutcome: lenientString,
});
export type PartyOwnProject = Readonly<z.infer<typeof ownProjectSchema>>;

const ownerSchema = withFallback(personSchema, {id: "", name: "A friend"});

const partyProjectSchema = z.extend(projectSchema, {owner: ownerSchema, activeRuns: numberOrZero});
export type PartyProject = Readonly<z.infer<typeof partyProjectSchema>>;

const partyOfferSchema = z.object({
  id,
  project: projectSchema,
  from: withFallback(z.object({name: stringOrEmpty}), {name: ""}),
});
export type PartyOffer = Readonly<z.infer<typeof partyOfferSchema>>;

export const partyStateSchema = z.object({
  friends: lenientList(friendSchema),
  /** The friends' projects that the user may watch. */
  projects: lenientList(partyProjectSchema),
  invitations: lenientList(partyInvitationSchema),
  /** Invitations from friends to edit one of their projects. */
  offers: lenientList(partyOfferSchema),
  /** The user's own projects that the party may watch. */
  visibleProjectIds: lenientList(id),
  /** Stays undefined when missing: "no activity" would let the rail prune projects that are busy. */
  ownProjects: lenient(
    z.pipe(z.custom<readonly unknown[] | null>(Array.isArray), filteredList(ownProjectSchema)),
  ),
});
export type PartyState = Readonly<z.infer<typeof partyStateSchema>>;

export const EMPTY_PARTY_STATE: PartyState = {
  friends: [],
  projects: [],
  invitations: [],
  offers: [],
  visibleProjectIds: [],
};

const watchedMessageSchema = z.pick(messageSchema, {
  id: true,
  threadId: true,
  role: true,
  authorName: true,
  status: true,
  content: true,
  agents: true,
  tools: true,
});
export type WatchedMessage = Readonly<z.infer<typeof watchedMessageSchema>>;

/** The live, read-only view of a friend's project. */
export const partyProjectViewSchema = z.extend(projectSchema, {
  owner: ownerSchema,
  threads: lenientList(z.object({id, title: stringOrEmpty})),
  messages: lenientList(watchedMessageSchema),
  files: withFallback(z.record(z.string(), stringOrEmpty), {}),
  activeRuns: lenientList(z.unknown()),
});
export type PartyProjectView = Readonly<z.infer<typeof partyProjectViewSchema>>;

/** The project open in this window, if any. */
export interface PartyPresence {
  readonly projectId: string | null;
}

/** The project to watch; null stops watching. */
export interface PartyWatch {
  readonly projectId: string | null;
}

export interface PartyError {
  readonly error: string;
}

export interface ProjectVisibility {
  /** The party may watch the project. */
  readonly visible: boolean;
}
