import type {ShellConfig} from "#shared/bridge/contract.ts";
import type {Clipboard} from "../electron-types.ts";
import type {BridgeHandlers, TrustedSender} from "./channels.ts";
import {readClipboardFiles} from "./clipboard-files.ts";
import {onlyTrusted} from "./sender-check.ts";

const MAX_COPY_LENGTH = 100_000;

/** IPC handlers for the service URLs and the clipboard. */
export function registerDeviceHandlers({
  handlers,
  trusted,
  configuration,
  clipboard,
}: {
  readonly handlers: BridgeHandlers;
  readonly trusted: TrustedSender;
  readonly configuration: ShellConfig;
  readonly clipboard: Pick<Clipboard, "writeText" | "read">;
}): void {
  const bridge = onlyTrusted(handlers, trusted);
  bridge.handle("kivo:config", () => configuration);
  handlers.handle("kivo:copy", (event, text) => {
    if (!trusted(event) || typeof text !== "string" || text.length > MAX_COPY_LENGTH)
      throw new Error("Invalid clipboard request");
    return clipboard.writeText(text);
  });
  bridge.handle("kivo:clipboard:files", () => readClipboardFiles({clipboard}));
}
