import type {HocuspocusProvider} from "@hocuspocus/provider";
import type {Doc} from "yjs";
import {type Schedule, scheduleOnce} from "#shared/schedule.ts";
import type {Member, Room} from "#shared/service/records.ts";
import type {PresenceState} from "#src/lib/people/presence/presence-fields.ts";
import {createStore, type ReadableStore} from "#src/lib/state/store.ts";
import type {SharedFiles} from "./room-document.ts";

const FRAME_MS = 16;

/** The parts of a connection that change rarely. */
export interface ConnectionStatus {
  /** From the room socket's last `presence` event. */
  readonly members: readonly Member[];
  /** The room socket is connected. */
  readonly connected: boolean;
  /** The collaboration provider has authenticated. */
  readonly documentConnected: boolean;
  /** True until the document has synced, and again while it reconnects. */
  readonly syncing: boolean;
  readonly provider: HocuspocusProvider | null;
  readonly doc: Doc | null;
  /** The banner text, or "". */
  readonly connectionError: string;
  /** Hidden from the party; null until known. */
  readonly privateProject: boolean | null;
}

/**
 * The live state of an open project. The object is stable, and its stores change independently: a remote pointer
 * move re-renders nothing that reads the room.
 */
export interface RoomConnection {
  readonly room: ReadableStore<Room>;
  readonly status: ReadableStore<ConnectionStatus>;
  /** The awareness states of the members, including this one. */
  readonly presence: ReadableStore<readonly PresenceState[]>;
  readonly files: ReadableStore<SharedFiles>;
  /** Applies a local result before the service broadcasts it. */
  readonly setRoom: (change: Room | ((room: Room) => Room)) => void;
}

export const INITIAL_STATUS: ConnectionStatus = {
  members: [],
  connected: false,
  documentConnected: false,
  syncing: true,
  provider: null,
  doc: null,
  connectionError: "",
  privateProject: null,
};

/** A store for streamed text and pointers, which arrive many times per frame but need only one render. */
function createBatchedStore<State>(initial: State, schedule: Schedule) {
  const published = createStore(initial);
  let latest = initial;
  let cancelFlush: (() => void) | undefined;

  const flush = () => {
    cancelFlush?.();
    cancelFlush = undefined;
    published.set(latest);
  };

  return {
    get: (): State => latest,
    subscribe: published.subscribe,
    flush,
    set(state: State): void {
      latest = state;
      flush();
    },
    /** `get` returns the new state at once; listeners are notified within a frame. */
    setBatched(state: State): void {
      latest = state;
      if (state !== published.get()) cancelFlush ??= schedule(flush, FRAME_MS);
    },
  };
}

/** The writable side of a `RoomConnection`. Component tests use it as a connection without sockets. */
export function createRoomStores(initialRoom: Room, schedule: Schedule = scheduleOnce) {
  const room = createBatchedStore(initialRoom, schedule);
  return {
    room,
    status: createStore(INITIAL_STATUS),
    presence: createBatchedStore<readonly PresenceState[]>([], schedule),
    files: createStore<SharedFiles>({}),
    setRoom: change => room.set(typeof change === "function" ? change(room.get()) : change),
  } satisfies RoomConnection;
}
