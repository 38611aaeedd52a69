import {type Schedule, scheduleOnce} from "#shared/schedule.ts";
import {fieldOf} from "#shared/service/fields.ts";
import {filteredList} from "#shared/service/lenient.ts";
import {type Member, memberSchema, type SessionBundle} from "#shared/service/records.ts";
import {onRoomSignal, stretchPollInterval} from "#src/lib/app/windows/background-polling.ts";
import {applyDecisionActivity} from "#src/lib/models/decisions/completion-checks.ts";
import {
  collaborationUrl as resolvedCollaborationUrl,
  serverUrl as resolvedServerUrl,
  withRepositoryVersion,
} from "#src/lib/service/addresses.ts";
import {API_ACCEPT_HEADER, type ApiRequest, api, apiPath} from "#src/lib/service/api.ts";
import {checkAccountToken} from "#src/lib/service/session-check.ts";
import {sameEntries} from "#src/lib/state/equal-entries.ts";
import {onPageWake, type WakeSource} from "#src/lib/state/wake-sources.ts";
import {createRoomUpdates} from "../runs/room-updates.ts";
import {RUN_STREAM_POLL_MS} from "../runs/run-order.ts";
import {subscribeRunStreams} from "../runs/run-stream-reader.ts";
import {type AwarenessStates, createMemberPresence} from "./member-presence.ts";
import {type CheckAccess, checkRoomAccess} from "./room-access.ts";
import {openRoomDocument} from "./room-document.ts";
import {openRoomSocket} from "./room-socket.ts";
import {createRoomStores, INITIAL_STATUS, type RoomConnection} from "./room-stores.ts";

const ACCOUNT_CHECK_TIMEOUT_MS = 10_000;
const ACCESS_ENDED = "You no longer have access to this project. Return to your projects to continue.";
const EDITOR_RECONNECTING = "The shared editor is reconnecting.";

export interface RoomConnectionOptions {
  readonly serverUrl?: string;
  readonly collaborationUrl?: string;
  readonly request?: ApiRequest;
  readonly checkAccount?: typeof checkAccountToken;
  readonly fetch?: typeof globalThis.fetch;
  readonly onWake?: WakeSource;
  readonly schedule?: Schedule;
}

const membersSchema = filteredList(memberSchema);

/** Tracks whether the party can see the project. A pushed event wins over a response still in flight. */
function trackVisibility(load: () => Promise<unknown>, onChange: (isVisible: boolean) => void) {
  let generation = 0;
  const apply = (payload: unknown) => {
    generation++;
    const isVisible = fieldOf(payload, "visible");
    if (typeof isVisible === "boolean") onChange(isVisible);
  };
  return {
    apply,
    async refresh(): Promise<void> {
      const started = ++generation;
      try {
        const response = await load();
        if (started === generation) apply(response);
      } catch {
        // Keep the last known value; the next connect requests it again.
      }
    },
  };
}

