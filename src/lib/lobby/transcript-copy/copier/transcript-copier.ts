import type {DiscoveredCheckout} from "#shared/bridge/local-projects.ts";
import type {HistoryArchiveSource, TranscriptHints} from "#shared/bridge/transcripts.ts";
import type {ShellBridge} from "#src/lib/bridge.ts";
import {delay} from "#src/lib/delay.ts";
import type {HistoryArchiveBridge} from "#src/lib/lobby/local-import/import-bridge.ts";
import type {ApiRequest} from "#src/lib/service/api.ts";
import {
  type ImportedSourceEntry,
  importedSourceLookupSchema,
  importedSourcesPath,
  isAlreadyCopied,
  keyText,
  type TranscriptCapability,
} from "../transcript-protocol.ts";
import {
  CopyFailure,
  emptyTranscriptResult,
  RunFailure,
  SourceFailure,
  type TranscriptCopyResult,
  type TranscriptFailure,
  TranscriptStop,
} from "../transcript-result.ts";
import {createArchiveAccess, failureCodeFor} from "./archive-access.ts";
import {reassembleFragments} from "./record-fragments.ts";
import {createRetryingRequest} from "./retrying-request.ts";
import {createSourceRequests} from "./source-requests.ts";
import {copySource} from "./source-transfer.ts";
import {
  childLinkFromAgent,
  childLinkFromHead,
  groupTranscriptSources,
  type TranscriptChildLink,
  type TranscriptGroup,
  type TranscriptMember,
} from "./transcript-groups.ts";

export interface TranscriptCopyProgress {
  readonly done: number;
  readonly total: number;
}

export interface TranscriptCopyInput {
  readonly roomId: string;
  readonly checkoutPath: string;
  /** Looked up by path when absent or stale. */
  readonly checkoutId?: string;
  /** Whether the folder that was found at the path is the project's, and not one that replaced it. */
  readonly isLinked: (checkout: DiscoveredCheckout) => boolean;
  readonly bridge: HistoryArchiveBridge & Pick<ShellBridge, "readTranscriptHints">;
  /** Read through the bridge when absent. */
  readonly hints?: TranscriptHints;
  readonly api: ApiRequest;
  readonly capability: TranscriptCapability;
  readonly isSameAccount: () => boolean;
  /** Takes effect before the next request; the one in flight finishes. */
  readonly signal?: AbortSignal;
  readonly wait?: (ms: number) => Promise<void>;
  readonly onProgress?: (progress: TranscriptCopyProgress) => void;
  /** Not called for the failures of a whole run. */
  readonly onFailure?: (failure: TranscriptFailure) => void;
}

const noHints = (ledger: TranscriptHints["ledger"]): TranscriptHints => ({
  ledger,
  mirrors: [],
  codexTitles: {},
});

async function readHints({hints, bridge}: TranscriptCopyInput): Promise<TranscriptHints> {
  if (!hints && !bridge.readTranscriptHints) return noHints("absent");
  const found = hints ?? (await bridge.readTranscriptHints?.().catch(() => undefined));
  // The shell can be older or newer than the renderer.
  return Array.isArray(found?.mirrors) ? found : noHints("unreadable");
}

function failureOf(
  {main}: TranscriptGroup,
  {key}: TranscriptMember,
  {code, message}: CopyFailure,
): TranscriptFailure {
  const {tool, sessionId, agentId} = key;
  return {
    tool,
    sessionId,
    code,
    message,
    ...(agentId && {agentId}),
    ...(main.titleHint && {title: main.titleHint}),
  };
}

/** Sub-agents go first, so that a session is complete when it appears. */
const membersOf = ({main, children}: TranscriptGroup) => [...children, main];

/**
 * Copies the Codex and Claude Code sessions of one checkout into a project, one at a time, skipping what the service
 * already holds. Never rejects: every outcome is in the result.
 */
