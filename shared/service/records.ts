/** Records of the service that more than one part of the program reads. Fields it may leave out are optional. */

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
  readonly modelCompletedAt?: string;
  readonly status: MessageStatus;
  readonly modelId?: string;
  readonly tools?: readonly unknown[];
  readonly agents?: unknown;
  readonly truncated?: boolean;
}

export interface ActiveRun {
  readonly messageId: string;
  readonly threadId: string;
  readonly steeringSupported?: boolean;
  readonly activity?: unknown;
  readonly stage?: unknown;
}

/** A project, as its members see it. */
export interface Room {
  readonly id: string;
  readonly name: string;
  readonly revision: number;
  readonly threads: readonly Thread[];
  readonly messages: readonly Message[];
  readonly activeRuns: readonly ActiveRun[];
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
