import type {HocuspocusProvider} from "@hocuspocus/provider";
import type {Doc} from "yjs";
import {fieldOf, textOf} from "#shared/service/fields.ts";
import type {Member, Room, SessionBundle} from "#shared/service/records.ts";
import {checkAccountToken} from "#src/lib/account/session-check.ts";
import {API_ACCEPT_HEADER, type ApiRequest, api, apiPath} from "#src/lib/api.ts";
import {stretchPollInterval, subscribeRoomSignal} from "#src/lib/app/windows/background-polling.ts";
import {type Schedule, scheduleOnce} from "#src/lib/schedule.ts";
import {
  collaborationUrl as resolvedCollaborationUrl,
  serverUrl as resolvedServerUrl,
  withRepositoryVersion,
} from "#src/lib/service/addresses.ts";
import {createRoomUpdates} from "../runs/room-updates.ts";
import {RUN_STREAM_POLL_MS} from "../runs/run-order.ts";
import {subscribeRunStreams} from "../runs/run-stream-reader.ts";
import {type CheckAccess, checkRoomAccess} from "./room-access.ts";
import {openRoomDocument, type PresenceState, type SharedFiles} from "./room-document.ts";
import {openRoomSocket} from "./room-socket.ts";

const ACCOUNT_CHECK_LIMIT_MS = 10_000;
const FRAME_MS = 16;
const ACCESS_ENDED = "You no longer have access to this project. Return to your projects to continue.";
const EDITOR_RECONNECTING = "The shared editor is reconnecting.";

type RoomChange = Room | ((room: Room) => Room);

/** An open project as its screen sees it; a new record whenever a field changes. */
export interface RoomConnection {
  readonly room: Room;
  /** Lets the screen apply its own results before the service repeats them. */
  readonly setRoom: (change: RoomChange) => void;
  readonly members: readonly Member[];
  /** Everyone in the shared document, this participant too. */
  readonly presence: readonly PresenceState[];
  readonly connected: boolean;
  readonly documentConnected: boolean;
  readonly syncing: boolean;
  readonly provider: HocuspocusProvider | null;
  readonly doc: Doc | null;
  readonly files: SharedFiles;
  /** "" when all is well. */
  readonly connectionError: string;
  /** Hidden from the party; null until known. */
  readonly privateProject: boolean | null;
}

/** When a page comes back into use, or the network does. */
export type OnWake = (wake: () => void) => () => void;

const onPageWake: OnWake = wake => {
  const wakeWhenVisible = () => {
    if (document.visibilityState === "visible") wake();
  };
  window.addEventListener("online", wake);
  window.addEventListener("focus", wakeWhenVisible);
  document.addEventListener("visibilitychange", wakeWhenVisible);
  return () => {
    window.removeEventListener("online", wake);
    window.removeEventListener("focus", wakeWhenVisible);
    document.removeEventListener("visibilitychange", wakeWhenVisible);
  };
};

export interface RoomConnectionOptions {
  readonly serverUrl?: string;
  readonly collaborationUrl?: string;
  readonly request?: ApiRequest;
  readonly checkAccount?: typeof checkAccountToken;
  readonly fetch?: typeof globalThis.fetch;
  readonly onWake?: OnWake;
  readonly schedule?: Schedule;
  /** Takes what the router tells of its check of a finished reply. */
  readonly onDecisionActivity?: (event: unknown) => void;
}

function isMember(value: unknown): value is Member {
  return textOf(value, "id") !== undefined && textOf(value, "name") !== undefined;
}

/** Shows each participant as the project's list of members has them. */
function withMembers(states: readonly PresenceState[], members: readonly Member[]): readonly PresenceState[] {
  return states.map(state => {
    const member = members.find(({id}) => id === state.user?.id);
    return member ? {...state, user: member} : state;
  });
}

/** Whether the party sees the project. What the service tells by itself is newer than any answer on its way. */
function followVisibility(ask: () => Promise<unknown>, onChange: (isVisible: boolean) => void) {
  let latest = 0;
  const told = (answer: unknown) => {
    latest++;
    const isVisible = fieldOf(answer, "visible");
    if (typeof isVisible === "boolean") onChange(isVisible);
  };
  return {
    told,
    async ask(): Promise<void> {
      const asked = ++latest;
      try {
        const answer = await ask();
        if (asked === latest) told(answer);
      } catch {
        // What was known of it stands.
      }
    },
  };
}

/**
 * Keeps an open project live over its event socket, its shared document and the streams of its runs. Creating it
 * opens nothing; `open` does, and answers how to close everything again.
 */
