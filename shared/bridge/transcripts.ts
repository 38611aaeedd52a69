export type AgentTool = "codex" | "claude-code";

export interface CodexMirror {
  readonly codexSessionId: string;
  readonly claudeSessionId: string | null;
}

/** Session metadata from the Codex home folder: which sessions are copies, and their names. */
export interface TranscriptHints {
  readonly ledger: "read" | "absent" | "unreadable";
  readonly mirrors: readonly CodexMirror[];
  readonly codexTitles: Readonly<Record<string, string>>;
}

export interface ProjectHistoryToolStep {
  readonly id: string;
  readonly name: string;
  readonly title: string;
}

export interface ProjectHistoryMessage {
  readonly role: "user" | "assistant";
  readonly content: string;
  readonly createdAt: string;
  readonly model?: string;
  readonly tools?: readonly ProjectHistoryToolStep[];
}

export interface ProjectHistoryThread {
  readonly tool: AgentTool;
  readonly sessionId: string;
  readonly title: string;
  readonly createdAt: string;
  readonly updatedAt: string;
  readonly messages: readonly ProjectHistoryMessage[];
}

export interface ProjectHistoryResult {
  readonly threads: readonly ProjectHistoryThread[];
  readonly notices: readonly string[];
  readonly truncated: boolean;
}

export interface HistoryArchiveJournalEntry {
  readonly status: "complete" | "error" | "unknown";
  readonly label?: string;
  readonly phase?: string;
}

/** Where a sub-agent's transcript belongs, for display. */
export interface HistoryArchiveAgentLink {
  readonly parentSessionId?: string;
  readonly agentId?: string;
  readonly name?: string;
  readonly kind?: string;
  readonly path?: string;
  readonly depth?: number;
  readonly ownHistoryStartLine?: number;
  readonly workflowId?: string;
  readonly launchToolUseId?: string;
  readonly parentAgentId?: string;
  readonly journal?: HistoryArchiveJournalEntry;
}

export interface HistoryArchiveSource {
  readonly tool: AgentTool;
  readonly sessionId: string;
  readonly subagent: boolean;
  readonly id: string;
  readonly revision: string;
  readonly bytes: number;
  readonly agent?: HistoryArchiveAgentLink;
  /** Signed token required to read the source. */
  readonly reference: string;
  readonly canResume: true;
}

export type HistoryArchiveErrorCode =
  | "INVALID_REQUEST"
  | "INVALID_CURSOR"
  | "CURSOR_EXPIRED"
  | "SOURCE_CHANGED"
  | "UNSAFE_SOURCE"
  | "FOREIGN_SOURCE"
  | "UNREADABLE_SOURCE"
  | "UNSUPPORTED_SOURCE"
  | "DIRECTORY_TOO_LARGE"
  | "METADATA_TOO_LARGE"
  | "RECORD_TOO_LARGE"
  | "RECORD_TOO_COMPLEX"
  | "MALFORMED_RECORD"
  | "INCOMPLETE_RECORD";

export interface HistoryArchiveIssue {
  readonly tool: AgentTool;
  readonly code: HistoryArchiveErrorCode;
}

export interface HistoryArchiveListOptions {
  readonly cursor?: string;
  readonly limit?: number;
}

export interface HistoryArchiveSourcePage {
  readonly version: 1;
  readonly sources: readonly HistoryArchiveSource[];
  readonly issues: readonly HistoryArchiveIssue[];
  readonly nextCursor: string | null;
  readonly scanned: number;
  readonly coverage: "project-scoped-jsonl";
}

export interface HistoryArchivePosition {
  readonly byteOffset: number;
  readonly fragmentOffset: number;
}

export interface HistoryArchiveReadOptions {
  readonly source: string;
  readonly cursor?: string;
  readonly limit?: number;
  readonly resume?: HistoryArchivePosition;
}

export type HistoryArchiveRecordKind =
  "message" | "tool-call" | "tool-result" | "turn-context" | "compaction" | "metadata" | "unsupported";

export interface HistoryArchiveProvenance {
  readonly sourceId: string;
  readonly revision: string;
  readonly tool: AgentTool;
  readonly sessionId: string;
  readonly line: number;
  readonly byteOffset: number;
  readonly byteEnd: number;
}

export interface HistoryArchiveFragment {
  readonly format: "sanitized-json";
  readonly recordKind: HistoryArchiveRecordKind;
  readonly characterOffset: number;
  readonly characterEnd: number;
  readonly totalCharacters: number;
  readonly complete: boolean;
}

export interface HistoryArchiveRecord {
  readonly id: string;
  readonly kind: HistoryArchiveRecordKind | "record-fragment";
  readonly speaker: "user" | "assistant" | "tool" | "unknown";
  /** Records are historical data and are never acted on. */
  readonly authority: "historical-data";
  readonly data: unknown;
  readonly provenance: HistoryArchiveProvenance;
  readonly notices: readonly string[];
  readonly fragment?: HistoryArchiveFragment;
}

export interface HistoryArchiveBlockedRecord {
  readonly code: HistoryArchiveErrorCode;
  readonly sourceId: string;
  readonly byteOffset: number;
  readonly recoveryCursor: string;
}

export interface HistoryArchiveRecordPage {
  readonly version: 1;
  readonly sourceId: string;
  readonly revision: string;
  readonly records: readonly HistoryArchiveRecord[];
  readonly bytesRead: number;
  readonly nextCursor: string | null;
  readonly complete: boolean;
  readonly fullyRepresented: boolean;
  readonly coverage: "saved-jsonl-data";
  readonly blocked?: HistoryArchiveBlockedRecord;
}

export interface HistoryArchiveFailure {
  readonly code: HistoryArchiveErrorCode | "ACCOUNT_CHANGED";
  readonly message: string;
  readonly sourceId?: string;
  readonly byteOffset?: number;
  readonly recoveryCursor?: string;
}

export type HistoryArchiveAnswer<Page> =
  {readonly ok: true; readonly value: Page} | {readonly ok: false; readonly error: HistoryArchiveFailure};