export async function runTranscriptCopy(input: TranscriptCopyInput): Promise<TranscriptCopyResult> {
  const {roomId, capability, isSameAccount, signal = new AbortController().signal, onProgress} = input;
  const checkStop = () => {
    if (signal.aborted || !isSameAccount()) throw new TranscriptStop();
  };
  // An abort ends the wait early; the check before the next request then stops the run.
  const {wait = ms => delay(ms, signal).catch(() => undefined)} = input;
  const archive = createArchiveAccess({...input, checkStop});
  const request = createRetryingRequest({...input, checkStop, wait});
  const result = emptyTranscriptResult();
  const stored = new Map<string, ImportedSourceEntry>();

  const isRejected = ({key}: TranscriptMember) => stored.get(keyText(key))?.state === "rejected";
  const needsCopy = (member: TranscriptMember) =>
    !isRejected(member) && !isAlreadyCopied(stored.get(keyText(member.key)), archive.current(member.source));

  function fail(failure: TranscriptFailure): void {
    result.failed.push(failure);
    try {
      input.onFailure?.(failure);
    } catch {
      // An observer must not end the run.
    }
  }

  /** Reads the heads of sub-agents that were listed without a link, and drops those that cannot be read. */
  async function childLinks(listed: readonly HistoryArchiveSource[]) {
    const sources = new Set(listed);
    const links = new Map<string, TranscriptChildLink | undefined>();
    for (const source of listed) {
      if (!source.subagent || childLinkFromAgent(source)) continue;
      const head = await archive.head(source);
      if (head.ok) {
        links.set(source.id, childLinkFromHead(source, reassembleFragments(head.value.records)));
        continue;
      }
      sources.delete(source);
      const {code, message} = new SourceFailure(failureCodeFor(head.error.code));
      if (head.error.code === "SOURCE_CHANGED") result.stillWriting++;
      else fail({tool: source.tool, sessionId: source.sessionId, code, message});
    }
    return {sources: [...sources], links};
  }

  async function findPendingGroups(): Promise<TranscriptGroup[]> {
    const hints = await readHints(input);
    if (hints.ledger === "unreadable") result.issues.push({tool: "codex", code: "UNREADABLE_SOURCE"});
    const listing = await archive.listAll();
    result.issues.push(...listing.issues);
    const {sources, links} = await childLinks(listing.sources);
    const {groups, ...skipped} = groupTranscriptSources(sources, hints, links);
    Object.assign(result.skipped, skipped);

    const lookup = importedSourceLookupSchema.parse(await request(importedSourcesPath(roomId)));
    for (const entry of lookup.sources) stored.set(keyText(entry.key), entry);

    const pending: TranscriptGroup[] = [];
    for (const group of groups) {
      result.skipped.rejected += membersOf(group).filter(isRejected).length;
      if (isRejected(group.main)) continue;
      if (membersOf(group).some(needsCopy)) pending.push(group);
      else result.skipped.alreadyCopied++;
    }
    return pending;
  }

  async function copyGroup(group: TranscriptGroup): Promise<void> {
    const earlierFailures = result.failed.length;
    for (const member of membersOf(group)) {
      if (!needsCopy(member)) continue;
      try {
        const requests = createSourceRequests(request, roomId, member);
        const outcome = await copySource({archive, requests, capability}, member);
        if (outcome === "rejected") throw new SourceFailure("REJECTED");
        if (outcome === "still-writing") result.stillWriting++;
      } catch (error) {
        if (!(error instanceof SourceFailure)) throw error;
        fail(failureOf(group, member, error));
      }
    }
    if (result.failed.length === earlierFailures) result.copied++;
  }

  let groups: readonly TranscriptGroup[] = [];
  let done = 0;
  try {
    groups = await findPendingGroups();
    result.total = groups.length;
    onProgress?.({done, total: groups.length});
    for (const group of groups) {
      await copyGroup(group);
      done++;
      onProgress?.({done, total: groups.length});
    }
  } catch (error) {
    if (error instanceof TranscriptStop) return {...result, stopped: true};
    const failure = error instanceof CopyFailure ? error : new RunFailure("SERVER");
    const unfinished = groups.slice(done).map(group => failureOf(group, group.main, failure));
    result.failed.push(
      ...(unfinished.length > 0 ? unfinished : [{code: failure.code, message: failure.message}]),
    );
  }
  return result;
}
