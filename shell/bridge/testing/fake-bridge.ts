import type {RequestChannel} from "#shared/bridge/contract.ts";
import type {IpcMainInvokeEvent} from "#shell/electron-types.ts";
import type {WindowPage} from "#shell/windows/platform-window.ts";
import type {BridgeHandlers} from "../channels.ts";

type Handler = (event: IpcMainInvokeEvent, ...args: unknown[]) => unknown;

/** A fake of Electron's `ipcMain`. */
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
    /** Simulates `ipcRenderer.invoke`, by default from the main frame. */
    async invoke(
      page: WindowPage,
      channel: RequestChannel,
      args: readonly unknown[] = [],
      senderFrame: {readonly url: string} | null = page.mainFrame,
    ): Promise<unknown> {
      const handler = registered.get(channel);
      if (!handler) throw new Error(`${channel} has no handler.`);
      // Handlers use no other field of the event.
      return handler({sender: page, senderFrame} as unknown as IpcMainInvokeEvent, ...args);
    },
  };
}
