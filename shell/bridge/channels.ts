import type {BridgeEvents, EventChannel, RequestChannel, RequestResult} from "#shared/bridge/contract.ts";
import type {IpcMainInvokeEvent} from "../electron-types.ts";

/**
 * Electron's `ipcMain`, typed by the bridge contract. Arguments come from a renderer and are `unknown` until
 * the handler validates them.
 */
export interface BridgeHandlers {
  handle<Channel extends RequestChannel>(
    channel: Channel,
    handler: (
      event: IpcMainInvokeEvent,
      ...args: unknown[]
    ) => RequestResult<Channel> | Promise<RequestResult<Channel>>,
  ): void;
}

/** Whether an IPC request comes from one of the application's own renderers. Every handler checks this first. */
export type TrustedSender = (event: Pick<IpcMainInvokeEvent, "sender" | "senderFrame">) => boolean;

/** Sends an event to every window. */
export type Broadcast = <Channel extends EventChannel>(
  channel: Channel,
  payload: BridgeEvents[Channel],
) => void;

/** What a feature needs to register its own IPC handlers. */
export interface ChannelOptions {
  readonly handlers: BridgeHandlers;
  readonly trusted: TrustedSender;
}
