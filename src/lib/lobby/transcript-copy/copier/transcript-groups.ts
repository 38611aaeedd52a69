/*
 * Sorts a flat listing of archive sources into main sessions with their sub-agents, and counts
 * what is left out. A sub-agent's link comes from its listing entry or, if that has none, from its
 * first records; both ways go through the same id checks. Grouping needs two rounds, since a
 * sub-agent can only be attached once all main sessions are known.
 */
import type {
  AgentTool,
  HistoryArchiveRecord,
  HistoryArchiveSource,
  TranscriptHints,
} from "#shared/bridge/transcripts.ts";
import {fieldOf, textOf} from "#shared/service/fields.ts";
import {compareText} from "#src/lib/text/compare-text.ts";
import {type ImportedSourceKey, importedSourceKey, keyText} from "../transcript-protocol.ts";

const MAX_TITLE_LENGTH = 80;

/** Attaches a sub-agent's source to its parent session. */
export interface TranscriptChildLink {
  readonly tool: AgentTool;
  readonly childId: string;
  readonly parentSessionId: string;
  /** In a forked Codex session, the lines from 2 up to this one are a copy of the parent's history. */
  readonly ownHistoryStartLine?: number;
}

export interface TranscriptMember {
  readonly source: HistoryArchiveSource;
  /**
   * Identifies the source at the service. A main session has an empty agent id, which is how a
   * sub-agent's key leads to its parent.
   */
  readonly key: ImportedSourceKey;
  readonly titleHint?: string;
  /** The first line after the inherited history, if there is any. */
  readonly inheritedEnd?: number;
}

export interface TranscriptGroup {
  readonly main: TranscriptMember;
  readonly children: TranscriptMember[];
}

/**
 * Accepts 1 to 200 characters, none of them a control character.
 */
const isPlainId = (value: unknown): value is string =>
  typeof value === "string" && /^\P{Control}{1,200}$/u.test(value);

function childLink(
  tool: AgentTool,
  childId: unknown,
  parentSessionId: unknown,
  line?: number,
): TranscriptChildLink | undefined {
  if (!isPlainId(childId) || !isPlainId(parentSessionId)) return undefined;
  // A start line that is missing, fractional or below 2 is dropped, but the link itself is kept.
  const hasLine = line !== undefined && Number.isSafeInteger(line) && line >= 2;
  return {tool, childId, parentSessionId, ...(hasLine && {ownHistoryStartLine: line})};
}

export function childLinkFromAgent({
  tool,
  subagent,
  agent,
}: HistoryArchiveSource): TranscriptChildLink | undefined {
  return subagent
    ? childLink(tool, agent?.agentId, agent?.parentSessionId, agent?.ownHistoryStartLine)
    : undefined;
}

/** Derives the link from a source's first records, for listings that have none. */
export function childLinkFromHead(
  {tool, sessionId}: HistoryArchiveSource,
  records: readonly HistoryArchiveRecord[],
): TranscriptChildLink | undefined {
  const rows = records.map(({data}) => data);
  if (tool === "claude-code") {
    const row = rows.find(data => textOf(data, "agentId") !== undefined);
    // A row that names an agent is not enough: without the side-chain flag the source gets no
    // link.
    if (fieldOf(row, "isSidechain") !== true) return undefined;
    return childLink(tool, fieldOf(row, "agentId"), sessionId || fieldOf(row, "sessionId"));
  }
  const payload = fieldOf(
    rows.find(data => fieldOf(data, "type") === "session_meta"),
    "payload",
  );
  const spawn = ["source", "subagent", "thread_spawn"].reduce(fieldOf, payload);
  const ordinal = fieldOf(payload, "subagent_history_start_ordinal");
  return childLink(
    tool,
    fieldOf(payload, "id"),
    fieldOf(payload, "parent_thread_id") ?? fieldOf(spawn, "parent_thread_id"),
    typeof ordinal === "number" ? ordinal + 1 : undefined,
  );
}

function cleanTitleHint(title: string | undefined): string | undefined {
  const line = (title ?? "").replace(/\s+/g, " ").trim();
  // Cuts by code point, so that no surrogate pair is split, and trims again because the cut can
  // leave a space at the end. An empty title becomes undefined.
  return [...line].slice(0, MAX_TITLE_LENGTH).join("").trim() || undefined;
}

/** Groups each main session with its sub-agents, largest first. `links` is keyed by source id. */
export function groupTranscriptSources(
  sources: readonly HistoryArchiveSource[],
  hints: TranscriptHints,
  links: ReadonlyMap<string, TranscriptChildLink | undefined>,
): {readonly groups: TranscriptGroup[]; readonly mirrored: number; readonly outOfScope: number} {
  const mirrors = new Set(hints.mirrors.map(({codexSessionId}) => codexSessionId));
  const byKey = new Map<string, TranscriptGroup>();
  let mirrored = 0;
  let outOfScope = 0;

  for (const source of sources.filter(({subagent}) => !subagent)) {
    const key = importedSourceKey(source.tool, source.sessionId);
    const isCodex = source.tool === "codex";
    if (!key) outOfScope++;
    else if (isCodex && mirrors.has(source.sessionId)) mirrored++;
    else {
      const duplicate = byKey.get(keyText(key));
      // One of two sources with the same key is always left out, whichever is kept. The larger
      // wins, and the first one listed wins a tie. Replacing an entry loses no children, as none
      // are attached until the next loop.
      if (duplicate) outOfScope++;
      if (duplicate && duplicate.main.source.bytes >= source.bytes) continue;
      const titleHint = isCodex ? cleanTitleHint(textOf(hints.codexTitles, source.sessionId)) : undefined;
      byKey.set(keyText(key), {main: {source, key, titleHint}, children: []});
    }
  }

  for (const source of sources.filter(({subagent}) => subagent)) {
    // A link read from the first records takes precedence over the one in the listing.
    const link = links.get(source.id) ?? childLinkFromAgent(source);
    const key =
      link?.tool === source.tool && importedSourceKey(link.tool, link.parentSessionId, link.childId);
    const group = key && byKey.get(keyText({...key, agentId: ""}));
    // Leaves out a sub-agent without a valid link, one whose parent is not among the kept main
    // sessions, and any repeat of an agent id already in the group.
    if (!key || !group || group.children.some(child => child.key.agentId === key.agentId)) {
      outOfScope++;
      continue;
    }
    const line = link.ownHistoryStartLine ?? 0;
    group.children.push({source, key, inheritedEnd: source.tool === "codex" && line >= 3 ? line : undefined});
  }

  // Equal sizes are ordered by key, so the result does not depend on the order of the listing.
  const groups = [...byKey.values()].sort(
    ({main: a}, {main: b}) => b.source.bytes - a.source.bytes || compareText(keyText(a.key), keyText(b.key)),
  );
  for (const {children} of groups) children.sort((a, b) => compareText(a.key.agentId, b.key.agentId));
  // The caller merges everything except the groups into its skipped counts, so the names of these
  // two counters matter.
  return {groups, mirrored, outOfScope};
}
