import type {AccountSession, RoomSummary, SessionBundle} from "#shared/service/records.ts";
import type {WindDownState} from "../lib/app/leaving/prepare-handler.ts";
import {createStore} from "../lib/state/store.ts";

/** The preference that names the project which the account last had open on this device. */
export const ACTIVE_ROOM = "active-room";

/** What a local import tells in the project that it has made. */
export interface ImportNotice {
  readonly roomId: string;
}

/** All that the root screen draws from. */
export interface RootState {
  readonly account: AccountSession | null;
  /** The open project. */
  readonly session: SessionBundle | null;
  readonly loading: boolean;
  /** Why the account could not be restored; not empty while that is what the window shows. */
  readonly reconnectError: string;
  readonly signInNotice: string;
  readonly importNotice: ImportNotice | null;
  /** The account's projects: the service's list, then those opened on this device that it lacks. */
  readonly projects: readonly RoomSummary[];
  /** The pending invitation code, or "". */
  readonly invite: string;
  readonly accountDialogOpen: boolean;
  /** The project that a switch is opening. */
  readonly openingProjectId: string | null;
  /** The project was chosen on the rail by keyboard, whose focus goes on there. */
  readonly railFocused: boolean;
  /** A project opened from a chat stays off the rail until it is used. */
  readonly deferredProject: {readonly id: string; readonly name: string} | null;
  /** How far the window has gone in closing, reloading or changing its account. */
  readonly windDown: WindDownState | null;
  /** Another window is being asked whether it may go: this one takes no input until all have answered. */
  readonly guardHeld: boolean;
}

const INITIAL: RootState = {
  account: null,
  session: null,
  loading: true,
  reconnectError: "",
  signInNotice: "",
  importNotice: null,
  projects: [],
  invite: "",
  accountDialogOpen: false,
  openingProjectId: null,
  railFocused: false,
  deferredProject: null,
  windDown: null,
  guardHeld: false,
};

/** The account and the place at one moment. */
export interface Moment {
  readonly token: string | null;
  readonly epoch: number;
}

export function createRootStore(currentToken: () => string | null) {
  const {get, subscribe, patch} = createStore(INITIAL);
  let epoch = 0;
  const moment = (): Moment => ({token: currentToken(), epoch});

  return {
    get,
    subscribe,
    set: patch,

    moment,
    /** Every change of the account or the open project begins with this: what was under way before it stops. */
    beginNavigation(): Moment {
      epoch++;
      return moment();
    },
    /** A path that waited goes on only while this holds. */
    isCurrent: (moment: Moment): boolean => moment.epoch === epoch && moment.token === currentToken(),
  };
}

export type RootStore = ReturnType<typeof createRootStore>;
