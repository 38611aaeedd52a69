import * as z from "zod/mini";
import type {DictationRequest, DictationStatus, DictationView} from "#shared/bridge/device.ts";
import {sha256Hex} from "#shared/bytes/digests.ts";
import {MAX_DICTATION_MS} from "#shared/dictation-protocol.ts";
import {singleFlight} from "#shared/single-flight.ts";
import type {GetOwner} from "#shell/account/account-transition.ts";
import type {WindowPage} from "#shell/windows/platform-window.ts";
import {createDictationEntry, type DictationEntry, type EntryIdentity} from "./dictation-entry.ts";
import {checkHelperFile, type HelperProgram, helperLocation, queryStatus} from "./helper-process.ts";

const MAX_ENTRIES = 4096;
const ENTRIES_WITH_TEXT = 20;

const REQUEST_ID = /^[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}$/;
const LOCALE = /^[A-Za-z]{2,8}([-_][A-Za-z0-9]{1,8})*$/;
const INVALID_REQUEST = "Invalid dictation request.";

const requestShape = z.strictObject({requestId: z.unknown(), locale: z.optional(z.unknown())});

function parseId(id: unknown): string {
  if (typeof id !== "string" || !REQUEST_ID.test(id)) throw new Error(INVALID_REQUEST);
  return id;
}

function parseRequest(request: unknown): DictationRequest {
  const {data} = requestShape.safeParse(request);
  const requestId = parseId(data?.requestId);
  const locale = data?.locale;
  if (locale !== undefined && (typeof locale !== "string" || locale.length > 64 || !LOCALE.test(locale)))
    throw new Error("Invalid dictation language.");
  return {requestId, locale};
}

const unavailable = (reason: string): DictationStatus => ({available: false, locale: "", reason});

export interface DictationManagerOptions extends Partial<HelperProgram> {
  readonly getOwner: GetOwner;
  readonly platform?: NodeJS.Platform;
  /** Throws unless the helper may be started. */
  readonly checkHelper?: (path: string) => Promise<void>;
  /** Shortens the limit of one dictation. */
  readonly durationMs?: number;
  /** How long a stopped helper has to deliver its final line. */
  readonly graceMs?: number;
}

/** Runs at most one dictation helper at a time. The renderer polls its progress. */
export function createDictationManager({
  getOwner,
  helperPath = helperLocation(),
  platform = process.platform,
  spawn,
  checkHelper = checkHelperFile,
  durationMs = MAX_DICTATION_MS,
  graceMs = 5000,
}: DictationManagerOptions) {
  /** Entries are never removed, so that a late or repeated start cannot reopen the microphone. */
  const entries = new Map<string, DictationEntry>();
  let latest: DictationEntry | undefined;
  let accountCancels = 0;

  const isRecording = () => latest !== undefined && !latest.hasExited();

  function currentOwnerKey(): string | undefined {
    const token = getOwner();
    return token ? sha256Hex(token) : undefined;
  }

  function requireOwnerKey(): string {
    const key = currentOwnerKey();
    if (!key) throw new Error("Sign in before using dictation.");
    return key;
  }

  function requireEntry(id: unknown): DictationEntry {
    const ownerKey = requireOwnerKey();
    const entry = entries.get(parseId(id));
    if (entry?.ownerKey !== ownerKey) throw new Error("This dictation session is no longer available.");
    return entry;
  }

  function remember(identity: EntryIdentity, state: "starting" | "cancelled"): DictationEntry {
    if (entries.size >= MAX_ENTRIES)
      throw new Error("Restart Lumora before starting another dictation session.");
    if (entries.size >= ENTRIES_WITH_TEXT)
      for (const entry of entries.values()) if (entry.hasExited()) entry.clearTexts();
    const entry = createDictationEntry(identity, state, graceMs);
    entries.set(entry.id, entry);
    return entry;
  }

  const checkStatus = singleFlight(async (): Promise<DictationStatus> => {
    try {
      await checkHelper(helperPath);
    } catch {
      return unavailable("On-device dictation is not included in this build. Update Lumora to use it.");
    }
    const status = await queryStatus({helperPath, spawn});
    return status ?? unavailable("The dictation helper is unavailable. Update or reinstall Lumora.");
  });

  return {
    async getDictationStatus(): Promise<DictationStatus> {
      requireOwnerKey();
      if (platform !== "darwin")
        return unavailable("On-device dictation is currently available in the macOS desktop app.");
      return checkStatus();
    },

    async startDictation(request: unknown, sender?: WindowPage): Promise<DictationView> {
      const ownerKey = requireOwnerKey();
      if (accountCancels > 0)
        throw new Error(
          "Dictation is stopping for an account or window change. Try again after it finishes.",
        );
      const {requestId: id, locale} = parseRequest(request);
      const existing = entries.get(id);
      if (existing) {
        if (existing.ownerKey !== ownerKey || existing.locale !== locale)
          throw new Error("This dictation request belongs to a different session.");
        return existing.view();
      }
      if (platform !== "darwin") throw new Error("On-device dictation requires the macOS desktop app.");
      if (isRecording())
        throw new Error("Dictation is already active. Stop it before starting another recording.");

      const entry = remember({id, ownerKey, locale, sender}, "starting");
      latest = entry;
      await entry.launch({
        helperPath,
        spawn,
        checkHelper,
        currentOwnerKey,
        durationMs: Math.min(durationMs, MAX_DICTATION_MS),
      });
      return entry.view();
    },

    getDictation: (id: unknown): DictationView => requireEntry(id).view(),

    stopDictation(id: unknown): DictationView {
      const entry = requireEntry(id);
      entry.requestStop();
      return entry.view();
    },

    async cancelDictation(requestId: unknown): Promise<DictationView> {
      const ownerKey = requireOwnerKey();
      const id = parseId(requestId);
      const entry = entries.get(id) ?? remember({id, ownerKey}, "cancelled");
      if (entry.ownerKey !== ownerKey) throw new Error("This dictation session belongs to another account.");
      await entry.cancel();
      return entry.view();
    },

    async cancelSender(sender: WindowPage): Promise<void> {
      const started = [...entries.values()].filter(entry => entry.sender === sender);
      await Promise.all(started.map(entry => entry.cancel()));
      for (const entry of started) entry.clearTexts();
    },

    async cancelAll(): Promise<void> {
      accountCancels += 1;
      try {
        await latest?.cancel();
      } finally {
        for (const entry of entries.values()) entry.clearOutcome();
        accountCancels -= 1;
      }
    },

    hasActiveWork: () => accountCancels > 0 || isRecording(),
  };
}
