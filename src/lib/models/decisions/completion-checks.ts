/** Tracks the replies whose result the router is checking. */

import * as z from "zod/mini";
import {id} from "#shared/service/lenient.ts";
import {createExpiringMap} from "#src/lib/state/expiring-map.ts";
import {createStore} from "#src/lib/state/store.ts";
import {useStore} from "#src/lib/state/use-store.ts";

export const COMPLETION_MARK_LIMIT = 256;
/** A mark expires after a timeout in case its "end" event is lost. */
export const COMPLETION_MARK_MS = 120_000;

const activitySchema = z.object({
  messageId: z.pipe(id, z.string().check(z.maxLength(200))),
  point: z.literal("completion"),
  phase: z.enum(["start", "end"]),
});

// The map is mutable; this counter is what subscribers observe.
const revision = createStore(0);
const notify = () => revision.update(count => count + 1);
const marks = createExpiringMap<true>({
  ttlMs: COMPLETION_MARK_MS,
  maxEntries: COMPLETION_MARK_LIMIT,
  onExpired: notify,
});

/** Handles the room socket's "decision:activity" event. */
export function applyDecisionActivity(event: unknown): void {
  const {data} = z.safeParse(activitySchema, event);
  if (!data) return;
  if (data.phase === "start") marks.put(data.messageId, true);
  else marks.remove(data.messageId);
  notify();
}

export const useCompletionCheck = (messageId: string): boolean =>
  useStore(revision, () => marks.get(messageId) ?? false);
