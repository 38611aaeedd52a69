import {useEffect, useMemo} from "react";
import {useStore} from "#src/lib/state/use-store.ts";
import {type CompactionScope, type CompactionState, createContextCompaction} from "./context-compaction.ts";
import type {ContextMaintenance} from "./context-records.ts";

interface CompactionInputs extends CompactionScope {
  /** Only the session's owner may see and compact its context. */
  readonly enabled: boolean;
  /** A reply is streaming or queued. */
  readonly busy: boolean;
  /** The session's latest compaction according to the room. */
  readonly maintenance: ContextMaintenance | undefined;
}

export interface ContextCompaction extends CompactionState {
  /** The outcome of the last request is unknown, so `compact` checks it instead of starting another. */
  readonly checking: boolean;
  readonly compact: () => void;
}

const DISABLED: ContextCompaction = {
  snapshot: undefined,
  loading: false,
  message: "",
  checking: false,
  compact: () => undefined,
};

export function useContextCompaction(inputs: CompactionInputs): ContextCompaction {
  const {roomId, threadId, token, enabled, busy, maintenance} = inputs;
  const controller = useMemo(
    () => createContextCompaction({roomId, threadId, token}),
    [roomId, threadId, token],
  );
  const isActive = enabled && !busy;
  // biome-ignore lint/correctness/useExhaustiveDependencies: reloads when a compaction starts or ends, in any window
  useEffect(
    () => (isActive ? controller.start() : undefined),
    [controller, isActive, maintenance?.requestId, maintenance?.status],
  );

  const state = useStore(controller.state);
  const checking = useStore(controller.pending, request => request !== null);
  const compact = () => {
    if (isActive) void controller.compact();
  };
  return enabled ? {...state, checking, compact} : DISABLED;
}