/**
 * Keeps an open project live over the room socket, the collaboration document and the run streams. `open` connects
 * and returns a dispose function.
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
  }: RoomConnectionOptions = {},
) {
  const roomId = openedRoom.id;
  const path = apiPath`/rooms/${roomId}`;
  const stores = createRoomStores(openedRoom, schedule);
  const {room, status, presence, files} = stores;
  let member = openedMember;
  let publishMember = (_member: Member) => {};

  const checkAccess: CheckAccess = signal =>
    checkRoomAccess(
      {
        checkAccount: signal => checkAccount(token, signal),
        fetchRoom: signal =>
          fetch(`${serverUrl}/api${path}`, {
            headers: {Accept: API_ACCEPT_HEADER, Authorization: `Bearer ${token}`},
            credentials: "omit",
            signal,
          }),
      },
      signal,
    );

  const open = (): (() => void) => {
    let isOpen = true;
    status.set(INITIAL_STATUS);
    // Socket callbacks can still fire during and after teardown.
    const whileOpen =
      <Event extends unknown[]>(handle: (...event: Event) => void) =>
      (...event: Event) => {
        if (isOpen) handle(...event);
      };
    const update = whileOpen(status.patch);
    const onDenied = () => update({connectionError: ACCESS_ENDED});
    const gated = {checkAccess, onDenied, schedule, roomId, token};

    const updates = createRoomUpdates({
      read: room.get,
      write: whileOpen((next, isStreaming) => (isStreaming ? room.setBatched(next) : room.set(next))),
    });
    const stopStreams = subscribeRunStreams(serverUrl, roomId, token, whileOpen(updates.frame), {
      interval: () => stretchPollInterval(RUN_STREAM_POLL_MS),
      subscribe: onRoomSignal(roomId),
      fetch,
    });
    updates.start();

    let awareness: AwarenessStates = new Map();
    const memberPresence = createMemberPresence();
    const updatePresence = () => {
      const next = memberPresence(awareness, [member, ...status.get().members]);
      if (!sameEntries(next, presence.get())) presence.setBatched(next);
    };
    const shared = openRoomDocument({
      ...gated,
      address: withRepositoryVersion(collaborationUrl),
      onPending: () => {
        // While the room socket is down its text wins; otherwise the banner would flip with every retry.
        const {connected, connectionError} = status.get();
        const text = (!connected && connectionError) || EDITOR_RECONNECTING;
        update({documentConnected: false, syncing: true, connectionError: text});
      },
      onConnected: documentConnected => {
        // The room socket clears the banner when it reconnects, but it may never have dropped.
        const isBack = documentConnected && status.get().connectionError === EDITOR_RECONNECTING;
        update({documentConnected, ...(isBack && {connectionError: ""})});
      },
      onSynced: isSynced => update({syncing: !isSynced}),
      onFiles: whileOpen(files.set),
      onPresence: whileOpen(states => {
        awareness = states;
        updatePresence();
      }),
    });
    publishMember = shared.setMember;
    publishMember(member);
    update({doc: shared.doc, provider: shared.provider});

    const visibility = trackVisibility(
      () => request(apiPath`/party/projects/${roomId}/visibility`, {token}),
      isVisible => update({privateProject: !isVisible}),
    );

    let isCheckingAccount = false;
    /** The result is unused: a refused token emits the session-expired event, which closes the project. */
    const checkAccountOnce = async () => {
      if (isCheckingAccount) return;
      isCheckingAccount = true;
      await checkAccount(token, AbortSignal.timeout(ACCOUNT_CHECK_TIMEOUT_MS));
      isCheckingAccount = false;
    };

    const socket = openRoomSocket({
      ...gated,
      serverUrl,
      onWake,
      onConnected: () => {
        update({connected: true, connectionError: ""});
        if (isOpen) void visibility.refresh();
      },
      onDropped: isReconnecting => {
        update({connected: false});
        if (isOpen && isReconnecting) void checkAccountOnce();
      },
      onExpired: shared.reopen,
      onError: connectionError => update({connected: false, connectionError}),
      events: {
        snapshot: whileOpen(updates.snapshot),
        "message:stream": whileOpen(updates.delta),
        "message:update": whileOpen(updates.message),
        "message:activity": whileOpen(updates.activity),
        "message:stage": whileOpen(updates.stage),
        "decision:activity": whileOpen(applyDecisionActivity),
        presence: whileOpen((members: unknown) => {
          const known = membersSchema.safeParse(members).data;
          if (!known) return;
          update({members: known});
          updatePresence();
        }),
        "project:visibility": visibility.apply,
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
      room.flush();
      presence.flush();
    };
  };

  const connection: RoomConnection = stores;
  return {
    ...connection,
    open,

    /** Publishes a changed name or picture to the other participants. */
    setMember(next: Member): void {
      if (next.id === member.id && next.name === member.name && next.image === member.image) return;
      member = next;
      publishMember(next);
    },
  };
}
