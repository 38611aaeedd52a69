import type {IpcMainInvokeEvent} from "../electron-types.ts";
import type {AppWindows} from "../windows/app-windows.ts";
import {INTERFACE_ORIGIN} from "../windows/interface/interface-scheme.ts";
import type {WindowPage} from "../windows/platform-window.ts";
import type {BridgeHandlers, TrustedSender} from "./channels.ts";

/** Whether an IPC request comes from the main frame of `contents` while it shows the interface. */
export function isRendererSender(
  {sender, senderFrame}: Pick<IpcMainInvokeEvent, "sender" | "senderFrame">,
  contents: WindowPage,
  devUrl: string | null,
): boolean {
  try {
    if (sender !== contents || !senderFrame || senderFrame !== contents.mainFrame) return false;
    const url = new URL(senderFrame.url);
    if (devUrl) return url.origin === new URL(devUrl).origin;
    // Node reports the origin of a custom scheme as "null".
    return `${url.protocol}//${url.host}` === INTERFACE_ORIGIN;
  } catch {
    // The frame was disposed or has no valid URL.
    return false;
  }
}

export function createTrusted({
  registry,
  devUrl,
}: {
  readonly registry: Pick<AppWindows, "bySender">;
  readonly devUrl: string | null;
}): TrustedSender {
  return event => {
    const record = registry.bySender(event.sender);
    return record !== undefined && isRendererSender(event, record.contents, devUrl);
  };
}

/** Returns `value` for the lead window's renderer and null for any other. */
export function leadOnly<Value>(
  registry: Pick<AppWindows, "lead">,
  contents: WindowPage,
  value: Value,
): Value | null {
  return registry.lead()?.contents === contents ? value : null;
}

/** Wraps `handlers` so that every handler rejects untrusted senders. */
export function onlyTrusted(
  handlers: BridgeHandlers,
  trusted: TrustedSender,
  refusal = "Untrusted window",
): BridgeHandlers {
  return {
    handle: (channel, handler) =>
      handlers.handle(channel, (event, ...args) => {
        if (!trusted(event)) throw new Error(refusal);
        return handler(event, ...args);
      }),
  };
}
