import {ApiError, type ApiRequest, api, apiPath, parseResponse} from "#src/lib/service/api.ts";
import {createIdempotentRequest} from "#src/lib/service/request-id.ts";
import {createPoller} from "#src/lib/state/poller.ts";
import {createStore, type ReadableStore} from "#src/lib/state/store.ts";
import {
  type CompactionRequest,
  type ContextMaintenance,
  contextMaintenanceSchema,
  type ThreadContextSnapshot,
  threadContextSchema,
} from "./context-records.ts";

const COMPACTED = "Context compacted. Your conversation and project files are preserved.";
const LOAD_FAILED = "Context state could not be loaded. Reopen this session to check it.";
const RESPONSE_LOST = "The compact response did not arrive. Check this request’s result before trying again.";

/** Compacting runs a model over the whole context. After a timeout the result can still be checked. */
const COMPACT_TIMEOUT_MS = 5 * 60_000;

export interface CompactionScope {
  readonly roomId: string;
  readonly threadId: string;
  readonly token: string;
}

export interface CompactionState {
  readonly snapshot: ThreadContextSnapshot | undefined;
  /** A compaction request is in flight. */
  readonly loading: boolean;
  readonly message: string;
}

const isUnsettled = ({status}: ContextMaintenance) => status === "pending" || status === "uncertain";

function outcomeMessage(maintenance: ContextMaintenance): string {
  if (maintenance.status === "complete") return COMPACTED;
  const fallback = isUnsettled(maintenance)
    ? "The compact result needs to be checked."
    : "Context could not be compacted.";
  return maintenance.error || fallback;
}

/**
 * Loads one session's context and compacts it. A request whose outcome is unknown is only ever sent again with the
 * same id, so a lost response cannot start a second compaction.
 */
export function createContextCompaction(
  {roomId, threadId, token}: CompactionScope,
  request: ApiRequest = api,
) {
  const path = apiPath`/rooms/${roomId}/threads/${threadId}/context`;
  const store = createStore<CompactionState>({snapshot: undefined, loading: false, message: ""});
  /** A failure of that load must not replace the message about the compaction. */
  let isReloadAfterCompaction = false;
  const compaction = createIdempotentRequest<CompactionRequest>();

  const keepForChecking = ({
    requestId,
    expectedNativeSessionId,
    expectedSessionRevision,
  }: ContextMaintenance) =>
    compaction.pending.set({requestId, expectedNativeSessionId, expectedSessionRevision});

  const acceptSnapshot = (snapshot: ThreadContextSnapshot) => {
    const {loading, message} = store.get();
    store.patch({snapshot, message: message === LOAD_FAILED ? "" : message});
    const {maintenance} = snapshot;
    // The request in flight reports its own outcome, and must stay pending in case its response is lost.
    if (!maintenance || loading) return;
    if (isUnsettled(maintenance)) keepForChecking(maintenance);
    else if (maintenance.requestId === compaction.pending.get()?.requestId) {
      compaction.pending.set(null);
      store.patch({message: outcomeMessage(maintenance)});
    }
  };

  const loader = createPoller({
    load: async signal => parseResponse(threadContextSchema, await request(path, {token, signal})),
    onValue: acceptSnapshot,
    onError() {
      if (!isReloadAfterCompaction) store.patch({snapshot: undefined, message: LOAD_FAILED});
    },
  });

  const post = async (body: CompactionRequest) => {
    const options = {method: "POST", body, token, timeoutMs: COMPACT_TIMEOUT_MS};
    return parseResponse(contextMaintenanceSchema, await request(`${path}/compact`, options));
  };

  const acceptResponse = (maintenance: ContextMaintenance) => {
    if (isUnsettled(maintenance)) keepForChecking(maintenance);
    const {capability = {available: false, busy: false}, taskRouting} = store.get().snapshot ?? {};
    const snapshot = {capability, taskRouting, context: maintenance.result?.context, maintenance};
    store.patch({snapshot, loading: false, message: outcomeMessage(maintenance)});
  };

  const state: ReadableStore<CompactionState> = store;
  const pending: ReadableStore<CompactionRequest | null> = compaction.pending;
  return {
    state,
    /** The request whose outcome is unknown. */
    pending,
    /** Loads the snapshot, and again after every compaction. Returns a stop function. */
    start: loader.start,

    /** Starts a compaction, or checks the pending one. Never rejects. */
    async compact(): Promise<void> {
      const {snapshot, loading} = store.get();
      const {available, busy, nativeSessionId, sessionRevision} = snapshot?.capability ?? {};
      const isChecking = pending.get() !== null;
      const isIdentified = [nativeSessionId, sessionRevision].every(id => id !== undefined && id !== null);
      if (loading || !(isChecking || (available && !busy && isIdentified))) return;

      store.patch({loading: true, message: isChecking ? "Checking compact result…" : "Compacting context…"});
      const expected = {expectedNativeSessionId: nativeSessionId, expectedSessionRevision: sessionRevision};
      try {
        acceptResponse(await compaction.send(requestId => ({requestId, ...expected}), post));
      } catch (error) {
        store.patch({loading: false, message: error instanceof ApiError ? error.message : RESPONSE_LOST});
      }
      isReloadAfterCompaction = true;
      await loader.reload();
      isReloadAfterCompaction = false;
    },
  };
}
