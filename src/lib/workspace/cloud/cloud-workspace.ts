import {downloadBlob} from "#src/lib/download-file.ts";
import {ApiError, api, apiPath, downloadApiFile, errorText} from "#src/lib/service/api.ts";
import {createIdempotentRequest} from "#src/lib/service/request-id.ts";
import {createPoller} from "#src/lib/state/poller.ts";
import {createStore} from "#src/lib/state/store.ts";
import {
  type CloudWorkspace,
  type CloudWorkspaceStatus,
  cloudStatusSchema,
  cloudWorkspaceSchema,
} from "./cloud-records.ts";

const POLL_MS = 1500;
const ACTION_TIMEOUT_MS = 60_000;
const EXPORT_TIMEOUT_MS = 30 * 60_000;
const EXPORT_FAILED = "The download could not be prepared. Your workspace is unchanged; try again.";

export type CloudAction = "start" | "suspend" | "retry" | "delete";

interface CloudWorkspaceRequest {
  readonly path: string;
  readonly body: object;
}

interface CloudState {
  readonly status: CloudWorkspaceStatus | null;
  /** The dialog is open. */
  readonly open: boolean;
  readonly busy: "request" | "download" | null;
  readonly confirmingDelete: boolean;
  /** Outlives later successful polls, so that the user gets to read it. */
  readonly error: string;
  readonly downloadNote: string;
}

const isOlder = (next: CloudWorkspace | null | undefined, held: CloudWorkspace | null | undefined) =>
  next && held && next.id === held.id && next.revision < held.revision;

/** The member's private cloud computer for one project. The service owns its state machine. */
export function createCloudWorkspace(projectId: string) {
  const root = apiPath`/rooms/${projectId}/cloud-workspace`;
  const state = createStore<CloudState>({
    status: null,
    open: false,
    busy: null,
    confirmingDelete: false,
    error: "",
    downloadNote: "",
  });
  const requests = createIdempotentRequest<CloudWorkspaceRequest>({
    dropsOn: status => status >= 400 && status < 500,
  });
  let isStarted = false;

  const loadCloudWorkspace = (signal: AbortSignal) => api(root, {signal, schema: cloudStatusSchema});
  const poller = createPoller({
    load: loadCloudWorkspace,
    interval: () => (state.get().open ? POLL_MS : null),
    onValue(status) {
      const held = state.get().status?.workspace;
      state.patch({status: isOlder(status.workspace, held) ? {...status, workspace: held} : status});
    },
    onError: error => state.patch({error: errorText(error)}),
  });

  function fail(error: string): void {
    state.patch({error});
    void poller.reload();
  }

  /** Repeats the pending request instead, if there is one. */
  async function send(build: (requestId: string) => CloudWorkspaceRequest): Promise<void> {
    const {busy, status} = state.get();
    if (busy || !status) return;
    state.patch({busy: "request", error: "", confirmingDelete: false});
    // `accept` discards the poll in flight, which predates the request.
    poller.accept(status);
    try {
      const workspace = await requests.send(build, ({path, body}) =>
        api(path, {method: "POST", body, schema: cloudWorkspaceSchema, timeoutMs: ACTION_TIMEOUT_MS}),
      );
      poller.accept({...(state.get().status ?? status), workspace});
    } catch (error) {
      fail(errorText(error));
    } finally {
      state.patch({busy: null});
    }
  }

  return {
    state,
    /** The request in flight, or the last one if its outcome is unknown. */
    pending: requests.pending,

    /** Returns a stop function. */
    start(): () => void {
      isStarted = true;
      const stopPolling = poller.start();
      return () => {
        isStarted = false;
        stopPolling();
      };
    },

    setOpen(open: boolean): void {
      state.patch({open});
      poller.reschedule();
    },

    refresh(): void {
      state.patch({error: ""});
      void poller.refresh();
    },

    create: (expectedProjectRevision: number): Promise<void> =>
      send(requestId => ({path: root, body: {requestId, expectedProjectRevision}})),

    act: ({id, revision}: CloudWorkspace, action: CloudAction): Promise<void> =>
      send(requestId => ({
        path: root + apiPath`/${id}/actions`,
        body: {requestId, expectedRevision: revision, action},
      })),

    async retryPending(): Promise<void> {
      const request = requests.pending.get();
      if (request) await send(() => request);
    },

    async exportCloudWorkspace({id}: CloudWorkspace): Promise<void> {
      if (state.get().busy) return;
      state.patch({busy: "download", error: "", downloadNote: ""});
      try {
        const path = root + apiPath`/${id}/export`;
        const {blob, filename} = await downloadApiFile(path, {timeoutMs: EXPORT_TIMEOUT_MS});
        if (!isStarted) return;
        downloadBlob(blob, filename);
        state.patch({
          downloadNote: `Download started: ${filename}. EXPORT-MANIFEST.json inside lists every file, including any too large to include.`,
        });
      } catch (error) {
        fail(error instanceof ApiError ? error.message : EXPORT_FAILED);
      } finally {
        state.patch({busy: null});
      }
    },
  };
}

export type CloudWorkspaceController = ReturnType<typeof createCloudWorkspace>;
