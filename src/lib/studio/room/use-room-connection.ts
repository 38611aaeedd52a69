import {useEffect, useState} from "react";
import type {SessionBundle} from "#shared/service/records.ts";
import {createRoomConnection} from "./room-connection.ts";
import type {RoomConnection} from "./room-stores.ts";

/**
 * Keeps the project connected while mounted, with a new connection for each room, token and member. It subscribes to
 * nothing: read the stores with `useStore`, or provide the connection through `RoomContext`.
 */
export function useRoomConnection(session: SessionBundle): RoomConnection {
  const {room, member, token} = session;
  const key = JSON.stringify([room.id, token, member.id]);
  const [held, setHeld] = useState(() => ({key, connection: createRoomConnection(session)}));
  const current = held.key === key ? held : {key, connection: createRoomConnection(session)};
  if (current !== held) setHeld(current);
  const {connection} = current;

  useEffect(() => connection.open(), [connection]);
  useEffect(() => connection.setMember(member), [connection, member]);
  return connection;
}
