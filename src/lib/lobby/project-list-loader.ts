import type {RoomSummary} from "#shared/service/records.ts";
import {createPoller} from "../state/poller.ts";

const NOT_REFRESHED = "We couldn’t refresh your projects. Your saved projects are still here.";
const NOT_LOADED = "We couldn’t load your projects. Check your connection and try again.";

export interface ProjectListState {
  readonly rooms: readonly RoomSummary[];
  readonly roomsLoading: boolean;
  /** At least one load has succeeded. */
  readonly roomsLoaded: boolean;
  /** Why the last load failed, or "". */
  readonly roomsError: string;
  /** "checking", "offline", or the agent mode that the service reports. */
  readonly status: string;
}

export function initialRoomsState(rooms: readonly RoomSummary[]): ProjectListState {
  return {rooms, roomsLoading: true, roomsLoaded: false, roomsError: "", status: "checking"};
}

export interface ProjectListLoaderOptions {
  readonly initial: ProjectListState;
  readonly loadRooms: (signal: AbortSignal) => Promise<readonly RoomSummary[]>;
  /** Resolves to the service's agent mode. */
  readonly loadStatus: (signal: AbortSignal) => Promise<string>;
  readonly onChange: (state: ProjectListState) => void;
  /** Applies to each request separately. */
  readonly timeoutMs?: number;
}

export interface ProjectListLoader {
  /** Aborts the requests in flight and sends both again. Resolves when both have settled. */
  readonly refresh: () => Promise<void>;
  /** `onChange` is never called afterwards. */
  readonly dispose: () => void;
}

/** Loads the account's projects and the service's health independently, so one can fail without the other. */
export function createProjectListLoader(options: ProjectListLoaderOptions): ProjectListLoader {
  const {loadRooms, loadStatus, onChange, timeoutMs = 10_000} = options;
  let state = options.initial;
  let isDisposed = false;

  const update = (changes: Partial<ProjectListState>) => {
    state = {...state, ...changes};
    onChange(state);
  };

  const onDemand = {timeoutMs, immediate: false};
  const pollers = [
    createPoller({
      ...onDemand,
      load: loadRooms,
      onValue: rooms => update({rooms, roomsLoading: false, roomsLoaded: true, roomsError: ""}),
      onError: () =>
        update({roomsLoading: false, roomsError: state.rooms.length ? NOT_REFRESHED : NOT_LOADED}),
    }),
    createPoller({
      ...onDemand,
      load: loadStatus,
      onValue: status => update({status}),
      onError: () => update({status: "offline"}),
    }),
  ];
  const stops = pollers.map(poller => poller.start());

  return {
    async refresh() {
      if (isDisposed) return;
      update({roomsLoading: true, roomsError: "", ...(state.status === "offline" && {status: "checking"})});
      await Promise.all(pollers.map(poller => poller.reload()));
    },
    dispose() {
      isDisposed = true;
      for (const stop of stops) stop();
    },
  };
}
