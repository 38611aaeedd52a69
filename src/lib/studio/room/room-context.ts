import {createContext, use} from "react";
import {createStoreHook} from "#src/lib/state/use-store.ts";
import type {RoomConnection} from "./room-stores.ts";

/** The Studio provides the result of `useRoomConnection` to its panes. */
export const RoomContext = createContext<RoomConnection | null>(null);

/** The open project's connection, without subscribing: for `setRoom` and for reads in event handlers. */
export function useRoomContext(): RoomConnection {
  const connection = use(RoomContext);
  if (!connection) throw new Error("Room hooks must be used inside a RoomContext provider.");
  return connection;
}

/** The room changes with every streamed token: select the narrowest part you need. */
export const useRoom = createStoreHook(() => useRoomContext().room);

/** Presence changes with every remote pointer move: select the narrowest part you need. */
export const usePresence = createStoreHook(() => useRoomContext().presence);

export const useSharedFiles = createStoreHook(() => useRoomContext().files);

export const useConnectionStatus = createStoreHook(() => useRoomContext().status);
