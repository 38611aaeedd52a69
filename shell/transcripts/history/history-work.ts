/*
 * Collects the session files of both tools, parses the newest ones and trims the result to the
 * limits on threads, messages and size. One shared context carries the clock, the Codex lookups
 * and the notices through listing and parsing, so the outcome is taken last. Failures stay local:
 * a tool that cannot be listed or a session that cannot be parsed costs a notice, and the rest is
 * still returned.
 */
import type {ProjectHistoryResult, ProjectHistoryThread} from "#shared/bridge/transcripts.ts";
import {PROJECT_HISTORY_LIMITS} from "#shared/project-history.ts";
import {claudeCandidates, readClaudeSession} from "./claude-session-parser.ts";
import {readCodexRollout} from "./codex-rollout-parser.ts";
import {codexCandidates, readCodexLedger, readCodexSessionIndex} from "./codex-session-listing.ts";
import {
  createHistoryContext,
  type HistoryCandidate,
  type HistoryReadContext,
  type HistoryRequest,
  PROJECT_HISTORY_NOTICES,
} from "./history-context.ts";

/** Reads conversations synchronously; a call may block until its deadline. */
export interface HistoryWork {
  readHistory(request: HistoryRequest): ProjectHistoryResult;
}

const PARSERS = {"claude-code": readClaudeSession, codex: readCodexRollout};

/** Reads a checkout's conversations, newest first, within the limits and the deadline. */
export function readHistory(
  request: HistoryRequest,
  now = clockFrom(request.startedAt),
): ProjectHistoryResult {
  const {context, outcome} = createHistoryContext(request, now);
  // Sorting comes before reading, so that the limits and the deadline cost the oldest sessions.
  const candidates = findCandidates(context).sort((a, b) => b.mtimeMs - a.mtimeMs);
  const threads = readThreads(candidates, context);
  // Recorded message times can be later than the file time, so the order is settled again. ISO
  // strings in UTC compare chronologically.
  threads.sort((a, b) => (a.updatedAt < b.updatedAt ? 1 : a.updatedAt > b.updatedAt ? -1 : 0));
  return {threads, ...outcome()};
}

/** Continues the caller's clock using this thread's elapsed time. */
function clockFrom(startedAt: number): () => number {
  // With `startedAt` 1500 and a local clock of 1000, `ahead` is 500, and a local 1200 reads as
  // 1700. The first reading is about `startedAt`, so time spent starting the thread does not use
  // up the budget.
  const ahead = startedAt - Date.now();
  return () => Date.now() + ahead;
}

function findCandidates(context: HistoryReadContext): HistoryCandidate[] {
  const candidates: HistoryCandidate[] = [];
  try {
    candidates.push(...claudeCandidates(context));
  } catch {
    context.notice(PROJECT_HISTORY_NOTICES.claudeUnavailable);
  }
  if (context.expired()) return candidates;
  try {
    // Both lookups are empty until set here, so they must be filled before the Codex listing and
    // the parsers run. If any of the three calls throws, no Codex candidate is added, but Claude
    // Code's remain.
    context.ledger = readCodexLedger(context.codexHome, context);
    context.sessionIndex = readCodexSessionIndex(context.codexHome);
    candidates.push(...codexCandidates(context));
  } catch {
    context.notice(PROJECT_HISTORY_NOTICES.codexUnavailable);
  }
  return candidates;
}

function readThreads(
  candidates: readonly HistoryCandidate[],
  context: HistoryReadContext,
): ProjectHistoryThread[] {
  const {notice, truncate, expired} = context;
  const limits = PROJECT_HISTORY_LIMITS;
  if (candidates.length > limits.threads) truncate(PROJECT_HISTORY_NOTICES.threads);
  const threads: ProjectHistoryThread[] = [];
  let messageCount = 0;
  let totalBytes = 0;
  for (const candidate of candidates.slice(0, limits.threads)) {
    if (expired()) {
      truncate(PROJECT_HISTORY_NOTICES.deadline);
      break;
    }
    let thread: ProjectHistoryThread;
    try {
      thread = PARSERS[candidate.tool](candidate, context);
    } catch {
      notice(PROJECT_HISTORY_NOTICES.corrupt(candidate.tool));
      continue;
    }
    // The parser may have stopped early. What it returned is still kept, and the check at the top
    // of the loop ends the read.
    if (expired()) truncate(PROJECT_HISTORY_NOTICES.deadline);
    if (thread.messages.length === 0) continue;
    const room = limits.messages - messageCount;
    // At least 1, because `slice(-0)` would return the whole array. With a room of 50 and a higher
    // thread limit, the last 50 messages stay.
    const messages = thread.messages.slice(-Math.min(limits.messagesPerThread, Math.max(room, 1)));
    if (room === 0 || messages.length < thread.messages.length) truncate(PROJECT_HISTORY_NOTICES.messages);
    if (room === 0) break;
    const fitted = fitSize({...thread, messages}, limits.totalBytes - totalBytes);
    if (fitted === undefined || fitted.thread.messages.length < messages.length)
      truncate(PROJECT_HISTORY_NOTICES.bytes);
    // Stops instead of trying older, smaller sessions, so no session is kept after a newer one was
    // left out for size.
    if (fitted === undefined) break;
    threads.push(fitted.thread);
    messageCount += fitted.thread.messages.length;
    totalBytes += fitted.size;
  }
  return threads;
}

/**
 * Drops a thread's oldest messages until its JSON fits, and returns it with that size, or undefined if not even the
 * last message fits. Each message is serialised once.
 */
function fitSize(
  thread: ProjectHistoryThread,
  room: number,
): {readonly thread: ProjectHistoryThread; readonly size: number} | undefined {
  // Every message is counted with a comma, one too many, which `frame` takes back. A 100-character
  // frame with messages of 40 and 50 gives 99 + 41 + 51 = 191. This needs at least one message;
  // the caller skips empty threads.
  const sizes = thread.messages.map(message => JSON.stringify(message).length + ",".length);
  const frame = JSON.stringify({...thread, messages: []}).length - ",".length;
  let size = sizes.reduce((sum, each) => sum + each, frame);
  let dropped = 0;
  // In that example a room of 150 drops the first message and fits exactly. A room of 149 stops at
  // the last message and returns undefined.
  while (size > room && dropped < sizes.length - 1) {
    size -= sizes[dropped] ?? 0;
    dropped++;
  }
  if (size > room) return undefined;
  const messages = thread.messages.slice(dropped);
  // The start time follows the first kept message, also when the caller had already cut the list.
  // The size stays right as long as both times are equally long.
  return {thread: {...thread, messages, createdAt: messages[0]?.createdAt ?? thread.createdAt}, size};
}
