/*
 * Keeps a store in step with the one live handoff on screen and moves traffic both ways. `refresh`
 * lists the handoffs, and `show` either updates the present connection or replaces it with a new
 * frame loop and input queue. Frames flow from the loop into the state, while input passes through
 * `send` into the queue, which hands batches to `sendBatch`. Ids or connection objects are
 * compared again after awaits, because a list can swap the handoff while a request is in flight.
 * Nothing here schedules `refresh`, so the owner has to call it repeatedly, and `dispose` at the
 * end.
 */
import {
  BROWSER_HANDOFF_LIMITS,
  type HandoffInputEvent,
  parseInputEvent,
} from "#shared/service/handoff-requests.ts";
import {errorStatus} from "#src/lib/service/api.ts";
import {createStore, type ReadableStore} from "#src/lib/state/store.ts";
import {takeCodeUnits} from "#src/lib/text/text-limits.ts";
import {type FrameLoop, startFrameLoop} from "./frame-loop.ts";
import {type BrowserHandoff, type HandoffFrame, isRouteUnavailable} from "./handoff-responses.ts";
import {createInputQueue, type InputQueue} from "./input-queue.ts";
import type {PagePoint} from "./remote-page.ts";

/**
 * `show` compares the current error with this text, so that a successful list clears this message
 * and leaves others standing.
 */
const LOST_CONTACT = "Lost contact with the agent’s browser. Reconnecting…";
const ROUTE_UNAVAILABLE =
  "This run started on an older Lumora server, so its browser can’t be shown here. Stop the run and send your message again.";
const TOO_FAST = "You’re typing faster than the page can keep up. Wait a moment and try again.";
const INPUT_LOST = "Some of your input didn’t reach the page. Check the page and try again.";

type EndAction = "done" | "cancel";

export interface BrowserHandoffState {
  /** The last list succeeded, or was refused for lack of access. */
  readonly ready: boolean;
  readonly handoff: BrowserHandoff | null;
  /**
   * Its `seq` is also what the frame loop sends as `after`, so clearing the frame restarts the
   * sequence from 0.
   */
  readonly frame: HandoffFrame | null;
  /** A handoff that ended without this user. */
  readonly ended: Pick<BrowserHandoff, "id" | "mode" | "status"> | null;
  /** The end request in flight. */
  readonly action: EndAction | null;
  readonly error: string;
  readonly inputError: string;
  readonly routeUnavailable: boolean;
}

/**
 * Leaves out `ready`, so a patch with this alone keeps the last known value.
 */
const NOTHING_SHOWN = {
  handoff: null,
  frame: null,
  ended: null,
  action: null,
  error: "",
  inputError: "",
  routeUnavailable: false,
} as const;

export const emptyBrowserHandoffState: BrowserHandoffState = {ready: false, ...NOTHING_SHOWN};

export interface HandoffService {
  readonly list: (signal: AbortSignal) => Promise<readonly BrowserHandoff[]>;
  /**
   * `after` is the `seq` of the frame on screen, or 0 when there is none. Undefined means there is
   * nothing newer.
   */
  readonly frame: (id: string, after: number, signal: AbortSignal) => Promise<HandoffFrame | undefined>;
  readonly inputs: (
    id: string,
    events: readonly HandoffInputEvent[],
    signal: AbortSignal,
  ) => Promise<unknown>;
  readonly done: (id: string, domains: readonly string[], signal: AbortSignal) => Promise<unknown>;
  readonly cancel: (id: string, signal: AbortSignal) => Promise<unknown>;
}

export interface BrowserHandoffController {
  readonly state: ReadableStore<BrowserHandoffState>;
  readonly refresh: () => Promise<void>;
  /** This, `click` and `typeText` return whether the input was queued. */
  readonly send: (event: HandoffInputEvent) => boolean;
  readonly click: (point: PagePoint, button?: "left" | "right") => boolean;
  /**
   * False can also mean that only the first part of a long text was queued.
   */
  readonly typeText: (text: string) => boolean;
  /** Sends the remaining input first. The sign-in is saved for `domains`. */
  readonly done: (domains: readonly string[]) => Promise<void>;
  readonly cancel: () => Promise<void>;
  /** Hides the end notice. */
  readonly dismiss: () => void;
  readonly dismissInputError: () => void;
  readonly dispose: () => void;
}

