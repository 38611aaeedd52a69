import {type ActiveRun, isLive, type Member, type Message, type Room} from "#shared/service/records.ts";

const isFinished = (reply: Message) => Boolean(reply.modelCompletedAt) || !isLive(reply);

/** The session's live run that still accepts steering. A run whose reply has not arrived yet counts. */
export function findSteerableRun(
  {activeRuns, messages}: Pick<Room, "activeRuns" | "messages">,
  threadId: string,
): ActiveRun | undefined {
  return activeRuns.find(run => {
    if (run.threadId !== threadId || !run.steeringSupported) return false;
    const reply = messages.findLast(({id}) => id === run.messageId);
    return !reply || !isFinished(reply);
  });
}

/** The project's owner may stop any reply; other members only a reply to their own message. */
export function mayStopReply(reply: Message, preceding: Message | undefined, member: Member): boolean {
  return member.role === "owner" || (reply.role === "assistant" && preceding?.authorId === member.id);
}

/** The reply that the stop button acts on. `messages` are those of one session. */
export function lastStoppableReply(
  messages: readonly Message[],
  activeRuns: readonly ActiveRun[],
  member: Member,
): Message | undefined {
  return messages.findLast(
    (message, index) =>
      activeRuns.some(({messageId}) => messageId === message.id) &&
      mayStopReply(message, messages[index - 1], member),
  );
}
