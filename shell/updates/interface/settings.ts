/*
 * Turns facts about the running build into either a feed with prepared keys or a `disabled` object
 * whose text says why updates are off. The checks run in order and the first failure decides the
 * message, so a build with several problems reports just one.
 */
import {type Disabled, resolveFeed} from "../feed.ts";
import {type PinnedUpdateKey, preparePinnedKeys} from "../format/envelope.ts";
import {isVersion} from "../format/versions.ts";

export interface InterfaceUpdateSettings {
  readonly feed: string;
  readonly keys: readonly PinnedUpdateKey[];
}

export interface BuildDescription {
  readonly appVersion: string;
  readonly isPackaged: boolean;
  readonly keys: readonly unknown[];
  readonly feedUrl: string | undefined;
  readonly platform: NodeJS.Platform;
}

/** Decides whether this build can update its interface. */
export function resolveSettings(build: BuildDescription): InterfaceUpdateSettings | Disabled {
  if (!isVersion(build.appVersion)) return {disabled: "This build has an unrecognized version."};
  if (!build.isPackaged) return {disabled: "Interface updates are available in the installed desktop app."};
  if (build.keys.length === 0) return {disabled: "This build has no interface update key."};
  let keys: readonly PinnedUpdateKey[];
  try {
    // The keys arrive as unknown values. A throw while preparing them becomes a disabled result
    // and does not reach the caller.
    keys = preparePinnedKeys(build.keys);
  } catch {
    return {
      disabled: "This build has an invalid interface update key. Install a correctly configured release.",
    };
  }
  const resolved = resolveFeed(build.feedUrl);
  if ("disabled" in resolved) return resolved;
  // Checked last, so a Linux build without keys reports the missing key, not the platform.
  if (build.platform !== "darwin")
    return {disabled: "Interface updates are currently configured for the macOS beta."};
  return {feed: resolved.feed, keys};
}
