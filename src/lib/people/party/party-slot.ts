/** The window's one party connection. Separate from the socket client, which the sign-in screen must not load. */
import type {Socket} from "socket.io-client";
import type {PartyError, PartyProjectView, PartyState} from "./party-records.ts";

/** `connected` turns true with the first `party:state` after each connect. */
export type PartyConnectionSnapshot =
  {readonly connected: true; readonly state: PartyState} | {readonly connected: false; readonly state: null};

export const DISCONNECTED_PARTY_STATE: PartyConnectionSnapshot = {connected: false, state: null};

/** A socket event with its validated payload. */
export type PartyEvent =
  | {readonly name: "connect" | "disconnect" | "party:unavailable"}
  | {readonly name: "party:state"; readonly state: PartyState}
  | {readonly name: "party:watch"; readonly view: PartyProjectView}
  | ({readonly name: "connect_error" | "party:watch-revoked" | "party:error"} & PartyError);

export interface PartyConnectionRecord {
  readonly token: string;
  readonly socket: Socket;
  /** The number of unreleased leases. */
  refs: number;
  snapshot: PartyConnectionSnapshot;
  readonly listeners: Set<(event: PartyEvent) => void>;
  readonly stateListeners: Set<(snapshot: PartyConnectionSnapshot) => void>;
  /** The timer that closes the connection after its last release. */
  dispose?: ReturnType<typeof setTimeout>;
}

export const partyConnection: {current: PartyConnectionRecord | null} = {current: null};

export function closePartyConnection(record: PartyConnectionRecord): void {
  if (partyConnection.current === record) partyConnection.current = null;
  record.socket.removeAllListeners();
  record.socket.disconnect();
  record.snapshot = DISCONNECTED_PARTY_STATE;
  for (const listener of [...record.stateListeners]) listener(DISCONNECTED_PARTY_STATE);
  record.listeners.clear();
  record.stateListeners.clear();
}

export function closeCurrentPartyConnection(): void {
  if (partyConnection.current) closePartyConnection(partyConnection.current);
}
