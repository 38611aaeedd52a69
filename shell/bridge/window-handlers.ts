import type {AppWindows} from "../windows/app-windows.ts";
import type {BridgeHandlers, TrustedSender} from "./channels.ts";
import {leadOnly, onlyTrusted} from "./sender-check.ts";

export interface WindowHandlersOptions {
  readonly handlers: BridgeHandlers;
  readonly trusted: TrustedSender;
  readonly windows: Pick<
    AppWindows,
    "open" | "claim" | "windowsState" | "focusRecent" | "prepareReply" | "lead"
  >;
  readonly links: {readonly pendingInvite: () => string | null; readonly clearInvite: () => void};
}

export function registerWindowHandlers({handlers, trusted, windows, links}: WindowHandlersOptions): void {
  const bridge = onlyTrusted(handlers, trusted);
  bridge.handle("kivo:invite:clear", () => links.clearInvite());
  // The preload script calls this on subscription, so an untrusted sender gets null instead of an error.
  handlers.handle("kivo:pending-invite", event =>
    trusted(event) ? leadOnly(windows, event.sender, links.pendingInvite()) : null,
  );
  bridge.handle("kivo:window:open-project", ({sender}, projectId) => windows.open(projectId, sender));
  bridge.handle("kivo:window:claim-project", ({sender}, projectId) => windows.claim(sender, projectId));
  bridge.handle("kivo:windows:get", ({sender}) => windows.windowsState(sender));
  bridge.handle("kivo:window:focus-recent", ({sender}) => windows.focusRecent(sender));
  bridge.handle("kivo:window:prepare-reply", ({sender}, id, phase) =>
    windows.prepareReply(sender, id, phase),
  );
}
