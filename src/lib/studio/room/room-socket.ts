import {io} from "socket.io-client";
import type {Schedule} from "#src/lib/schedule.ts";
import {REPOSITORY_VERSION} from "#src/lib/service/addresses.ts";
import {createAccessGatedReconnect} from "./access-gated-reconnect.ts";
import {type CheckAccess, roomConnectionErrorText} from "./room-access.ts";

interface RoomSocketOptions {
  readonly serverUrl: string;
  readonly roomId: string;
  readonly token: string;
  readonly checkAccess: CheckAccess;
  readonly onDenied: () => void;
  readonly onConnected: () => void;
  /** The connection dropped. `isReturning` when the socket tries again by itself. */
  readonly onDropped: (isReturning: boolean) => void;
  readonly onError: (text: string) => void;
  /** What to do with each event of the service. */
  readonly events: Readonly<Record<string, (payload: unknown) => void>>;
  readonly schedule?: Schedule;
}

/** Opens the event socket by which the service tells what happens in a project. */
export function openRoomSocket({events, onConnected, onDropped, onError, ...options}: RoomSocketOptions) {
  const {serverUrl, roomId, token} = options;
  const socket = io(serverUrl, {
    auth: {roomId, token, repositoryVersion: REPOSITORY_VERSION},
    // Two projects in a row must never share a connection.
    forceNew: true,
  });
  const reconnect = createAccessGatedReconnect({...options, socket});

  socket.on("connect", () => {
    reconnect.connected();
    onConnected();
  });
  socket.on("disconnect", reason => {
    const isReturning = socket.active;
    onDropped(isReturning);
    if (reason !== "io client disconnect") reconnect.request();
  });
  socket.on("connect_error", error => {
    onError(roomConnectionErrorText(error.message));
    reconnect.request();
  });
  for (const [event, handle] of Object.entries(events)) socket.on(event, handle);

  return {
    requestReconnect: reconnect.request,
    stopReconnecting: reconnect.dispose,
    close(): void {
      socket.disconnect();
    },
  };
}
