import * as z from "zod/mini";
import {textOf} from "#shared/service/fields.ts";
import {serverUrl} from "#src/lib/service/addresses.ts";
import {openEventSocket} from "#src/lib/service/event-socket.ts";
import {
  type PartyPresence,
  type PartyWatch,
  partyProjectViewSchema,
  partyStateSchema,
} from "./party-records.ts";
import {
  closePartyConnection,
  DISCONNECTED_PARTY_STATE,
  type PartyConnectionRecord,
  type PartyConnectionSnapshot,
  type PartyEvent,
  partyConnection,
} from "./party-slot.ts";

interface PartyRequests {
  readonly "party:presence": PartyPresence;
  readonly "party:watch": PartyWatch;
}

export interface PartyConnection {
  readonly snapshot: () => PartyConnectionSnapshot;
  readonly subscribe: (listener: (event: PartyEvent) => void) => () => void;
  /** The listener is not called with the current snapshot. */
  readonly subscribeState: (listener: (snapshot: PartyConnectionSnapshot) => void) => () => void;
  readonly emit: <Event extends keyof PartyRequests>(event: Event, payload: PartyRequests[Event]) => void;
  readonly reconnect: () => void;
  /** Unlike the snapshot, true before the first state has arrived. */
  readonly socketConnected: () => boolean;
}

/** A lease is harmless after its connection has closed: it then sends and receives nothing. */
export interface PartyConnectionLease {
  readonly connection: PartyConnection;
  /** Idempotent. */
  readonly release: () => void;
}

function createPartyConnection(token: string): PartyConnectionRecord {
  const socket = openEventSocket(`${serverUrl}/party`, {auth: {token}});
  const record: PartyConnectionRecord = {
    token,
    socket,
    refs: 0,
    snapshot: DISCONNECTED_PARTY_STATE,
    listeners: new Set(),
    stateListeners: new Set(),
  };

  // Iterates over copies, because a listener may subscribe or unsubscribe.
  function forward(event: PartyEvent, snapshot = record.snapshot): void {
    if (snapshot !== record.snapshot) {
      record.snapshot = snapshot;
      for (const listener of [...record.stateListeners]) listener(snapshot);
    }
    for (const listener of [...record.listeners]) listener(event);
  }

  socket.on("connect", () => forward({name: "connect"}));
  socket.on("connect_error", ({message}) =>
    forward({name: "connect_error", error: message}, DISCONNECTED_PARTY_STATE),
  );
  for (const name of ["disconnect", "party:unavailable"] as const)
    socket.on(name, () => forward({name}, DISCONNECTED_PARTY_STATE));
  for (const name of ["party:watch-revoked", "party:error"] as const)
    socket.on(name, (payload: unknown) => forward({name, error: textOf(payload, "error") ?? ""}));
  socket.on("party:state", (payload: unknown) => {
    const {data: state} = z.safeParse(partyStateSchema, payload);
    if (state) forward({name: "party:state", state}, {connected: true, state});
  });
  socket.on("party:watch", (payload: unknown) => {
    const {data: view} = z.safeParse(partyProjectViewSchema, payload);
    if (view) forward({name: "party:watch", view});
  });
  return record;
}

function addListener<Listener>(listeners: Set<Listener>, listener: Listener): () => void {
  listeners.add(listener);
  return () => void listeners.delete(listener);
}

/**
 * Shares one reference-counted `/party` socket per window. It closes a tick after the last release, so a component
 * that remounts keeps the socket.
 */
export function acquirePartyConnection(token: string): PartyConnectionLease {
  if (partyConnection.current && partyConnection.current.token !== token)
    closePartyConnection(partyConnection.current);
  partyConnection.current ??= createPartyConnection(token);
  const record = partyConnection.current;
  const {socket} = record;
  const isCurrent = () => partyConnection.current === record;
  let isReleased = false;

  clearTimeout(record.dispose);
  record.refs++;

  return {
    connection: {
      snapshot: () => record.snapshot,
      subscribe: listener => addListener(record.listeners, listener),
      subscribeState: listener => addListener(record.stateListeners, listener),
      emit(event, payload) {
        if (isCurrent()) socket.emit<string>(event, payload);
      },
      reconnect() {
        if (isCurrent()) socket.disconnect().connect();
      },
      socketConnected: () => socket.connected,
    },
    release() {
      if (isReleased) return;
      isReleased = true;
      if (--record.refs === 0) record.dispose = setTimeout(() => closePartyConnection(record));
    },
  };
}
