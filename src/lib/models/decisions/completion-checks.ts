/** Tracks the replies whose result the router is checking. */
import * as z from "zod/mini";
import {createStore} from "#src/lib/state/store.ts";
import {useStore} from "#src/lib/state/use-store.ts";

export const COMPLETION_MARK_LIMIT = 256;
/** A mark expires after a timeout in case its "end" event is lost. */
export const COMPLETION_MARK_MS = 120_000;

const activitySchema = z.object({
  messageId: z.string().check(z.minLength(1), z.maxLength(200)),
  point: z.literal("completion"),
  phase: z.enum(["start", "end"]),
});

/** Expiry timers by message id, oldest first. */
const marks = createStore<ReadonlyMap<string, ReturnType<typeof setTimeout>>>(new Map());

function setMarked(messageId: string, isMarked: boolean): void {
  const next = new Map(marks.get());
  const remove = (id: string) => {
    clearTimeout(next.get(id));
    next.delete(id);
  };
  remove(messageId);
  if (isMarked) {
    const [oldest] = next.keys();
    if (oldest !== undefined && next.size >= COMPLETION_MARK_LIMIT) remove(oldest);
    const expiry = setTimeout(() => setMarked(messageId, false), COMPLETION_MARK_MS);
    next.set(messageId, expiry);
  }
  marks.set(next);
}

/** Handles the room socket's "decision:activity" event. */
export function applyDecisionActivity(event: unknown): void {
  const {data} = z.safeParse(activitySchema, event);
  if (data) setMarked(data.messageId, data.phase === "start");
}

export const useCompletionCheck = (messageId: string): boolean =>
  useStore(marks, marked => marked.has(messageId));
