/*
 * Lists and reads a checkout's session files through the bridge, hiding expired checkout ids and
 * listing cursors where a retry can help. Each listing or read call passes through one wrapper
 * that supplies the checkout id, checks whether the run must stop and turns a rejected call into a
 * failed answer. Completed listings feed a map of latest sources, from which head takes fresh
 * references. The checkout id, that map and the count of account changes last as long as the
 * returned object, so create one for each run.
 */
import type {DiscoveredCheckout} from "#shared/bridge/local-projects.ts";
import type {
  HistoryArchiveAnswer,
  HistoryArchiveFailure,
  HistoryArchiveIssue,
  HistoryArchiveReadOptions,
  HistoryArchiveSource,
} from "#shared/bridge/transcripts.ts";
import {findCheckout, type HistoryArchiveBridge} from "#src/lib/lobby/local-import/import-bridge.ts";
import {RunFailure, SourceFailure, type TranscriptFailureCode, TranscriptStop} from "../transcript-result.ts";

const SOURCES_PER_PAGE = 32;
const HEAD_RECORDS = 4;
const MAX_LISTING_RESTARTS = 3;
const MAX_ACCOUNT_RETRIES = 3;

type ArchiveCode = HistoryArchiveFailure["code"];

/** Errors that a fresh listing resolves. */
const STALE_CODES: readonly ArchiveCode[] = [
  "CURSOR_EXPIRED",
  "INVALID_CURSOR",
  "SOURCE_CHANGED",
  "ACCOUNT_CHANGED",
];

const FAILURE_CODES: Partial<Record<ArchiveCode, TranscriptFailureCode>> = {
  UNSAFE_SOURCE: "UNSAFE",
  FOREIGN_SOURCE: "FOREIGN",
  UNSUPPORTED_SOURCE: "UNSUPPORTED",
};

/**
 * Codes without an entry in the table become UNREADABLE, so UNSAFE_SOURCE gives UNSAFE but
 * RECORD_TOO_LARGE gives UNREADABLE.
 */
export const failureCodeFor = (code: ArchiveCode): TranscriptFailureCode =>
  FAILURE_CODES[code] ?? "UNREADABLE";

/**
 * Takes the place of an answer when a bridge call rejects, so callers handle both kinds of failure
 * on one path. Its code is not a stale one, so it causes no new listing.
 */
const UNREADABLE = {ok: false, error: {code: "UNREADABLE_SOURCE", message: ""}} as const;

interface Listing {
  readonly sources: readonly HistoryArchiveSource[];
  readonly issues: readonly HistoryArchiveIssue[];
}

interface ArchiveAccessOptions {
  readonly bridge: HistoryArchiveBridge;
  readonly checkoutPath: string;
  /** Looked up by path when absent or stale. */
  readonly checkoutId?: string;
  readonly isLinked: (checkout: DiscoveredCheckout) => boolean;
  readonly isSameAccount: () => boolean;
  /** Throws `TranscriptStop` once the run must end. */
  readonly checkStop: () => void;
}

