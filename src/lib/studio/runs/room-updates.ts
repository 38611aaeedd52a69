import * as z from "zod/mini";
import {lenientNumber} from "#shared/service/lenient.ts";
import {messageSchema, type Room, roomSchema} from "#shared/service/records.ts";
import {keepEqualEntries} from "./equal-entries.ts";
import {
  applyRoomDelta,
  isLive,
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
  /** `isStreaming`: only text or progress came on, and more will within the moment. */
  readonly write: (room: Room, isStreaming: boolean) => void;
  readonly labels?: LabelStores;
}

// `runProgress` stays unparsed: an absent order and an invalid one are treated differently.
const deltaEventSchema = z.object({
  messageId: z.string(),
  threadId: z.string(),
  offset: z.number(),
  text: z.string(),
  runProgress: z.optional(z.unknown()),
});
const messageEventSchema = z.extend(messageSchema, {
  runProgress: z.optional(z.unknown()),
  roomRevision: lenientNumber,
});

/** Applies to one room what its socket and its runs' streams tell, whichever comes first. */
export function createRoomUpdates({read, write, labels = runLabels}: RoomUpdatesOptions) {
  const frames = new Map<string, RunStreamFrame>();
  const orders: RunOrders = new Map();

  const syncLabels = ({activeRuns, runStages = [], messages}: Room) => {
    labels.syncActivityLabels(activeRuns, messages);
    labels.syncRunStages([...activeRuns, ...runStages], messages);
  };

  return {
    /** Brings the labels into line with the room that the connection starts with. */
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
      const {data: snapshot} = roomSchema.safeParse(event);
      if (!snapshot) return;
      const room = read();
      // An older snapshot does not know the runs that have started since, so their orders and labels stand.
      if (snapshot.revision >= room.revision) {
        const live = new Set(snapshot.messages.filter(isLive).map(message => message.id));
        for (const id of [...orders.keys()]) if (!live.has(id)) orders.delete(id);
        syncLabels(overlayRunStreams(snapshot, frames, orders));
      }
      const merged = mergeSnapshotKeepingStreams(room, snapshot, frames, orders);
      if (merged === room) return;
      const threads = keepEqualEntries(room.threads, merged.threads);
      write({...merged, threads, messages: keepEqualEntries(room.messages, merged.messages)}, false);
    },

    /** More text of a streaming reply. */
    delta(event: unknown): void {
      const {data: delta} = deltaEventSchema.safeParse(event);
      if (!delta || !advanceRunStreamOrder(orders, delta.messageId, delta.runProgress)) return;
      write(applyRoomDelta(read(), delta), true);
    },

    /** One message as it stands now. */
    message(event: unknown): void {
      const {data} = messageEventSchema.safeParse(event);
      if (!data) return;
      const {runProgress, roomRevision, ...update} = data;
      const isInOrder = advanceRunStreamOrder(orders, update.id, runProgress);
      if (isLive(update) && !isInOrder) return;
      const room = read();
      const revision = roomRevision ?? room.revision;
      const held = room.messages.find(message => message.id === update.id);
      if (revision < room.revision || (held && isLive(update) && !isLive(held))) return;
      const merged = mergeStreamingMessage(held, update);
      const messages = held
        ? room.messages.map(message => (message === held ? merged : message))
        : [...room.messages, merged];
      write({...room, revision, messages}, isLive(update));
    },
  };
}
