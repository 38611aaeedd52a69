import type {BridgeEvents, EventChannel, RequestChannel, RequestResult} from "#shared/bridge/contract.ts";
import type {IpcMainInvokeEvent} from "../electron-types.ts";

/**
 * The registry in which every area of the shell answers its request channels. Arguments come from a page and
 * are unknown until the handler has checked them.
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

/** Whether a request comes from the page of a window of ours. Every handler asks this first. */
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
