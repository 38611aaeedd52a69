import type {ShellConfig} from "#shared/bridge/contract.ts";
import {readClipboardFiles} from "../app/clipboard-files.ts";
import type {DesktopAreas} from "../app/desktop-areas.ts";
import type {LocalFileScopes} from "../app/local-file-scopes.ts";
import type {Clipboard} from "../electron-types.ts";
import type {BridgeHandlers, TrustedSender} from "./channels.ts";
import {onlyTrusted} from "./sender-check.ts";

const LONGEST_COPY = 100_000;

/** The service addresses and the clipboard. */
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
    if (!trusted(event) || typeof text !== "string" || text.length > LONGEST_COPY)
      throw new Error("Invalid clipboard request");
    return clipboard.writeText(text);
  });
  bridge.handle("kivo:clipboard:files", () => readClipboardFiles({clipboard}));
}

/** What windows ask of areas that answer no channels of their own. */
export function registerAreaHandlers({
  bridge,
  areas: {localFiles, tobbleSync},
  rememberLocalFiles,
}: {
  /** Answers pages of our own only. */
  readonly bridge: BridgeHandlers;
  readonly areas: Pick<DesktopAreas, "localFiles" | "tobbleSync">;
  readonly rememberLocalFiles: LocalFileScopes["rememberLocalFiles"];
}): void {
  // Without the background refresh no folder is kept fresh, which is just what an empty state says.
  bridge.handle("kivo:tobble:get", () => tobbleSync?.getState() ?? {repos: {}});
  if (!localFiles) return;
  bridge.handle("kivo:local-files:get", ({sender}, scope) => {
    rememberLocalFiles(sender, scope);
    return localFiles.get(scope);
  });
  bridge.handle("kivo:local-files:set", ({sender}, scope, allowed) => {
    rememberLocalFiles(sender, scope);
    return localFiles.set(scope, allowed);
  });
}
