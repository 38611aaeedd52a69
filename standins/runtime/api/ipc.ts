/*
 * Holds the handlers the app registers and calls the matching one when a renderer invokes a
 * channel.
 */
import type {IpcMain, IpcMainInvokeEvent} from "electron";
import {fakeApi} from "../fake-api.ts";

type Handler = Parameters<IpcMain["handle"]>[1];

/** `ipcMain`, and the dispatch of a renderer's `invoke` to its handler. */
export function createIpc() {
  const handlers = new Map<string, Handler>();
  const ipcMain = fakeApi<IpcMain>("ipcMain", {
    handle: (channel, handler) => {
      // A channel has one handler at a time; replacing it takes `removeHandler` first.
      if (handlers.has(channel)) throw new Error(`Attempted to register a second handler for '${channel}'`);
      handlers.set(channel, handler);
    },
    removeHandler: channel => {
      handlers.delete(channel);
    },
  });

  // Being async, it turns a missing handler or a handler's synchronous throw into a rejected
  // promise.
  async function invoke(event: IpcMainInvokeEvent, channel: string, args: unknown[]): Promise<unknown> {
    const handler = handlers.get(channel);
    if (!handler) throw new Error(`No handler registered for '${channel}'`);
    return handler(event, ...args);
  }

  return {ipcMain, invoke};
}

export type Invoke = ReturnType<typeof createIpc>["invoke"];
