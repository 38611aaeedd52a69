import {fieldOf, listOf, textOf} from "./fields.ts";

/** Records of the service that more than one part of the program reads. Fields it may leave out are optional. */

/** The person behind an account. A name of blanks means that the profile is not set up yet. */
export interface AccountUser {
  readonly id: string;
  readonly name: string;
  readonly email: string;
  readonly emailVerified: boolean;
  readonly image?: string | null;
}

export interface AccountSession {
  readonly user: AccountUser;
  readonly token: string;
}

export interface Member {
  readonly id: string;
  readonly name: string;
  readonly role: string;
  readonly image?: string | null;
  readonly color?: string;
}

export interface Thread {
  readonly id: string;
  readonly title: string;
  readonly ownerId?: string;
  readonly createdAt: string;
  readonly archivedAt?: string | null;
  readonly imported?: {
    readonly messageCount: number;
    readonly tailCount: number;
    readonly generation: number;
    readonly lastActivityAt?: string;
  };
}

export type MessageStatus = "queued" | "streaming" | "complete" | "error" | "cancelled";

export interface Message {
  readonly id: string;
  readonly threadId: string;
  readonly role: "user" | "assistant" | "system";
  readonly authorId?: string;
  readonly authorName?: string;
  readonly authorImage?: string | null;
  readonly content: string;
  readonly createdAt: string;
  readonly completedAt?: string;
  /** The model has finished, while tools may still run. */
  readonly modelCompletedAt?: string;
  readonly status: MessageStatus;
  readonly modelId?: string;
  readonly executionMode?: string;
  readonly harness?: {readonly id: string; readonly version: string};
  /** Where a message came from that was copied from a local coding tool. */
  readonly origin?: {
    readonly tool: string;
    readonly sessionId: string;
    readonly importedAt: string;
    readonly model?: string;
  };
  /** Offsets at which the text sections of a reply begin. */
  readonly contentBreaks?: readonly number[];
  readonly tools?: readonly unknown[];
  readonly agents?: unknown;
  readonly truncated?: boolean;
}

/** Where a run stands, in the service's own word. */
export interface RunStageReport {
  readonly stage: string;
  readonly at: number;
  readonly etaMs?: number;
}

/** What a run is doing, in a few words for people. */
export interface RunActivityReport {
  readonly label: string;
  readonly at: number;
}

export interface ActiveRun {
  readonly messageId: string;
  readonly threadId: string;
  readonly steeringSupported?: boolean;
  readonly activity?: RunActivityReport;
  readonly stage?: RunStageReport;
}

export interface RunStage {
  readonly messageId: string;
  readonly stage: RunStageReport;
}

/** The place of one piece of a run's output among the others. */
export interface RunProgress {
  /** Equal to the id of the reply that the run writes. */
  readonly runId: string;
  readonly generation: string;
  readonly incarnation: string;
  readonly sequence: number;
}

/** A project, as its members see it. */
export interface Room {
  readonly id: string;
  readonly name: string;
  readonly createdAt?: string;
  readonly revision: number;
  readonly threads: readonly Thread[];
  readonly messages: readonly Message[];
  readonly activeRuns: readonly ActiveRun[];
  readonly runStages?: readonly RunStage[];
}

/** The service's answer to creating, joining or opening a project. */
export interface SessionBundle {
  readonly room: Room;
  readonly member: Member;
  readonly token: string;
  readonly inviteCode: string;
}

/** One project of an account's list. */
export interface RoomSummary {
  readonly id: string;
  readonly name: string;
  readonly role?: string;
  readonly updatedAt?: string;
  readonly private?: boolean;
}

/** The person in the service's answer, or none when it names nobody. */
export function readAccountUser(value: unknown): AccountUser | undefined {
  const id = textOf(value, "id");
  if (!id) return undefined;
  const image = textOf(value, "image");
  return {
    id,
    name: textOf(value, "name") ?? "",
    email: textOf(value, "email") ?? "",
    emailVerified: fieldOf(value, "emailVerified") === true,
    ...(image && {image}),
  };
}

/** Checks what every screen of a project relies on; the lists' entries are the service's word. */
export function isRoom(value: unknown): value is Room {
  return (
    textOf(value, "id") !== undefined &&
    textOf(value, "name") !== undefined &&
    Number.isSafeInteger(fieldOf(value, "revision")) &&
    ["threads", "messages", "activeRuns"].every(list => Array.isArray(fieldOf(value, list)))
  );
}

export function isSessionBundle(value: unknown): value is SessionBundle {
  return (
    isRoom(fieldOf(value, "room")) &&
    textOf(fieldOf(value, "member"), "id") !== undefined &&
    textOf(value, "token") !== undefined
  );
}

export function isRoomSummary(value: unknown): value is RoomSummary {
  return textOf(value, "id") !== undefined && textOf(value, "name") !== undefined;
}

/** The projects in the service's answer to a request for the account's list. */
export const readRoomSummaries = (answer: unknown): readonly RoomSummary[] =>
  listOf(answer, "rooms").filter(isRoomSummary);
