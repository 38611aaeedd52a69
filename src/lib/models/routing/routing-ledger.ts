import * as z from "zod/mini";
import {tryParseJson} from "#shared/text/json.ts";
import {rootStorage, type StorageArea, sessionArea} from "#src/lib/storage/web-storage.ts";
import {boundedText} from "./decision-fields.ts";
import {type RoutingPreference, toRoutingPreference} from "./routing-preference.ts";

export const ROUTING_LEDGER_LIMIT = 32;

/** Remembers the routing of each unconfirmed message by client id, so that a retry asks for the same routing. */
export interface RoutingLedger {
  /** Records the preference unless the message already has one, and returns the one that applies. */
  freeze(clientId: string, preference: RoutingPreference | undefined): RoutingPreference | undefined;
  /** True when the message was frozen with a different preference. */
  changed(clientId: string, preference: RoutingPreference | undefined): boolean;
  frozen(clientId: string): RoutingPreference | undefined;
  discard(clientId: string): void;
}

/** Oldest first. */
type Entries = Map<string, RoutingPreference | undefined>;

const entrySchema = z.tuple([
  boundedText(128),
  z.nullable(
    z.object({routing: z.optional(z.enum(["auto", "off"])), effortAuto: z.optional(z.literal(true))}),
  ),
]);

function parseEntries(text: string | null): Entries {
  const stored = tryParseJson(text ?? "");
  const entries: Entries = new Map();
  for (const element of Array.isArray(stored) ? stored.slice(-ROUTING_LEDGER_LIMIT) : []) {
    const {data} = z.safeParse(entrySchema, element);
    if (!data) continue;
    const [clientId, preference] = data;
    if (!entries.has(clientId))
      entries.set(clientId, toRoutingPreference(preference?.routing, preference?.effortAuto));
  }
  return entries;
}

/** Makes room for one more entry. Protected entries are evicted last. */
function evictOldest(entries: Entries, protectedIds: () => ReadonlySet<string>): void {
  if (entries.size < ROUTING_LEDGER_LIMIT) return;
  const kept = protectedIds();
  const ids = [...entries.keys()];
  const oldest = ids.find(id => !kept.has(id)) ?? ids[0];
  if (oldest !== undefined) entries.delete(oldest);
}

export function createRoutingLedger(
  storage: StorageArea | undefined,
  key: string,
  protectedIds: () => ReadonlySet<string> = () => new Set(),
): RoutingLedger {
  let last: Entries = new Map();
  let isInMemory = false;

  // Re-read for every operation, so that windows see each other's entries.
  const read = (): Entries => {
    try {
      if (storage && !isInMemory) last = parseEntries(storage.getItem(key));
    } catch {
      // The last known entries still apply.
    }
    return last;
  };

  const write = (entries: Entries) => {
    try {
      if (entries.size === 0) storage?.removeItem(key);
      else storage?.setItem(key, JSON.stringify([...entries]));
      isInMemory = false;
    } catch {
      isInMemory = true;
    }
  };

  return {
    freeze(clientId, preference) {
      const entries = read();
      if (!entries.has(clientId)) {
        evictOldest(entries, protectedIds);
        entries.set(clientId, toRoutingPreference(preference?.routing, preference?.effortAuto));
        write(entries);
      }
      return entries.get(clientId);
    },
    changed(clientId, preference) {
      const entries = read();
      const frozen = entries.get(clientId);
      const isSame = frozen?.routing === preference?.routing && frozen?.effortAuto === preference?.effortAuto;
      return entries.has(clientId) && !isSame;
    },
    frozen: clientId => read().get(clientId),
    discard(clientId) {
      const entries = read();
      if (entries.delete(clientId)) write(entries);
    },
  };
}

/** Older versions kept the ledger in session storage. */
function migrateFromSessionStorage(key: string): void {
  try {
    const text = sessionArea()?.getItem(key);
    if (!text) return;
    sessionArea()?.removeItem(key);
    if (rootStorage()?.getItem(key) === null) rootStorage()?.setItem(key, text);
  } catch {
    // A retry then freezes the current preference.
  }
}

const ledgers = new Map<string, RoutingLedger>();

/** The account's ledger: the same object for the life of the page. The first call decides which ids are protected. */
export function useRoutingLedger(accountId: string, protectedIds: () => ReadonlySet<string>): RoutingLedger {
  const key = `lumora:routing-ledger:v1:${JSON.stringify([accountId])}`;
  let ledger = ledgers.get(key);
  if (!ledger) {
    migrateFromSessionStorage(key);
    ledger = createRoutingLedger(rootStorage(), key, protectedIds);
    ledgers.set(key, ledger);
  }
  return ledger;
}
