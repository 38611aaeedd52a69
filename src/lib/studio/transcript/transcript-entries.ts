import type {Message, RunBoundary} from "#shared/service/records.ts";
import {splitsSurrogatePair} from "#src/lib/text/text-limits.ts";
import {isSameSubmission} from "../composer/pending-send.ts";
import {hasText, isLiveStreamingReply} from "./message-checks.ts";

/** A message, or the part of a reply between two messages that were sent while it streamed. */
export interface TranscriptEntry {
  /** The message id for a whole message and for a reply's last part, else `<replyId>:before:<userMessageId>`. */
  readonly key: string;
  readonly message: Message;
  readonly sourceIndex: number;
  /** The slice of the content that this entry shows. */
  readonly start: number;
  readonly end: number;
  readonly first: boolean;
  readonly last: boolean;
  /** The local copy of a message that the service has not accepted yet. */
  readonly pending: boolean;
}

export interface TranscriptState {
  readonly messages: readonly Message[];
  readonly pending: Message | undefined;
  /** Where each user message was placed, by its id. */
  readonly boundaries: ReadonlyMap<string, RunBoundary>;
  readonly sources: ReadonlyMap<string, Message>;
  readonly entries: readonly TranscriptEntry[];
}

interface Cut {
  readonly userId: string;
  readonly offset: number;
}

/** Where `message` was placed last time, under its own id or as the pending copy that it replaces. */
function rememberedBoundary(
  message: Message,
  sources: TranscriptState["sources"],
  previous?: TranscriptState,
) {
  if (!previous) return undefined;
  const {pending, boundaries} = previous;
  const replacesPending = pending && !sources.has(pending.id) && isSameSubmission(pending, message);
  const boundary = boundaries.get(message.id) ?? (replacesPending ? boundaries.get(pending.id) : undefined);
  return boundary && previous.sources.get(boundary.runId)?.threadId === message.threadId
    ? boundary
    : undefined;
}

function placeUserMessages(
  list: readonly Message[],
  sources: TranscriptState["sources"],
  previous?: TranscriptState,
) {
  const boundaries = new Map<string, RunBoundary>();
  const cutsByReply = new Map<string, Cut[]>();
  const liveReplyByThread = new Map<string, Message>();

  function chooseBoundary(message: Message): RunBoundary | undefined {
    const remembered = rememberedBoundary(message, sources, previous);
    const reported = message.runBoundary;
    if (reported && remembered?.runId === reported.runId)
      return {...reported, contentOffset: Math.min(reported.contentOffset, remembered.contentOffset)};
    if (reported || remembered) return reported ?? remembered;
    const runId = message.steering?.runId ?? message.questionAnswer?.runId;
    const reply = runId === undefined ? liveReplyByThread.get(message.threadId) : sources.get(runId);
    if (!reply || !isLiveStreamingReply(reply)) return undefined;
    // What the user had seen of the reply when the message appeared.
    return {runId: reply.id, contentOffset: (previous?.sources.get(reply.id) ?? reply).content.length};
  }

  for (const [index, message] of list.entries()) {
    if (isLiveStreamingReply(message)) liveReplyByThread.set(message.threadId, message);
    const boundary = message.role === "user" ? chooseBoundary(message) : undefined;
    const reply = boundary && sources.get(boundary.runId);
    if (!boundary || reply?.role !== "assistant" || reply.origin || reply.threadId !== message.threadId)
      continue;
    const {contentOffset} = boundary;
    if (list.lastIndexOf(reply, index) < 0 || !Number.isSafeInteger(contentOffset) || contentOffset < 0)
      continue;
    boundaries.set(message.id, boundary);
    const cuts = cutsByReply.get(reply.id) ?? [];
    const offset = splitsSurrogatePair(reply.content, contentOffset) ? contentOffset - 1 : contentOffset;
    cuts.push({userId: message.id, offset: Math.max(offset, cuts.at(-1)?.offset ?? 0)});
    cutsByReply.set(reply.id, cuts);
  }
  return {boundaries, cutsByReply};
}

/**
 * Orders a session for display, splitting each reply around the messages that were sent while it streamed. Pass the
 * last result as `previous`, so that a message keeps its place while the reply grows.
 */
export function buildTranscriptEntries(
  messages: readonly Message[],
  pending?: Message,
  previous?: TranscriptState,
): TranscriptState {
  const list = pending ? [...messages, pending] : messages;
  const sources = new Map<string, Message>();
  for (const message of list) sources.set(message.id, message);
  const {boundaries, cutsByReply} = placeUserMessages(list, sources, previous);
  const entries: TranscriptEntry[] = [];

  /** Adds the part of a message from `from` up to `cut`, or up to its end. */
  function addPart(message: Message, sourceIndex: number, first: boolean, from: number, cut?: Cut): void {
    const {id, content, attachments} = message;
    const start = Math.min(from, content.length);
    const end = Math.min(cut?.offset ?? content.length, content.length);
    if (cut && !attachments?.length && !hasText(content.slice(start, end))) return;
    const key = cut ? `${id}:before:${cut.userId}` : id;
    entries.push({key, message, sourceIndex, start, end, first, last: !cut, pending: message === pending});
  }

  function continueReply(reply: Message, userId: string, userIndex: number): void {
    const cuts = cutsByReply.get(reply.id) ?? [];
    const position = cuts.findIndex(cut => cut.userId === userId);
    const [from, next] = [cuts[position]?.offset ?? 0, cuts[position + 1]];
    const replyIndex = list.lastIndexOf(reply, userIndex);
    const latestIndex = entries.findLastIndex(entry => entry.sourceIndex === replyIndex);
    const latest = entries[latestIndex];
    // Nothing has been written since the cut: no empty continuation.
    if (!next && latest && from >= reply.content.length)
      entries[latestIndex] = {...latest, key: reply.id, last: true};
    else addPart(reply, replyIndex, !latest, from, next);
  }

  for (const [index, message] of list.entries()) {
    addPart(message, index, true, 0, cutsByReply.get(message.id)?.[0]);
    const boundary = boundaries.get(message.id);
    const reply = boundary && sources.get(boundary.runId);
    if (reply) continueReply(reply, message.id, index);
  }
  return {messages, pending, boundaries, sources, entries};
}
