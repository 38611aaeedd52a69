import {io, type ManagerOptions, type Socket, type SocketOptions} from "socket.io-client";
import {onPageWake} from "../state/wake-sources.ts";

/** Opens a Socket.IO connection that reconnects by itself, also after the computer has slept. */
export function openEventSocket(
  url: string,
  options: Partial<ManagerOptions & SocketOptions>,
  onWake = onPageWake,
): Socket {
  // A new session must never share the connection of an earlier one.
  const socket = io(url, {...options, forceNew: true});
  const manager = socket.io;
  manager.on("open", () => {
    // Timers may pause during a sleep, which delays the heartbeat timeout. This compares the clock instead, and
    // closes an expired connection. Socket.IO itself calls it before it sends.
    const stopListening = onWake(() => manager.engine._hasPingExpired());
    manager.once("close", stopListening);
  });
  return socket;
}
