import type {Member, Message, Room, SessionMessage, Thread} from "#shared/service/records.ts";
import {extractSubagents, subagentsWorkingText} from "../agents/subagent-tree.ts";
import {releaseCoordinationStatus} from "./release-coordination.ts";

export interface SessionActivityRow {
  readonly thread: Thread;
  /** The reply that is streaming. */
  readonly active: Message | undefined;
  readonly queued: readonly Message[];
  /** The request that the row is about. */
  readonly task: Message | undefined;
  /** Who asked, or the session's owner. */
  readonly person: Pick<Member, "id" | "name" | "image"> | undefined;
  readonly status: "Working" | "Queued" | "Needs attention" | "Ready";
  readonly detail: string;
}

/** The last user message of the same session before `message`. */
export function precedingUserMessage(messages: readonly Message[], message: Message): Message | undefined {
  const position = messages.findIndex(({id}) => id === message.id);
  return messages.findLast(
    ({role, threadId}, index) => index < position && role === "user" && threadId === message.threadId,
  );
}

function workingDetail(reply: Message): string {
  const {agents, ownTools} = extractSubagents(reply);
  const step = ownTools.findLast(({status}) => status === "running");
  return subagentsWorkingText(agents) || step?.title || (reply.content ? "Writing a response" : "Thinking");
}

function activityRow(room: Room, members: readonly Member[], thread: Thread): SessionActivityRow {
  const messages = room.messages.filter(({threadId}) => threadId === thread.id);
  const replies = messages.filter(({role}) => role === "assistant");
  const active = replies.find(({status}) => status === "streaming");
  const queued = replies.filter(({status}) => status === "queued");
  const reply = active ?? queued[0] ?? replies.at(-1);
  const task = reply ? precedingUserMessage(messages, reply) : messages.findLast(({role}) => role === "user");
  const personId = task ? task.authorId : thread.ownerId;
  const author = task && {id: task.authorId ?? "", name: task.authorName ?? "", image: task.authorImage};
  const row = {thread, active, queued, task, person: members.find(({id}) => id === personId) ?? author};

  if (active) return {...row, status: "Working", detail: workingDetail(active)};
  const release = releaseCoordinationStatus(room.releaseCoordination, thread.id);
  if (release) return {...row, ...release};
  if (queued.length > 0) return {...row, status: "Queued", detail: "Waiting for its turn"};
  if (reply?.status === "error")
    return {...row, status: "Needs attention", detail: "The last request did not complete"};
  return {...row, status: "Ready", detail: "Ready for the next idea"};
}

/** What each session's agent is doing, in the room's order. */
export function sessionActivityRows(room: Room, members: readonly Member[]): SessionActivityRow[] {
  return room.threads.map(thread => activityRow(room, members, thread));
}

/** The sessions with an active run or a working part in a release. */
export function runningThreadIds({threads, activeRuns, releaseCoordination}: Room): string[] {
  return threads
    .map(({id}) => id)
    .filter(
      id =>
        activeRuns.some(({threadId}) => threadId === id) ||
        releaseCoordinationStatus(releaseCoordination, id)?.status === "Working",
    );
}

/** The context messages that wait for this member's decision. */
export function pendingApprovals({sessionMessages}: Room, memberId: string): SessionMessage[] {
  return sessionMessages.filter(({status, recipientId}) => status === "pending" && recipientId === memberId);
}

export const approvalsText = (pending: number): string => `${pending} messages awaiting your approval`;
