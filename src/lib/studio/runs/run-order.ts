import {type RunProgress, runProgressSchema} from "#shared/service/records.ts";

export const RUN_STREAM_POLL_MS = 2_000;
export const RUN_STREAM_RENEW_BEFORE_MS = 10_000;
export const RUN_STREAM_RETRY_DELAYS_MS = [2_000, 4_000, 8_000, 16_000, 20_000] as const;
export const RUN_STREAM_MAX_CHARS = 16 * 1024 * 1024;

/** The newest accepted order of each reply, by message id. */
export type RunOrders = Map<string, RunProgress>;

function parseRunStreamOrder(order: unknown, runId: string): RunProgress | undefined {
  const {data} = runProgressSchema.safeParse(order);
  return data?.runId === runId ? data : undefined;
}

export const isRunStreamOrder = (order: unknown, runId: string): boolean =>
  parseRunStreamOrder(order, runId) !== undefined;

/** Orders from different generations or incarnations are not comparable. */
export function isSameOrNewerOrder(a: RunProgress, b: RunProgress): boolean {
  return (
    a.runId === b.runId &&
    a.generation === b.generation &&
    a.incarnation === b.incarnation &&
    a.sequence >= b.sequence
  );
}

/** Returns whether a piece of a run's output may be applied, and if so records its order. */
export function advanceRunStreamOrder(orders: RunOrders, runId: string, order: unknown): boolean {
  const held = orders.get(runId);
  if (order === undefined || order === null) return !held;
  const next = parseRunStreamOrder(order, runId);
  if (!next || (held && !isSameOrNewerOrder(next, held))) return false;
  orders.set(runId, next);
  return true;
}
