import type {HistoryArchiveAgentLink, HistoryArchiveJournalEntry} from "#shared/bridge/transcripts.ts";
import {decodeStrictUtf8} from "#shared/bytes/strict-text.ts";
import {redactSecrets, stripControl} from "#shared/project-history.ts";
import {isWholeNumber, matches} from "#shared/service/fields.ts";
import {UUID} from "#shared/service/ids.ts";
import {isRow, type JsonRow, parseRow} from "../json-rows.ts";
import {readBytes, withFile} from "./archive-files.ts";
import type {SourceReference} from "./archive-tokens.ts";

/** Links are display-only: unreadable data leaves fields out and never fails a listing. */

const AGENT_META_BYTES = 16_384;
const JOURNAL_BYTES = 1_048_576;
const MAX_DEPTH = 16;
const AGENT_ID = /^[A-Za-z0-9_-]{1,64}$/;
const TOOL_USE_ID = /^[A-Za-z0-9_.:-]{1,128}$/;

/** The state of each agent of a workflow run. */
export type WorkflowJournal = ReadonlyMap<string, HistoryArchiveJournalEntry>;

/** Returns the parent link of a Codex session, or undefined if it names no other session as its parent. */
export function codexAgentLink(payload: JsonRow): HistoryArchiveAgentLink | undefined {
  const spawn = spawnOf(payload);
  const parentSessionId = [payload.parent_thread_id, spawn.parent_thread_id].find(isUuid);
  if (parentSessionId === undefined || parentSessionId === payload.id) return undefined;
  const ordinal = payload.subagent_history_start_ordinal;
  return linkOf({
    parentSessionId,
    agentId: String(payload.id),
    name: linkText(payload.agent_nickname ?? spawn.agent_nickname, 64),
    kind: linkText(payload.agent_role ?? spawn.agent_role, 64),
    path: linkText(payload.agent_path ?? spawn.agent_path, 200),
    depth: linkDepth(spawn.depth),
    ownHistoryStartLine: isWholeNumber(ordinal, 1, Number.MAX_SAFE_INTEGER - 1) ? ordinal + 1 : undefined,
  });
}

/** Omits empty fields. */
function linkOf(fields: HistoryArchiveAgentLink): HistoryArchiveAgentLink {
  return Object.fromEntries(Object.entries(fields).filter(([, value]) => value !== undefined));
}

function spawnOf({source}: JsonRow): JsonRow {
  const subagent = isRow(source) ? source.subagent : undefined;
  const spawn = isRow(subagent) ? subagent.thread_spawn : undefined;
  return isRow(spawn) ? spawn : {};
}

/** Derives a Claude Code sub-agent's link from its transcript's path and sibling files. */
export function claudeAgentLink({
  file,
  sessionId,
  agentId,
  workflowId,
  journal,
}: {
  readonly file: string;
  readonly sessionId: string;
  readonly agentId: string;
  readonly workflowId: string | undefined;
  readonly journal: WorkflowJournal | undefined;
}): HistoryArchiveAgentLink | undefined {
  if (!AGENT_ID.test(agentId)) return undefined;
  const meta = claudeAgentMeta(file.replace(/\.jsonl$/, ".meta.json"));
  return linkOf({parentSessionId: sessionId, agentId, ...meta, workflowId, journal: journal?.get(agentId)});
}

function claudeAgentMeta(file: string): HistoryArchiveAgentLink {
  const bytes = readSmallFile(file, AGENT_META_BYTES);
  const meta = bytes && parseRow(decodeStrictUtf8(bytes) ?? "");
  if (!meta) return {};
  const {toolUseId, parentAgentId} = meta;
  return {
    name: linkText(meta.description, 120),
    kind: linkText(meta.agentType, 64),
    launchToolUseId: matches(toolUseId, TOOL_USE_ID) ? toolUseId : undefined,
    parentAgentId: matches(parentAgentId, AGENT_ID) ? parentAgentId : undefined,
    depth: linkDepth(meta.spawnDepth),
  };
}

/** Reads the agent states from a workflow run's journal, ignoring results, and reports the bytes read. */
export function workflowJournal(file: string): {
  readonly journal?: WorkflowJournal;
  readonly bytes: number;
} {
  const bytes = readSmallFile(file, JOURNAL_BYTES);
  if (bytes === undefined) return {bytes: 0};
  const journal = new Map<string, HistoryArchiveJournalEntry>();
  for (let start = 0; start < bytes.length; ) {
    const lineFeed = bytes.indexOf(0x0a, start);
    const end = lineFeed === -1 ? bytes.length : lineFeed;
    const row = parseRow(decodeStrictUtf8(bytes.subarray(start, end)) ?? "");
    start = end + 1;
    if (typeof row?.agentId !== "string") continue;
    const label = linkText(row.label, 120);
    const phase = linkText(row.phase, 64);
    journal.set(row.agentId, {
      ...journal.get(row.agentId),
      status: row.type === "result" ? "complete" : row.type === "failed" ? "error" : "unknown",
      ...(label && {label}),
      ...(phase && {phase}),
    });
  }
  return {journal, bytes: bytes.length};
}

/** Reads a file of at most `max` bytes; returns undefined if it is larger, unreadable or changes during the read. */
function readSmallFile(file: string, max: number): Buffer | undefined {
  try {
    return withFile(file, undefined, (descriptor, {size}) =>
      size <= max ? readBytes(descriptor, 0, size) : undefined,
    );
  } catch {
    return undefined;
  }
}

/** Whether a row with another session's id starts the parent history that a forked session repeats before its own. */
export function inheritedParentMeta(
  payload: JsonRow,
  {tool, subagent, inherited}: Pick<SourceReference, "tool" | "subagent" | "inherited">,
  line: number,
): boolean {
  if (tool !== "codex" || !subagent || inherited === undefined) return false;
  return isUuid(inherited.parent) && inherited.parent === payload.id && line >= 2 && line < inherited.end;
}

/** Returns sanitised display text of at most `max` code points, or undefined if nothing remains. */
export function linkText(value: unknown, max: number): string | undefined {
  if (typeof value !== "string") return undefined;
  const text = redactSecrets(stripControl(value).replace(/\s+/g, " ").trim());
  // A code point is at most two code units.
  const characters = Array.from(text.slice(0, 2 * max)).slice(0, max);
  return characters.join("").trim() || undefined;
}

const linkDepth = (value: unknown) => (isWholeNumber(value, 1, MAX_DEPTH) ? value : undefined);

const isUuid = (value: unknown): value is string => matches(value, UUID);
