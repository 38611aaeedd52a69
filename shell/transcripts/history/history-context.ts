import {realpathSync} from "node:fs";
import type {AgentTool} from "#shared/bridge/transcripts.ts";
import {PROJECT_HISTORY_LIMITS} from "#shared/project-history.ts";
import {TOOL_NAMES} from "./history-text.ts";

/** Notices about content that a history read omitted. */
export const PROJECT_HISTORY_NOTICES = Object.freeze({
  deadline:
    "Reading conversation history took too long; the most recent sessions were imported and the rest were skipped.",
  threads: `Only the ${PROJECT_HISTORY_LIMITS.threads} most recent sessions were imported.`,
  messages: "Some older messages were left out to keep the import within its size limits.",
  bytes: "Some older sessions were left out to keep the import within its size limits.",
  rollouts: "Codex has more session files than can be reviewed in one import; only the newest were checked.",
  ledger:
    "Codex's import ledger could not be read, so Claude Code sessions mirrored into Codex may appear twice.",
  claudeUnavailable: "Claude Code sessions could not be listed for this checkout.",
  codexUnavailable: "Codex sessions could not be listed for this checkout.",
  corrupt: (tool: AgentTool) => `One ${TOOL_NAMES[tool]} session could not be read and was skipped.`,
});

/** A session file chosen for reading. */
export interface HistoryCandidate {
  readonly tool: AgentTool;
  readonly id: string;
  readonly path: string;
  /** Sort key across both tools. */
  readonly mtimeMs: number;
  /** The start time that a Codex session recorded, unvalidated. */
  readonly startedAt?: unknown;
}

/** State of one history read, shared by both tools' listings and parsers. */
export interface HistoryReadContext {
  /** The canonical folder. */
  readonly checkout: string;
  readonly codexHome: string;
  readonly claudeConfigDir: string;
  readonly now: () => number;
  /** Whether the deadline has passed. */
  readonly expired: () => boolean;
  readonly notice: (text: string) => void;
  /** Adds a notice that content was omitted. */
  readonly truncate: (text: string) => void;
  /** Ids of Codex sessions imported from Claude Code. */
  ledger: ReadonlySet<string>;
  /** Custom Codex session titles by id. */
  sessionIndex: ReadonlyMap<string, string>;
  /** Resolves symlinks in a recorded path; returns null if it cannot be resolved. */
  readonly realpath: (path: unknown) => string | null;
}

export interface HistoryRequest {
  readonly checkout: string;
  readonly codexHome: string;
  readonly claudeConfigDir: string;
  /** Measured on the reader's clock. */
  readonly startedAt: number;
  readonly deadlineMs: number;
}

const MAX_RESOLVED = 10_000;

export function createHistoryContext(
  {checkout, codexHome, claudeConfigDir, startedAt, deadlineMs}: HistoryRequest,
  now: () => number,
) {
  const notices = new Set<string>();
  const resolved = new Map<string, string | null>();
  let truncated = false;
  const context: HistoryReadContext = {
    checkout,
    codexHome: realpathOr(codexHome, codexHome),
    claudeConfigDir: realpathOr(claudeConfigDir, claudeConfigDir),
    now,
    expired: () => now() > startedAt + deadlineMs,
    notice: text => void notices.add(text),
    truncate(text) {
      notices.add(text);
      truncated = true;
    },
    ledger: new Set(),
    sessionIndex: new Map(),
    realpath(path) {
      if (typeof path !== "string" || path === "") return null;
      const known = resolved.get(path);
      if (known !== undefined) return known;
      const result = realpathOr(path, null);
      if (resolved.size === MAX_RESOLVED) resolved.clear();
      resolved.set(path, result);
      return result;
    },
  };
  return {context, outcome: () => ({notices: [...notices], truncated})};
}

function realpathOr<Other>(path: string, other: Other): string | Other {
  try {
    return realpathSync.native(path);
  } catch {
    return other;
  }
}
