import type {Schedule} from "#shared/schedule.ts";
import {REPOSITORY_VERSION} from "#src/lib/service/addresses.ts";
import {openEventSocket} from "#src/lib/service/event-socket.ts";
import type {WakeSource} from "#src/lib/state/wake-sources.ts";
import {createAccessGatedReconnect} from "./access-gated-reconnect.ts";
import {type CheckAccess, roomConnectionErrorText} from "./room-access.ts";

interface RoomSocketOptions {
  readonly serverUrl: string;
  readonly roomId: string;
  readonly token: string;
  readonly checkAccess: CheckAccess;
  readonly onDenied: () => void;
  readonly onConnected: () => void;
  /** The connection dropped. `isReconnecting` is true when Socket.IO retries on its own. */
  readonly onDropped: (isReconnecting: boolean) => void;
  /** The connection dropped because the service had become silent. */
  readonly onExpired: () => void;
  readonly onError: (text: string) => void;
  /** Handlers by event name. */
  readonly events: Readonly<Record<string, (payload: unknown) => void>>;
  readonly onWake: WakeSource;
  readonly schedule?: Schedule;
}

/** Opens the Socket.IO connection that delivers a project's events. */
export function openRoomSocket({events, onConnected, onDropped, onError, ...options}: RoomSocketOptions) {
  const {serverUrl, roomId, token, onWake} = options;
  const auth = {roomId, token, repositoryVersion: REPOSITORY_VERSION};
  const socket = openEventSocket(serverUrl, {auth}, onWake);
  const reconnect = createAccessGatedReconnect({...options, socket});

  socket.on("connect", () => {
    reconnect.connected();
    onConnected();
  });
  socket.on("disconnect", reason => {
    const isReconnecting = socket.active;
    onDropped(isReconnecting);
    if (reason === "ping timeout") options.onExpired();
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
