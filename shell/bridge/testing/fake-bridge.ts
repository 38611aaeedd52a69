import type {RequestChannel} from "#shared/bridge/contract.ts";
import type {IpcMainInvokeEvent} from "#shell/electron-types.ts";
import type {WindowPage} from "#shell/windows/platform-window.ts";
import type {BridgeHandlers} from "../channels.ts";

type Handler = (event: IpcMainInvokeEvent, ...args: unknown[]) => unknown;

/** Answers requests of fake pages in tests, as the runtime does for real ones. */
export function createFakeBridge() {
  const registered = new Map<string, Handler>();
  const handlers: BridgeHandlers = {
    handle(channel, handler) {
      if (registered.has(channel)) throw new Error(`${channel} has a handler already.`);
      registered.set(channel, handler);
    },
  };
  return {
    handlers,
    /** A request of a page's main frame, or of another frame. */
    async invoke(
      page: WindowPage,
      channel: RequestChannel,
      args: readonly unknown[] = [],
      senderFrame: {readonly url: string} | null = page.mainFrame,
    ): Promise<unknown> {
      const handler = registered.get(channel);
      if (!handler) throw new Error(`${channel} has no handler.`);
      // The handlers use nothing else of an event.
      return handler({sender: page, senderFrame} as unknown as IpcMainInvokeEvent, ...args);
    },
  };
}
