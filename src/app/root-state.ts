import type {AccountSession, RoomSummary, SessionBundle} from "#shared/service/records.ts";
import type {WindDownState} from "../lib/app/leaving/prepare-handler.ts";
import type {ImportNoticeContent} from "../lib/lobby/local-import/import-notice.ts";
import {createStore} from "../lib/state/store.ts";

/** Preference key for the id of the project last open on this device. */
export const ACTIVE_ROOM = "active-room";

export interface RootState {
  readonly account: AccountSession | null;
  /** The open project. */
  readonly session: SessionBundle | null;
  readonly loading: boolean;
  /** Non-empty while the reconnect screen is shown. */
  readonly reconnectError: string;
  readonly signInNotice: string;
  /** The session ended while the user was working. */
  readonly isInterrupted: boolean;
  /** What finished imports left out. Each notice waits until its project is opened. */
  readonly importNotices: readonly ImportNoticeContent[];
  /** The service's project list, followed by recent local entries that it lacks. */
  readonly projects: readonly RoomSummary[];
  /** The pending invitation code, or "". */
  readonly invite: string;
  readonly accountDialogOpen: boolean;
  /** The project that a switch is opening. */
  readonly openingProjectId: string | null;
  /** The project was selected on the rail by keyboard, so focus stays on the rail. */
  readonly railFocused: boolean;
  /** A project opened from a chat stays off the rail until it is used. */
  readonly deferredProject: {readonly id: string; readonly name: string} | null;
  /** Progress of closing, reloading or switching accounts. */
  readonly windDown: WindDownState | null;
  /** Input is blocked while the shell runs the leave guards of the other windows. */
  readonly guardHeld: boolean;
  /** Input is blocked, because a sign-out discards it once the other windows have agreed. */
  readonly signingOut: boolean;
}

const INITIAL: RootState = {
  account: null,
  session: null,
  loading: true,
  reconnectError: "",
  signInNotice: "",
  isInterrupted: false,
  importNotices: [],
  projects: [],
  invite: "",
  accountDialogOpen: false,
  openingProjectId: null,
  railFocused: false,
  deferredProject: null,
  windDown: null,
  guardHeld: false,
  signingOut: false,
};

/** Captured at the start of an async flow to detect that it has become stale. */
export interface NavigationEpoch {
  readonly token: string | null;
  readonly epoch: number;
}

export function createRootStore(currentToken: () => string | null) {
  const {get, subscribe, patch} = createStore(INITIAL);
  let epoch = 0;
  const currentEpoch = (): NavigationEpoch => ({token: currentToken(), epoch});

  return {
    get,
    subscribe,
    patch,
    openProjectId: (): string | null => get().session?.room.id ?? null,

    currentEpoch,
    /** Call before changing the account or the open project: it invalidates all flows in progress. */
    beginNavigation(): NavigationEpoch {
      epoch++;
      return currentEpoch();
    },
    /** Check after every await. */
    isCurrent: (started: NavigationEpoch): boolean =>
      started.epoch === epoch && started.token === currentToken(),
  };
}

export type RootStore = ReturnType<typeof createRootStore>;
