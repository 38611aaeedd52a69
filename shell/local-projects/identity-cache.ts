import {realpath, stat} from "node:fs/promises";
import {join} from "node:path";
import {type CheckoutIdentity, identifyCheckout} from "./checkout-identity.ts";

/** The user's global Git settings count as well, and changing them leaves no trace in the repository. */
const MAX_AGE_MS = 600_000;
/** The coarsest timestamps of a disk. A file that changed more recently can change again without a new one. */
const TIMESTAMP_MS = 2_000;

interface KnownIdentity {
  readonly identity: CheckoutIdentity;
  readonly state: string;
  readonly readAt: number;
}

/** Returns an `identifyCheckout` for frequent scans: it starts Git only for repositories that have changed. */
export function createIdentityCache(): typeof identifyCheckout {
  const cache = new Map<string, KnownIdentity>();
  return async folder => {
    const state = await readState(folder);
    const known = cache.get(folder);
    const now = Date.now();
    if (known && known.state === state && now - known.readAt < MAX_AGE_MS) return known.identity;
    const identity = await identifyCheckout(folder);
    if (state !== undefined && identity.gitRoot !== undefined)
      cache.set(folder, {identity, state, readAt: now});
    else cache.delete(folder);
    return identity;
  };
}

/** Git replaces files in `.git` to switch branches and to change settings. Undefined if that is elsewhere. */
async function readState(folder: string): Promise<string | undefined> {
  try {
    const path = await realpath(folder);
    const files = [await stat(join(path, ".git")), await stat(join(path, ".git/config"))];
    if (files.some(({ctimeMs}) => Date.now() - ctimeMs < TIMESTAMP_MS)) return undefined;
    return JSON.stringify([path, files.map(({ino, ctimeMs}) => [ino, ctimeMs])]);
  } catch {
    return undefined;
  }
}
