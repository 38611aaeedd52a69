import type {OrbelleBridge} from "#shared/bridge/contract.ts";

export type {OrbelleBridge};

/** The preload bridge. An older shell lacks some members, so check each before use. */
export type ShellBridge = Partial<OrbelleBridge>;

declare global {
  interface Window {
    readonly orbelle?: ShellBridge;
  }
}

/** Looks up the preload bridge on every call; undefined in a browser. */
export function bridge(): ShellBridge | undefined {
  return typeof window === "undefined" ? undefined : window.orbelle;
}

/** The renderer runs in Electron. */
export const native: boolean = bridge() !== undefined;

export function isObjectValue(value: unknown): value is object {
  return typeof value === "object" && value !== null;
}

/** A bridge that is known to have these members. */
export type BridgeWith<Member extends keyof ShellBridge> = ShellBridge & Required<Pick<ShellBridge, Member>>;

/** Builds the feature test for a group of operations. */
export const bridgeOffers =
  <Member extends keyof ShellBridge>(members: readonly Member[]) =>
  (shell: unknown): shell is BridgeWith<Member> =>
    isObjectValue(shell) && members.every(member => typeof Reflect.get(shell, member) === "function");
