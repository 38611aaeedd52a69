import type {BridgeHandlers, TrustedSender} from "../bridge/channels.ts";
import {onlyTrusted} from "../bridge/sender-check.ts";
import type {InterfaceUpdateController} from "./interface/renderer-updater.ts";
import type {DesktopUpdateController} from "./native/updater.ts";

/** A renderer must never be able to name a feed, a key or a version, so requests take no arguments at all. */
function withoutArguments(handlers: BridgeHandlers, trusted: TrustedSender, refusal: string): BridgeHandlers {
  return {
    handle: (channel, handler) =>
      onlyTrusted(handlers, trusted, refusal).handle(channel, (event, ...args) => {
        if (args.length > 0) throw new Error(refusal);
        return handler(event);
      }),
  };
}

export function registerUpdateIPC(
  handlers: BridgeHandlers,
  trusted: TrustedSender,
  updater: Pick<DesktopUpdateController, "getState" | "check">,
  confirmInstall: () => Promise<boolean>,
): void {
  const bridge = withoutArguments(handlers, trusted, "Invalid update request");
  bridge.handle("kivo:updates:get", () => updater.getState());
  bridge.handle("kivo:updates:check", () => updater.check());
  bridge.handle("kivo:updates:install", () => confirmInstall());
}

export interface InterfaceUpdateHooks {
  readonly confirmApply: () => Promise<boolean>;
  readonly confirmUseBuiltIn: () => Promise<boolean>;
  /** The version that the windows were loaded with; null for the built-in interface. */
  readonly getActiveVersion: () => string | null;
}

export function registerRendererUpdateIPC(
  handlers: BridgeHandlers,
  trusted: TrustedSender,
  updater: Pick<InterfaceUpdateController, "getState" | "check" | "markHealthy">,
  hooks: InterfaceUpdateHooks,
): void {
  const bridge = withoutArguments(handlers, trusted, "Invalid interface update request");
  bridge.handle("kivo:renderer:get", () => updater.getState());
  bridge.handle("kivo:renderer:check", () => updater.check());
  bridge.handle("kivo:renderer:apply", () => hooks.confirmApply());
  bridge.handle("kivo:renderer:use-builtin", () => hooks.confirmUseBuiltIn());
  bridge.handle("kivo:renderer:ready", () => updater.markHealthy(hooks.getActiveVersion()));
}