/** Reads one checkout's session files through the shell for one run, and recovers from stale ids and cursors. */
export function createArchiveAccess(options: ArchiveAccessOptions) {
  const {bridge, checkoutPath, isLinked, isSameAccount, checkStop} = options;
  const latest = new Map<string, HistoryArchiveSource>();
  let {checkoutId} = options;
  let accountRetries = 0;

  async function resolveCheckout(force = false): Promise<string> {
    if (checkoutId && !force) return checkoutId;
    checkStop();
    const checkout = await findCheckout(bridge, checkoutPath);
    // A failed or unlinked lookup also clears the old id, so the next call searches again instead
    // of reusing it.
    checkoutId = checkout && isLinked(checkout) ? checkout.id : undefined;
    if (!checkoutId) throw new RunFailure("FOLDER_UNAVAILABLE");
    return checkoutId;
  }

  async function archive<Page>(
    call: (checkoutId: string) => Promise<HistoryArchiveAnswer<Page>>,
  ): Promise<HistoryArchiveAnswer<Page>> {
    const id = await resolveCheckout();
    // The lookup above may have taken a while, so the stop condition is tested again right before
    // the call.
    checkStop();
    const response = await call(id).catch(() => UNREADABLE);
    // The shell also reports this once after it binds a new reader to the same account.
    if (!response.ok && response.error.code === "ACCOUNT_CHANGED") {
      if (!isSameAccount()) throw new TranscriptStop();
      // The count is not reset by a success: the fourth account change in a run ends it.
      if (++accountRetries > MAX_ACCOUNT_RETRIES) throw new RunFailure("UNREADABLE");
    }
    return response;
  }

  // Returns a failure code instead of throwing, so that listAll can choose between a restart and
  // giving up. A failure on a later page discards the earlier pages.
  async function listOnce(): Promise<Listing | ArchiveCode> {
    const sources = new Map<string, HistoryArchiveSource>();
    const issues: HistoryArchiveIssue[] = [];
    let cursor: string | null = null;
    do {
      const page: {cursor?: string} = cursor === null ? {} : {cursor};
      const response = await archive(id =>
        bridge.listProjectHistoryArchive(id, {...page, limit: SOURCES_PER_PAGE}),
      );
      if (!response.ok) return response.error.code;
      // Keyed by id, so a source that moves between pages during the listing appears once, in its
      // later version.
      for (const source of response.value.sources) sources.set(source.id, source);
      issues.push(...response.value.issues);
      cursor = response.value.nextCursor;
    } while (cursor !== null);
    // Updated only after the last page, so an interrupted listing does not mix into the known
    // sources. Entries that are no longer listed stay.
    for (const [id, source] of sources) latest.set(id, source);
    return {sources: [...sources.values()], issues};
  }

  async function listAll(): Promise<Listing> {
    let hasResolved = false;
    let restarts = 0;
    for (;;) {
      const outcome = await listOnce();
      if (typeof outcome !== "string") return outcome;
      // A refused request is answered with one forced lookup of the checkout; a second refusal
      // means the new id did not help. Stale codes are counted apart, with three restarts allowed
      // and the fourth failing.
      if (outcome === "INVALID_REQUEST") {
        if (hasResolved) throw new RunFailure("FOLDER_UNAVAILABLE");
        hasResolved = true;
        await resolveCheckout(true);
      } else if (!STALE_CODES.includes(outcome) || ++restarts > MAX_LISTING_RESTARTS) {
        const keepsChanging = outcome === "SOURCE_CHANGED" || outcome === "CURSOR_EXPIRED";
        throw new RunFailure(keepsChanging ? "CHANGED" : failureCodeFor(outcome));
      }
    }
  }

  /** The source as most recently listed. */
  const current = (source: HistoryArchiveSource) => latest.get(source.id) ?? source;

  // Does not retry: the failed answer goes back to the caller, which knows the position it was
  // reading from.
  const read = (source: HistoryArchiveSource, page: Omit<HistoryArchiveReadOptions, "source">) =>
    archive(id => bridge.readProjectHistoryArchive(id, {source: source.reference, ...page}));

  return {
    resolveCheckout,
    listAll,
    current,
    read,

    /** Lists again and finds the source, whose id changes if its file was moved. */
    async relist(source: HistoryArchiveSource): Promise<HistoryArchiveSource> {
      const {sources} = await listAll();
      const found =
        sources.find(({id}) => id === source.id) ?? sources.find(other => isSameSession(other, source));
      if (!found) throw new SourceFailure("CHANGED");
      return found;
    },

    /** Reads the first records, retrying once with a fresh listing. */
    async head(source: HistoryArchiveSource) {
      const response = await read(current(source), {limit: HEAD_RECORDS});
      if (response.ok) return response;
      // Either the checkout id or the listing is out of date. Both cases need the new listing
      // below, because current would otherwise return the old reference again.
      if (response.error.code === "INVALID_REQUEST") await resolveCheckout(true);
      else if (!STALE_CODES.includes(response.error.code)) return response;
      await listAll();
      return read(current(source), {limit: HEAD_RECORDS});
    },
  };
}

export type ArchiveAccess = ReturnType<typeof createArchiveAccess>;

function isSameSession(a: HistoryArchiveSource, b: HistoryArchiveSource): boolean {
  if (a.tool !== b.tool || a.sessionId !== b.sessionId || a.subagent !== b.subagent) return false;
  // Subagents must also share an agent id. Two missing ids do not count as equal, as that could
  // join unrelated subagents.
  return !a.subagent || (a.agent?.agentId !== undefined && a.agent.agentId === b.agent?.agentId);
}
