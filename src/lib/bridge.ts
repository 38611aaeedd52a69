import type {OrbelleBridge} from "#shared/bridge/contract.ts";

export {errorText as bridgeErrorText} from "./service/error-text.ts";
export type {OrbelleBridge};

/** The shell's offer as a page sees it. An older shell lacks members, so each is tested before it is used. */
export type ShellBridge = Partial<OrbelleBridge>;

declare global {
  interface Window {
    readonly orbelle?: ShellBridge;
  }
}

/** The bridge to the shell, looked up anew on every call. A plain browser has none. */
export function bridge(): ShellBridge | undefined {
  return typeof window === "undefined" ? undefined : window.orbelle;
}

/** The interface runs in the desktop program. */
export const native: boolean = bridge() !== undefined;

export function isObjectValue(value: unknown): value is object {
  return typeof value === "object" && value !== null;
}
