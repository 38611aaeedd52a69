/*
 * Finds the Codex sessions that belong to one checkout and supplies what is needed to title and
 * filter them. codexCandidates walks the dated folders from newest to oldest, reads just the head
 * of each rollout and stops at the first limit it meets. The ledger must already be in the context
 * by then, because readCandidate uses it to leave out copies imported from Claude Code. A rollout
 * that can't be read is skipped, while an unreadable ledger is reported.
 */
import {type Dirent, lstatSync, readdirSync, realpathSync} from "node:fs";
import {join} from "node:path";
import {PROJECT_HISTORY_LIMITS} from "#shared/project-history.ts";
import {textOf} from "#shared/service/fields.ts";
import {UUID} from "#shared/service/ids.ts";
import {isRow, type JsonRow, objectsIn, parseRow} from "../json-rows.ts";
import {readHead, readWhole, streamLines, tryLstat} from "../session-file-reads.ts";
import {LEDGER_FILE, SESSION_INDEX_FILE} from "../transcript-hints.ts";
import {type HistoryCandidate, type HistoryReadContext, PROJECT_HISTORY_NOTICES} from "./history-context.ts";
import {clean, ID_CHARS, oneLine, TITLE_CHARS} from "./history-text.ts";

/**
 * The limits are 256 KiB for a rollout's head, 8 MiB for the ledger, and 16 MiB for the whole
 * index with 64 KiB for one line.
 */
const HEAD_BYTES = 262_144;
const LEDGER_BYTES = 8_388_608;
const INDEX_BUDGET_BYTES = 16_777_216;
const INDEX_LINE_BYTES = 65_536;
const MAX_ROLLOUT_FILES = 2_000;

/** Returns the ids of Codex sessions imported from Claude Code. */
export function readCodexLedger(codexHome: string, {notice}: HistoryReadContext): ReadonlySet<string> {
  const file = join(codexHome, LEDGER_FILE);
  const copies = new Set<string>();
  // A missing ledger is normal and gives no notice; only one that exists but can't be read does.
  if (tryLstat(file) === undefined) return copies;
  try {
    for (const record of objectsIn(readWhole(file, LEDGER_BYTES))) {
      const id = textOf(record, "imported_thread_id");
      if (id !== undefined) copies.add(id);
    }
  } catch {
    notice(PROJECT_HISTORY_NOTICES.ledger);
  }
  return copies;
}

/** Reads custom session titles. Sessions not found in the index fall back to their first prompt. */
export function readCodexSessionIndex(codexHome: string): ReadonlyMap<string, string> {
  const names = new Map<string, string>();
  const onLine = (line: string) => {
    const {id, thread_name: name} = parseRow(line) ?? {};
    // A later line for the same id replaces the earlier title, but a blank name is ignored and
    // doesn't clear it.
    if (typeof id === "string" && typeof name === "string" && name.trim())
      names.set(id, oneLine(name, TITLE_CHARS));
  };
  try {
    streamLines(join(codexHome, SESSION_INDEX_FILE), onLine, {
      maxLineBytes: INDEX_LINE_BYTES,
      budget: INDEX_BUDGET_BYTES,
    });
  } catch {
    // Keep the titles read so far.
  }
  return names;
}

/** Lists the checkout's sessions, newest first, excluding imported copies and sub-agents. */
export function codexCandidates(context: HistoryReadContext): readonly HistoryCandidate[] {
  // A Map keeps insertion order, so the result stays newest first while repeated ids are filtered
  // out.
  const candidates = new Map<string, HistoryCandidate>();
  let examined = 0;
  // Folders are listed lazily, so leaving the loop also saves reading the older ones.
  for (const path of rolloutFiles(join(context.codexHome, "sessions"))) {
    // One extra candidate is kept to detect truncation.
    if (candidates.size > PROJECT_HISTORY_LIMITS.threads) break;
    // Candidates found before the deadline are still returned, with the result marked as
    // truncated.
    if (context.expired()) {
      context.truncate(PROJECT_HISTORY_NOTICES.deadline);
      break;
    }
    examined++;
    // Counts files of other checkouts too. Exactly 2,000 files pass without a notice; the 2,001st
    // triggers it and isn't read.
    if (examined > MAX_ROLLOUT_FILES) {
      context.truncate(PROJECT_HISTORY_NOTICES.rollouts);
      break;
    }
    const candidate = readCandidate(path, context);
    // The first file seen for an id is the newest, so older duplicates are ignored.
    if (candidate && !candidates.has(candidate.id)) candidates.set(candidate.id, candidate);
  }
  return [...candidates.values()];
}

