import * as z from "zod/mini";
import {fieldOf} from "#shared/service/fields.ts";
import {id, lenientNumber, lenientString} from "#shared/service/lenient.ts";
import {
  isLive,
  isSettled,
  type Message,
  messageSchema,
  type Room,
  roomSchema,
} from "#shared/service/records.ts";
import {isSameJson} from "#src/lib/state/equal-entries.ts";
import {
  applyRoomDelta,
  keepEqualRecords,
  mergeSnapshotKeepingStreams,
  mergeStreamingMessage,
  overlayRunStreams,
  type RunStreamFrame,
} from "./room-merge.ts";
import * as runLabels from "./run-labels.ts";
import {advanceRunStreamOrder, type RunOrders} from "./run-order.ts";

type LabelStores = Pick<
  typeof runLabels,
  "applyActivityEvent" | "applyStageEvent" | "syncActivityLabels" | "syncRunStages"
>;

interface RoomUpdatesOptions {
  readonly read: () => Room;
  /** `isStreaming`: only text or progress changed, so the render can be batched. */
  readonly write: (room: Room, isStreaming: boolean) => void;
  readonly labels?: LabelStores;
}

// `runProgress` stays unparsed: an absent order and an invalid one are treated differently.
const deltaEventSchema = z.object({
  messageId: id,
  threadId: id,
  offset: z.number(),
  text: z.string(),
  runProgress: z.optional(z.unknown()),
});
const messageEventSchema = z.extend(messageSchema, {
  content: lenientString,
  runProgress: z.optional(z.unknown()),
  roomRevision: lenientNumber,
});

const snapshotSchema = z.extend(roomSchema, {
  threads: z.nullable(roomSchema.shape.threads),
  messages: z.nullable(z.array(z.unknown())),
});

/**
 * Validates only the messages that differ from those held: in a long session nearly all are unchanged. A null
 * list leaves the held one in place, because a broken snapshot must not empty the transcript.
 */
export function parseSnapshot(event: unknown, held: Room): Room | undefined {
  const {data} = snapshotSchema.safeParse(event);
  if (!data) return undefined;
  const heldById = new Map<unknown, Message>(held.messages.map(message => [message.id, message]));
  const messages = data.messages?.flatMap(value => {
    const copy = heldById.get(fieldOf(value, "id"));
    return (copy && isSameJson(copy, value) ? copy : messageSchema.safeParse(value).data) ?? [];
  });
  return {...data, threads: data.threads ?? held.threads, messages: messages ?? held.messages};
}

/** Merges socket events and run-stream frames into one room, in whichever order they arrive. */
export function createRoomUpdates({read, write, labels = runLabels}: RoomUpdatesOptions) {
  const frames = new Map<string, RunStreamFrame>();
  const orders: RunOrders = new Map();

  const syncLabels = ({activeRuns, runStages = [], messages}: Room) => {
    labels.syncActivityLabels(activeRuns, messages);
    labels.syncRunStages([...activeRuns, ...runStages], messages);
  };

  return {
    /** Reconciles the labels with the initial room. */
    start: () => syncLabels(read()),
    stage: labels.applyStageEvent,
    activity: labels.applyActivityEvent,

    /** A frame of a run's stream; null when the run is withdrawn. */
    frame(runId: string, frame: RunStreamFrame | null): void {
      if (frame) {
        if (!advanceRunStreamOrder(orders, runId, frame.order)) return;
        frames.set(runId, frame);
        const {threadId} = frame.message;
        const stage = frame.stage ?? frame.activeRun?.stage;
        const activity = frame.activeRun?.activity;
        if (activity) labels.applyActivityEvent({...activity, messageId: runId, threadId});
        if (stage) labels.applyStageEvent({...stage, messageId: runId, threadId});
      } else frames.delete(runId);
      write(overlayRunStreams(read(), frames, orders), true);
    },

    snapshot(event: unknown): void {
      const room = read();
      const snapshot = parseSnapshot(event, room);
      if (!snapshot) return;
      // An older snapshot lacks the runs started since, so their orders and labels are kept.
      if (snapshot.revision >= room.revision) {
        const live = new Set(snapshot.messages.filter(isLive).map(message => message.id));
        for (const id of [...orders.keys()]) if (!live.has(id)) orders.delete(id);
        syncLabels(overlayRunStreams(snapshot, frames, orders));
      }
      const merged = mergeSnapshotKeepingStreams(room, snapshot, frames, orders);
      if (merged !== room) write(keepEqualRecords(room, merged), false);
    },

    /** Appends text to a streaming reply. */
    delta(event: unknown): void {
      const {data: delta} = deltaEventSchema.safeParse(event);
      if (!delta || !advanceRunStreamOrder(orders, delta.messageId, delta.runProgress)) return;
      write(applyRoomDelta(read(), delta), true);
    },

    /** Merges the current state of one message. */
    message(event: unknown): void {
      const {data} = messageEventSchema.safeParse(event);
      if (!data) return;
      const {runProgress, roomRevision, ...fields} = data;
      const room = read();
      const held = room.messages.find(message => message.id === fields.id);
      const update = {...fields, content: fields.content ?? held?.content ?? ""};
      const isInOrder = advanceRunStreamOrder(orders, update.id, runProgress);
      if (isLive(update) && !isInOrder) return;
      const revision = roomRevision ?? room.revision;
      if (revision < room.revision || (held && isLive(update) && isSettled(held))) return;
      const merged = mergeStreamingMessage(held, update);
      const messages = held
        ? room.messages.map(message => (message === held ? merged : message))
        : [...room.messages, merged];
      write({...room, revision, messages}, isLive(update));
    },
  };
}
