import {
  type ActiveRun,
  isLive,
  isSettled,
  type Message,
  type Room,
  type RunProgress,
  type RunStage,
  type RunStageReport,
} from "#shared/service/records.ts";
import {keepEqualEntries, sameEntries} from "#src/lib/state/equal-entries.ts";
import {isRunStreamOrder, isSameOrNewerOrder} from "./run-order.ts";

const DELTA_MAX_CHARS = 100_000;

/** The next piece of a reply's text. Offsets count UTF-16 code units. */
export interface StreamDelta {
  readonly messageId: string;
  readonly threadId: string;
  readonly offset: number;
  readonly text: string;
}

/** A reply as delivered by its run stream. */
export interface RunStreamFrame {
  readonly message: Message;
  readonly order: RunProgress;
  /** The room revision that the frame is based on. */
  readonly roomRevision: number;
  readonly activeRun?: ActiveRun;
  readonly stage?: RunStageReport;
}

export type RunFrames = ReadonlyMap<string, RunStreamFrame>;

const NO_ORDERS: ReadonlyMap<string, RunProgress> = new Map();

/*
 * A reply arrives from three sources that race: room snapshots, socket events and the run stream. These functions
 * return the newest view, and their input unchanged when nothing is newer, to avoid re-renders.
 */

/** Appends the part of a delta that extends the current text. */
export function applyStreamDelta(message: Message, delta: StreamDelta): Message {
  const {offset, text} = delta;
  if (message.id !== delta.messageId || message.threadId !== delta.threadId) return message;
  if (message.role !== "assistant" || message.status !== "streaming") return message;
  if (!Number.isSafeInteger(offset) || offset < 0) return message;
  if (typeof text !== "string" || text.length > DELTA_MAX_CHARS) return message;
  const {content} = message;
  if (content.length < offset) return message;
  const known = Math.min(content.length - offset, text.length);
  if (known === text.length || !content.startsWith(text.slice(0, known), offset)) return message;
  return {...message, content: content + text.slice(known)};
}

/** Merges two copies of a streaming reply: the longer text wins if it extends the other. */
export function mergeStreamingMessage(held: Message | undefined, incoming: Message): Message {
  if (held?.status !== "streaming" || incoming.status !== "streaming") return incoming;
  if (held.id !== incoming.id || held.threadId !== incoming.threadId) return incoming;
  const isHeldAhead = held.content.startsWith(incoming.content);
  const content = isHeldAhead ? held.content : incoming.content;
  const modelCompletedAt = incoming.modelCompletedAt ?? held.modelCompletedAt;
  const hasMoreBreaks = (held.contentBreaks?.length ?? 0) > (incoming.contentBreaks?.length ?? 0);
  const contentBreaks = isHeldAhead && hasMoreBreaks ? held.contentBreaks : incoming.contentBreaks;
  if (
    content === incoming.content &&
    modelCompletedAt === incoming.modelCompletedAt &&
    contentBreaks === incoming.contentBreaks
  )
    return incoming;
  return {
    ...incoming,
    content,
    ...(modelCompletedAt !== undefined && {modelCompletedAt}),
    ...(contentBreaks !== undefined && {contentBreaks}),
  };
}

/** Like `map`, but returns the same list when no entry changed. */
function mapKeeping<T>(list: readonly T[], change: (entry: T) => T): readonly T[] {
  const changed = list.map(change);
  return changed.some((entry, index) => entry !== list[index]) ? changed : list;
}

function withMessages(room: Room, change: (message: Message) => Message): Room {
  const messages = mapKeeping(room.messages, change);
  return messages === room.messages ? room : {...room, messages};
}

export const applyRoomDelta = (room: Room, delta: StreamDelta): Room =>
  withMessages(room, message => applyStreamDelta(message, delta));

/** Applies a snapshot unless the room is already newer. */
export function mergeRoomSnapshot(room: Room, snapshot: Room): Room {
  if (snapshot.revision < room.revision) return room;
  const held = new Map(room.messages.map(message => [message.id, message]));
  return withMessages(snapshot, message => mergeStreamingMessage(held.get(message.id), message));
}

/** Overlays the latest frames of live replies, and their run state, on the room. */
export function overlayRunStreams(
  room: Room,
  frames: RunFrames,
  orders: ReadonlyMap<string, RunProgress> = NO_ORDERS,
): Room {
  const live = new Set(room.messages.filter(isLive).map(message => message.id));
  const runs = new Map<string, ActiveRun>();
  const stages = new Map<string, RunStage>();
  for (const run of room.activeRuns) if (live.has(run.messageId)) runs.set(run.messageId, run);
  for (const stage of room.runStages ?? []) if (live.has(stage.messageId)) stages.set(stage.messageId, stage);

  const messages = mapKeeping(room.messages, message => {
    const frame = live.has(message.id) ? frames.get(message.id) : undefined;
    if (!frame) return message;
    const held = orders.get(message.id);
    const applies =
      Number.isSafeInteger(frame.roomRevision) &&
      frame.roomRevision >= room.revision &&
      isRunStreamOrder(frame.order, message.id) &&
      (!held || isSameOrNewerOrder(frame.order, held));
    if (applies) {
      runs.delete(message.id);
      stages.delete(message.id);
    }
    if (!applies || isLive(frame.message)) {
      if (frame.activeRun && !runs.has(message.id)) runs.set(message.id, frame.activeRun);
      if (frame.stage && !stages.has(message.id))
        stages.set(message.id, {messageId: message.id, stage: frame.stage});
    }
    return applies ? frame.message : message;
  });

  const activeRuns = [...runs.values()];
  const runStages = [...stages.values()];
  const heldStages = room.runStages ?? [];
  const isUnchanged =
    messages === room.messages &&
    sameEntries(activeRuns, room.activeRuns) &&
    runStages.length === heldStages.length &&
    runStages.every((entry, index) => entry.stage === heldStages[index]?.stage);
  return isUnchanged ? room : {...room, messages, activeRuns, runStages};
}

/**
 * Merges a snapshot. A finished reply never restarts, and one whose stream is ahead keeps its text unless the snapshot
 * is newer than the room.
 */
export function mergeSnapshotKeepingStreams(
  room: Room,
  snapshot: Room,
  frames: RunFrames,
  orders: ReadonlyMap<string, RunProgress>,
): Room {
  const isNewer = snapshot.revision > room.revision;
  const preserved = new Map<string, Message>();
  for (const message of room.messages)
    if (isSettled(message) || (!isNewer && orders.has(message.id))) preserved.set(message.id, message);
  const merged = withMessages(mergeRoomSnapshot(room, snapshot), message =>
    isLive(message) ? (preserved.get(message.id) ?? message) : message,
  );
  return overlayRunStreams(merged, frames, orders);
}

/** Applies `keepEqualEntries` to the lists of a room that the transcript renders from. */
export function keepEqualRecords(held: Room, incoming: Room): Room {
  if (incoming === held) return held;
  return {
    ...incoming,
    threads: keepEqualEntries(held.threads, incoming.threads),
    messages: keepEqualEntries(held.messages, incoming.messages),
    models: keepEqualEntries(held.models, incoming.models),
  };
}