export function createRoomConnection(
  {room: openedRoom, member: openedMember, token}: SessionBundle,
  {
    serverUrl = resolvedServerUrl,
    collaborationUrl = resolvedCollaborationUrl,
    request = api,
    checkAccount = checkAccountToken,
    fetch = (...request) => globalThis.fetch(...request),
    onWake = onPageWake,
    schedule = scheduleOnce,
    onDecisionActivity = () => undefined,
  }: RoomConnectionOptions = {},
) {
  const roomId = openedRoom.id;
  const path = apiPath`/rooms/${roomId}`;
  const listeners = new Set<() => void>();
  let member = openedMember;
  let publishMember = (_member: Member) => {};
  let cancelNotice: (() => void) | undefined;

  const notify = () => {
    cancelNotice?.();
    cancelNotice = undefined;
    for (const listener of [...listeners]) listener();
  };

  /** Text and pointers arrive many times a frame; one drawing for all of them is enough. */
  const notifySoon = () => {
    cancelNotice ??= schedule(notify, FRAME_MS);
  };

  const set = (change: Partial<RoomConnection>, tell: () => void = notify) => {
    const next = {...state, ...change};
    if (Object.keys(change).every(name => fieldOf(next, name) === fieldOf(state, name))) return;
    state = next;
    tell();
  };

  const initialState: RoomConnection = {
    room: openedRoom,
    setRoom: change => set({room: typeof change === "function" ? change(state.room) : change}),
    members: [],
    presence: [],
    connected: false,
    documentConnected: false,
    syncing: true,
    provider: null,
    doc: null,
    files: {},
    connectionError: "",
    privateProject: null,
  };
  let state = initialState;

  const checkAccess: CheckAccess = signal =>
    checkRoomAccess(
      {
        checkAccount: limit => checkAccount(token, limit),
        fetchRoom: limit =>
          fetch(`${serverUrl}/api${path}`, {
            headers: {Accept: API_ACCEPT_HEADER, Authorization: `Bearer ${token}`},
            credentials: "omit",
            signal: limit,
          }),
      },
      signal,
    );

  const open = (): (() => void) => {
    let isOpen = true;
    /** Everything that the sockets tell goes through here, and ends with the connection. */
    const update = (change: Partial<RoomConnection>, tell?: () => void) => {
      if (isOpen) set(change, tell);
    };
    const whileOpen =
      <Event extends unknown[]>(handle: (...event: Event) => void) =>
      (...event: Event) => {
        if (isOpen) handle(...event);
      };
    const onDenied = () => update({connectionError: ACCESS_ENDED});
    const gated = {checkAccess, onDenied, schedule, roomId, token};

    const updates = createRoomUpdates({
      read: () => state.room,
      write: (room, isStreaming) => update({room}, isStreaming ? notifySoon : notify),
    });
    const stopStreams = subscribeRunStreams(serverUrl, roomId, token, whileOpen(updates.frame), {
      interval: () => stretchPollInterval(RUN_STREAM_POLL_MS),
      subscribe: wake => subscribeRoomSignal(roomId, wake),
      fetch,
    });
    updates.start();

    let awareness: readonly PresenceState[] = [];
    const shared = openRoomDocument({
      ...gated,
      address: withRepositoryVersion(collaborationUrl),
      onPending: () =>
        update({documentConnected: false, syncing: true, connectionError: EDITOR_RECONNECTING}),
      onConnected: documentConnected => {
        // The event socket clears this text only when it connects itself, which it may not have to.
        const isBack = documentConnected && state.connectionError === EDITOR_RECONNECTING;
        update({documentConnected, ...(isBack && {connectionError: ""})});
      },
      onSynced: isSynced => update({syncing: !isSynced}),
      onFiles: files => update({files}),
      onPresence: states => {
        awareness = states;
        update({presence: withMembers(states, state.members)}, notifySoon);
      },
    });
    publishMember = shared.setMember;
    publishMember(member);
    update({doc: shared.doc, provider: shared.provider});

    const visibility = followVisibility(
      () => request(apiPath`/party/projects/${roomId}/visibility`, {token}),
      isVisible => update({privateProject: !isVisible}),
    );

    let isCheckingAccount = false;
    /** A refused token ends the session, and with it this project. */
    const checkAccountOnce = async () => {
      if (isCheckingAccount) return;
      isCheckingAccount = true;
      await checkAccount(token, AbortSignal.timeout(ACCOUNT_CHECK_LIMIT_MS));
      isCheckingAccount = false;
    };

    const socket = openRoomSocket({
      ...gated,
      serverUrl,
      onConnected: () => {
        update({connected: true, connectionError: ""});
        if (isOpen) void visibility.ask();
      },
      onDropped: isReturning => {
        update({connected: false});
        if (isOpen && isReturning) void checkAccountOnce();
      },
      onError: connectionError => update({connected: false, connectionError}),
      events: {
        snapshot: whileOpen(updates.snapshot),
        "message:stream": whileOpen(updates.delta),
        "message:update": whileOpen(updates.message),
        "message:activity": whileOpen(updates.activity),
        "message:stage": whileOpen(updates.stage),
        "decision:activity": whileOpen(onDecisionActivity),
        presence: members => {
          if (!Array.isArray(members)) return;
          const known = members.filter(isMember);
          update({members: known, presence: withMembers(awareness, known)});
        },
        "project:visibility": visibility.told,
      },
    });

    const stopWaking = onWake(() => {
      socket.requestReconnect();
      shared.requestReconnect();
    });

    return () => {
      if (!isOpen) return;
      isOpen = false;
      stopStreams();
      socket.stopReconnecting();
      shared.stopReconnecting();
      stopWaking();
      socket.close();
      shared.close();
      publishMember = () => {};
      cancelNotice?.();
      cancelNotice = undefined;
    };
  };

  return {
    get: (): RoomConnection => state,

    subscribe(listener: () => void): () => void {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },

    open(): () => void {
      state = initialState;
      return open();
    },

    /** Shows the others a changed name or picture. */
    setMember(next: Member): void {
      if (next.id === member.id && next.name === member.name && next.image === member.image) return;
      member = next;
      publishMember(next);
    },
  };
}
