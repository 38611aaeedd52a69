import * as z from "zod/mini";
import {
  BROWSER_HANDOFF_LIMITS,
  type HandoffDoneRequest,
  type HandoffInputBatch,
} from "#shared/service/handoff-requests.ts";
import {filteredList, lenient} from "#shared/service/lenient.ts";
import {api, apiPath} from "#src/lib/service/api.ts";
import {createStore} from "#src/lib/state/store.ts";
import {useStore} from "#src/lib/state/use-store.ts";
import {
  SESSION_REQUEST_TIMEOUT_MS,
  type SessionScope,
  useSessionPoller,
} from "../sessions/use-session-poller.ts";
import {
  createBrowserHandoffController,
  emptyBrowserHandoffState,
  type HandoffService,
} from "./browser-handoff-controller.ts";
import {browserHandoffSchema, handoffFrameSchema} from "./handoff-responses.ts";

const FRAME_WAIT_MS = BROWSER_HANDOFF_LIMITS.ownerFrameWaitMs;
const FRAME_TIMEOUT_MS = FRAME_WAIT_MS + 8000;

const listSchema = z.object({handoffs: filteredList(browserHandoffSchema)});
/** Anything but a frame means that there is no newer one. */
const frameSchema = lenient(handoffFrameSchema);

function handoffService({roomId, threadId, token}: SessionScope): HandoffService {
  const path = apiPath`/rooms/${roomId}/threads/${threadId}/browser-handoffs`;
  const options = {token, timeoutMs: SESSION_REQUEST_TIMEOUT_MS};
  const post = (
    id: string,
    action: string,
    body: HandoffInputBatch | HandoffDoneRequest | Record<string, never>,
    signal: AbortSignal,
  ) => api(path + apiPath`/${id}/${action}`, {...options, method: "POST", body, signal});
  return {
    list: async signal => (await api(path, {...options, signal, schema: listSchema})).handoffs,
    frame: (id, after, signal) =>
      api(path + apiPath`/${id}/frame?after=${after}&waitMs=${FRAME_WAIT_MS}`, {
        token,
        signal,
        timeoutMs: FRAME_TIMEOUT_MS,
        schema: frameSchema,
      }),
    inputs: (id, events, signal) => post(id, "inputs", {events}, signal),
    done: (id, domains, signal) => post(id, "done", {domains}, signal),
    cancel: (id, signal) => post(id, "cancel", {}, signal),
  };
}

const NO_CONTROLLER_STATE = createStore(emptyBrowserHandoffState);

export interface BrowserHandoffOptions extends SessionScope {
  /** The session has a reply that is streaming or queued. */
  readonly active: boolean;
}

export function useBrowserHandoff({active, ...scope}: BrowserHandoffOptions) {
  const controller = useSessionPoller(scope, {
    create: current => createBrowserHandoffController(handoffService(current)),
    active,
    isWaiting: ({state}) => state.get().handoff !== null,
  });
  return {controller, state: useStore(controller?.state ?? NO_CONTROLLER_STATE)};
}