/** Yields rollout files newest first, by date folder and file name. */
function* rolloutFiles(sessions: string): Generator<string> {
  if (!isUnlinkedFolder(sessions)) return;
  // The fixed digit counts make name order equal to date order; a month folder named "3" is not
  // visited.
  for (const year of foldersIn(sessions, /^\d{4}$/))
    for (const month of foldersIn(year, /^\d{2}$/))
      for (const day of foldersIn(month, /^\d{2}$/))
        yield* entriesIn(day, entry => entry.isFile() && /^rollout-.*\.jsonl$/s.test(entry.name));
}

function isUnlinkedFolder(path: string): boolean {
  try {
    // The resolved path equals the given one only if no part of it is a symlink. A missing folder
    // makes the call throw and counts as a refusal.
    return realpathSync.native(path) === path && lstatSync(path).isDirectory();
  } catch {
    return false;
  }
}

const foldersIn = (folder: string, name: RegExp) =>
  entriesIn(folder, entry => entry.isDirectory() && name.test(entry.name));

function entriesIn(folder: string, accept: (entry: Dirent) => boolean): readonly string[] {
  // Directory entries describe a link itself, not its target, so symlinked folders and files fail
  // the type checks of the callers.
  const names = readdirSync(folder, {withFileTypes: true})
    .filter(accept)
    .map(({name}) => name);
  return names
    .sort()
    .reverse()
    .map(name => join(folder, name));
}

/** Identifies a session from its first line; returns undefined unless it is one of the checkout's own. */
function readCandidate(path: string, context: HistoryReadContext): HistoryCandidate | undefined {
  try {
    const {line, mtimeMs} = readHead(path, HEAD_BYTES);
    const {type, payload} = parseRow(line ?? "") ?? {};
    if (type !== "session_meta" || !isRow(payload)) return undefined;
    // The folder must resolve to the checkout itself, so a session started in a subfolder is not
    // included.
    if (context.realpath(payload.cwd) !== context.checkout || subagentThread(payload)) return undefined;
    const id = sessionIdOf(payload, path);
    if (id === undefined || context.ledger.has(id)) return undefined;
    // The start time is passed on unchecked; readCodexRollout falls back to the file time if it is
    // unusable.
    return {tool: "codex", id, path, mtimeMs, startedAt: payload.timestamp};
  } catch {
    // One damaged or vanished file must not end the whole listing.
    return undefined;
  }
}

function sessionIdOf({id}: JsonRow, path: string): string | undefined {
  if (typeof id === "string" && id.trim()) return clean(id, ID_CHARS);
  // Takes the 36 characters before ".jsonl", the length of a UUID. The check below rejects names
  // that end in something else.
  const named = path.slice(-".jsonl".length - 36, -".jsonl".length);
  return UUID.test(named) ? named : undefined;
}

/** Whether a session was started by another one. */
export function subagentThread({parent_thread_id: parent, source, thread_source: kind}: JsonRow): boolean {
  // A null parent means there is none. A source given as text is ordinary, while a structured one
  // marks a session started by another.
  const isStarted =
    (parent !== undefined && parent !== null) || (source !== undefined && typeof source !== "string");
  // The kind can be the plain word "subagent", an object with that key, or an object whose type is
  // that word.
  return (
    isStarted || kind === "subagent" || (isRow(kind) && ("subagent" in kind || kind.type === "subagent"))
  );
}