/** Everything that runs for the handoff on screen. */
interface Connection {
  readonly id: string;
  readonly frames: FrameLoop;
  readonly inputs: InputQueue;
}

function endErrorText(action: EndAction, status: number | undefined): string {
  if (status === 400 || status === 422) return "Choose only sites from the list, then save again.";
  if (status === 409) return "This browser window already closed.";
  return action === "done"
    ? "Couldn’t finish. Check your connection and try again."
    : "Couldn’t close the browser. Check your connection and try again.";
}

/** Shows one live handoff of a session at a time, streams its frames and relays the user's input. */
export function createBrowserHandoffController(service: HandoffService): BrowserHandoffController {
  const state = createStore(emptyBrowserHandoffState);
  // Aborted once, by `dispose`. Lists, input and end requests share this signal, while frame
  // requests get theirs from the loop.
  const lifetime = new AbortController();
  const {signal} = lifetime;
  /** A list may still report these as live. */
  const endedByUser = new Set<string>();
  const dismissed = new Set<string>();
  let connection: Connection | undefined;
  let isListing = false;

  // Keeps `connection` itself, because `end` needs its id to cancel a handoff whose traffic has
  // stopped.
  function stopTraffic(): void {
    connection?.frames.stop();
    connection?.inputs.clear();
  }

  function disconnect(): void {
    stopTraffic();
    connection = undefined;
  }

  // Resetting `action` matters when a Done ran into this: `end` ignores calls while an action is
  // set, and Cancel must stay possible.
  function showRouteUnavailable(): void {
    stopTraffic();
    state.patch({routeUnavailable: true, error: ROUTE_UNAVAILABLE, action: null});
  }

  // Handles its own failures, as the queue requires. An answer for a handoff that has since been
  // replaced changes nothing on screen.
  async function sendBatch(id: string, events: readonly HandoffInputEvent[]): Promise<void> {
    try {
      await service.inputs(id, events, signal);
      if (connection?.id === id) state.patch({inputError: ""});
    } catch (error) {
      // The batch is never retried: the page may have received it, and input is not idempotent.
      if (connection?.id !== id) return;
      const status = errorStatus(error);
      // Has to precede the status check, since this error can itself arrive as a 409.
      if (isRouteUnavailable(error)) showRouteUnavailable();
      else if (status === 404 || status === 409) {
        connection.inputs.clear();
        void refresh();
      } else state.patch({inputError: INPUT_LOST});
    }
  }

  function connect(id: string): Connection {
    const frames = startFrameLoop({
      shown: () => state.get().frame,
      load: (after, frameSignal) => service.frame(id, after, frameSignal),
      onFrame: frame => state.patch({frame}),
      // Calls `list` rather than `refresh`, which would resume the loop at once and repeat the
      // same failing request.
      onLost: error => (isRouteUnavailable(error) ? showRouteUnavailable() : void list()),
    });
    return {id, frames, inputs: createInputQueue(events => sendBatch(id, events))};
  }

  // Reads the handoff still held in the state, so it must run before that is cleared. With none on
  // screen the present notice stays. A handoff absent from the list counts as cancelled, and one
  // that is done gives no notice.
  function endNotice(handoffs: readonly BrowserHandoff[]): BrowserHandoffState["ended"] {
    const {handoff, ended} = state.get();
    if (!handoff) return ended;
    const {id, mode} = handoff;
    const status = handoffs.find(listed => listed.id === id)?.status ?? "cancelled";
    return status === "done" || dismissed.has(id) ? null : {id, mode, status};
  }

  function show(handoffs: readonly BrowserHandoff[]): void {
    const handoff = handoffs.find(({id, status}) => status === "live" && !endedByUser.has(id));
    // For the same handoff the frame, the queued input and a running action survive the list.
    if (handoff && handoff.id === connection?.id) {
      const {error} = state.get();
      state.patch({ready: true, handoff, error: error === LOST_CONTACT ? "" : error});
      return;
    }
    disconnect();
    // The state is reset before connecting, so the new loop starts from 0 and not from the
    // previous handoff's last `seq`.
    state.patch({...NOTHING_SHOWN, ready: true, ...(handoff ? {handoff} : {ended: endNotice(handoffs)})});
    if (handoff) connection = connect(handoff.id);
  }

  async function list(): Promise<void> {
    // A call made during a running list returns at once, without waiting for that list's result.
    if (signal.aborted || isListing) return;
    isListing = true;
    try {
      const handoffs = await service.list(signal);
      if (!signal.aborted) show(handoffs);
    } catch (error) {
      if (signal.aborted) return;
      const {handoff, ended, routeUnavailable} = state.get();
      // Refused access closes the pane but keeps an earlier notice. Other failures keep the
      // connection and only report lost contact, and only while a handoff with a working route is
      // shown.
      if (isRouteUnavailable(error) || [401, 403, 404].includes(errorStatus(error) ?? 0)) {
        disconnect();
        state.patch({...NOTHING_SHOWN, ended, ready: true});
      } else state.patch({ready: false, ...(handoff && !routeUnavailable && {error: LOST_CONTACT})});
    } finally {
      isListing = false;
    }
  }

  /** Only this resumes lost frames, so a handoff that is listed but has no frames cannot cause a tight loop. */
  async function refresh(): Promise<void> {
    await list();
    connection?.frames.resume();
  }

  function send(event: HandoffInputEvent): boolean {
    const {routeUnavailable, action} = state.get();
    const valid = parseInputEvent(event);
    if (!connection || routeUnavailable || action || !valid) return false;
    // The parsed copy is queued, so the caller may change its own object afterwards. Only a full
    // queue sets the error text; other refusals are silent.
    if (connection.inputs.push(valid)) return true;
    state.patch({inputError: TOO_FAST});
    return false;
  }

  function onEnded(id: string): void {
    // Recorded even when the next check returns early, so that a stale list cannot bring the
    // handoff back.
    endedByUser.add(id);
    // A list may have overtaken the response, and shown a notice or the next handoff.
    if (signal.aborted || (connection && connection.id !== id)) return;
    disconnect();
    state.patch(NOTHING_SHOWN);
  }

  async function end(action: EndAction, post: (id: string) => Promise<unknown>): Promise<void> {
    const ending = connection;
    const {action: running, routeUnavailable} = state.get();
    if (!ending || running) return;
    // Setting `action` first makes `send` refuse new input, so the flush below works on a queue
    // that can only shrink. The route message stays visible during a cancel.
    state.patch(routeUnavailable ? {action} : {action, error: ""});
    if (action === "done") await ending.inputs.flush();
    else ending.inputs.clear();
    // During the flush a list may have replaced the handoff, or a batch may have found the route
    // unavailable and reset `action`.
    if (connection !== ending || state.get().action !== action) return;
    try {
      await post(ending.id);
      onEnded(ending.id);
    } catch (error) {
      const status = errorStatus(error);
      // A 404 is what repeating the request gets when its first response was lost.
      if (status === 404 && !isRouteUnavailable(error)) return onEnded(ending.id);
      if (connection !== ending) return;
      if (isRouteUnavailable(error)) return showRouteUnavailable();
      state.patch({action: null, error: endErrorText(action, status)});
      // A conflict suggests that the state on screen is out of date, so the list is asked for the
      // real one.
      if (status === 409) await refresh();
    }
  }

  return {
    state,
    refresh,
    send,
    click: ({x, y}, button = "left") => send({type: "click", x, y, ...(button === "right" && {button})}),
    typeText(text) {
      // With a limit of 4096, 5000 plain letters go out as pieces of 4096 and 904. The slice uses
      // the piece's actual length, which is shorter when a surrogate pair would be cut.
      for (let rest = text; rest !== ""; ) {
        const piece = takeCodeUnits(rest, BROWSER_HANDOFF_LIMITS.typeChars);
        if (!send({type: "type", text: piece})) return false;
        rest = rest.slice(piece.length);
      }
      return text !== "";
    },
    done: domains => end("done", id => service.done(id, domains, signal)),
    cancel: () => end("cancel", id => service.cancel(id, signal)),
    dismiss() {
      const {ended} = state.get();
      // Remembered by id, so no second notice appears if the same handoff is listed as live again
      // and then ends.
      if (ended) dismissed.add(ended.id);
      state.patch({ended: null});
    },
    dismissInputError: () => state.patch({inputError: ""}),
    dispose() {
      // Aborting first makes a list that is still running drop its result instead of connecting
      // again.
      lifetime.abort();
      disconnect();
    },
  };
}
