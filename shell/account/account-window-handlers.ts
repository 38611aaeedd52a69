/*
 * Exposes the account window controller to the renderer, passing on only requests that get through
 * the sender check.
 */
import type {BridgeHandlers, TrustedSender} from "../bridge/channels.ts";
import {onlyTrusted} from "../bridge/sender-check.ts";
import type {AccountWindows} from "./account-windows.ts";

export function registerAccountWindowIPC(
  handlers: BridgeHandlers,
  trusted: TrustedSender,
  accountWindows: Pick<
    AccountWindows,
    "getState" | "newWindow" | "setDevelopmentMode" | "signInTestIdentity"
  >,
): void {
  // Register new channels on `bridge`; on `handlers` they would bypass this check.
  const bridge = onlyTrusted(handlers, trusted);
  bridge.handle("kivo:window:state", () => accountWindows.getState());
  bridge.handle("kivo:window:new", () => accountWindows.newWindow());
  // The value is forwarded as received, so the controller has to reject anything that is not a
  // boolean.
  bridge.handle("kivo:window:development-mode", (_event, enabled) =>
    accountWindows.setDevelopmentMode(enabled),
  );
  bridge.handle("kivo:window:test-account", (_event, slot) => accountWindows.signInTestIdentity(slot));
}
