import {useEffect, useState, useSyncExternalStore} from "react";
import type {SessionBundle} from "#shared/service/records.ts";
import {createRoomConnection, type RoomConnection} from "./room-connection.ts";

export type {PresenceState, SharedFiles} from "./room-document.ts";
export type {RoomConnection};

/** Connects the open project while its screen is shown, and afresh for another project, account or member. */
export function useRoomConnection(session: SessionBundle): RoomConnection {
  const {room, member, token} = session;
  const key = JSON.stringify([room.id, token, member.id]);
  const [held, setHeld] = useState(() => ({key, connection: createRoomConnection(session)}));
  const current = held.key === key ? held : {key, connection: createRoomConnection(session)};
  if (current !== held) setHeld(current);
  const {connection} = current;

  useEffect(() => connection.open(), [connection]);
  useEffect(() => connection.setMember(member), [connection, member]);
  return useSyncExternalStore(connection.subscribe, connection.get);
}
