import {isLive, type Member, type Message} from "#shared/service/records.ts";
import {shallowEqual} from "#src/lib/state/shallow-equal.ts";
import {mayStopReply} from "../composer/send-targets.ts";
import {isUndeliveredSteering} from "./message-checks.ts";
import type {TranscriptEntry, TranscriptState} from "./transcript-entries.ts";

/** A run of consecutive user messages by one author. */
export interface MessageGroup {
  readonly previous: boolean;
  readonly next: boolean;
  /** Some message of the run is still being sent. */
  readonly sending: boolean;
}

/** What a message's rendering depends on. Plain data, so that unchanged rows can be skipped. */
export interface TranscriptRow {
  readonly transcript: TranscriptEntry;
  /** The author of a teammate's message, if still a member. */
  readonly author: Member | undefined;
  /** A user message by this member. */
  readonly own: boolean;
  /** The other member whose message a reply follows. */
  readonly requester: string | undefined;
  /** The room lists an active run for this message. */
  readonly active: boolean;
  /** The run that this message steers is still live. */
  readonly steeringActive: boolean;
  /** A reply that is not the latest one. */
  readonly older: boolean;
  /** The message appeared while the session was open. */
  readonly isNew: boolean;
  /** This member may cancel the queued request. */
  readonly canCancel: boolean;
  readonly group: MessageGroup | undefined;
}

export interface RowContext {
  readonly member: Member;
  readonly members: readonly Member[];
  readonly activeRunIds: readonly string[];
  readonly arriving: ReadonlySet<string>;
}

const isSameUser = (a: Message, b: Message | undefined) =>
  a.role === "user" && b?.role === "user" && a.authorId === b.authorId;

export function transcriptRows(
  {messages, sources, entries}: TranscriptState,
  {member, members, activeRunIds, arriving}: RowContext,
): TranscriptRow[] {
  const latestReply = messages.findLast(message => message.role === "assistant");

  function isSteeringActive({steering}: Message): boolean {
    if (!steering) return false;
    const reply = sources.get(steering.runId);
    if (reply && (reply.modelCompletedAt || !isLive(reply))) return false;
    return reply?.status === "streaming" || activeRunIds.includes(steering.runId);
  }

  let isGroupSending = false;
  function groupAt(index: number, message: Message): MessageGroup {
    const previous = isSameUser(message, entries[index - 1]?.message);
    if (!previous) {
      isGroupSending = false;
      for (
        let at = index, entry = entries[at];
        entry && isSameUser(message, entry.message);
        entry = entries[++at]
      )
        isGroupSending ||=
          entry.pending || (isUndeliveredSteering(entry.message) && isSteeringActive(entry.message));
    }
    return {previous, next: isSameUser(message, entries[index + 1]?.message), sending: isGroupSending};
  }

  return entries.map((transcript, index) => {
    const {message} = transcript;
    const isUser = message.role === "user";
    const isReply = message.role === "assistant";
    const own = isUser && message.authorId === member.id;
    const before = isReply ? messages[transcript.sourceIndex - 1] : undefined;
    return {
      transcript,
      author: isUser && !own ? members.find(({id}) => id === message.authorId) : undefined,
      own,
      requester: before?.role === "user" && before.authorId !== member.id ? before.authorName : undefined,
      active: activeRunIds.includes(message.id),
      steeringActive: isSteeringActive(message),
      older: isReply && message !== latestReply,
      isNew: arriving.has(message.id),
      canCancel: message.status === "queued" && mayStopReply(message, before, member),
      group: isUser ? groupAt(index, message) : undefined,
    };
  });
}

/** Ignores `sourceIndex`, which shifts for every row when a page of earlier messages arrives. */
const isSameEntry = (a: TranscriptEntry, b: TranscriptEntry) =>
  a.message === b.message &&
  a.key === b.key &&
  a.start === b.start &&
  a.end === b.end &&
  a.first === b.first &&
  a.last === b.last &&
  a.pending === b.pending;

/** Spelled out because it runs for every row on every delta. */
export const isSameRow = (a: TranscriptRow, b: TranscriptRow | undefined): boolean =>
  b !== undefined &&
  isSameEntry(a.transcript, b.transcript) &&
  shallowEqual(a.author, b.author) &&
  a.own === b.own &&
  a.requester === b.requester &&
  a.active === b.active &&
  a.steeringActive === b.steeringActive &&
  a.older === b.older &&
  a.isNew === b.isNew &&
  a.canCancel === b.canCancel &&
  a.group?.previous === b.group?.previous &&
  a.group?.next === b.group?.next &&
  a.group?.sending === b.group?.sending;
