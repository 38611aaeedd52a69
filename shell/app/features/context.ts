import {join} from "node:path";
import type {GetOwner} from "#shell/account/account-transition.ts";
import type {AccountWindowProfile} from "#shell/account/account-window-profile.ts";
import type {Broadcast, ChannelOptions} from "#shell/bridge/channels.ts";
import type {
  App,
  BrowserWindow,
  Dialog,
  Net,
  PowerSaveBlocker,
  Shell,
  WebContents,
} from "#shell/electron-types.ts";

/** What the composition root provides to every feature. */
export interface FeatureContext {
  readonly runtime: {
    readonly app: Pick<App, "isPackaged" | "getVersion">;
    readonly dialog: Pick<Dialog, "showOpenDialog">;
    readonly net: Pick<Net, "isOnline">;
    readonly powerSaveBlocker: Pick<PowerSaveBlocker, "start" | "stop">;
    readonly shell: Pick<Shell, "openExternal" | "showItemInFolder">;
  };
  readonly profile: AccountWindowProfile;
  readonly serviceUrl: string;
  readonly channels: ChannelOptions;
  readonly getOwner: GetOwner;
  readonly broadcast: Broadcast;
  /** Returns the renderer's window, falling back to the lead window. */
  readonly getWindow: (page: WebContents) => BrowserWindow | null;
  /** True once a quit was requested, and during an account change. */
  readonly isStopping: () => boolean;
}

export const inUserData = ({profile}: FeatureContext, name: string) => join(profile.userDataDirectory, name);

/**
 * Brokers use the account on behalf of other processes, so they need TLS and run in the primary process only. They
 * address the service by its origin, so it cannot be under a path.
 */
export function canRunBrokers({profile, serviceUrl}: FeatureContext): boolean {
  const {protocol, pathname} = new URL(serviceUrl);
  return !profile.isChild && protocol === "https:" && pathname === "/";
}
