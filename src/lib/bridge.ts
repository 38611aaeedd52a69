import {type OrbelleBridge, TRANSPORT_PREFIX} from "#shared/bridge/contract.ts";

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

const ACTION_FAILED = "That didn’t work. Please try again.";

/** What the shell said when it refused a request, without the words that the transport puts before it. */
export function bridgeErrorText(error: unknown, fallback: string = ACTION_FAILED): string {
  const message = error instanceof Error ? error.message : "";
  return message.replace(TRANSPORT_PREFIX, "").trim() || fallback;
}

export function isObjectValue(value: unknown): value is object {
  return typeof value === "object" && value !== null;
}
