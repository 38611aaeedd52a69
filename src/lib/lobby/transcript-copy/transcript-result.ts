import type {AgentTool, HistoryArchiveIssue} from "#shared/bridge/transcripts.ts";

export const FAILURE_MESSAGES = {
  UNREADABLE: "unreadable",
  UNSAFE: "not safe to read",
  FOREIGN: "from another folder",
  UNSUPPORTED: "unsupported format",
  REJECTED: "contains a private key",
  TOO_LARGE: "too large",
  CHANGED: "changed while copying",
  NETWORK: "server unreachable",
  SERVER: "server error",
  FOLDER_UNAVAILABLE: "the folder is no longer available on this Mac",
} as const;

export type TranscriptFailureCode = keyof typeof FAILURE_MESSAGES;

/** A failure before any session was chosen has only a code and a message. */
export interface TranscriptFailure {
  readonly code: TranscriptFailureCode;
  readonly message: string;
  readonly tool?: AgentTool;
  readonly sessionId?: string;
  readonly agentId?: string;
  readonly title?: string;
}

/** Counts are of groups (a main session with its sub-agents) unless noted. */
export interface TranscriptCopyResult {
  /** Groups that needed copying. */
  total: number;
  copied: number;
  readonly skipped: {
    /** Codex sessions that are copies of Claude Code sessions. */
    mirrored: number;
    alreadyCopied: number;
    /** Sources that could not be keyed or grouped. */
    outOfScope: number;
    /** Sources that the service had rejected earlier. */
    rejected: number;
  };
  /** Sources that are still being written. */
  stillWriting: number;
  readonly failed: TranscriptFailure[];
  readonly issues: HistoryArchiveIssue[];
  /** Ended by an abort, an account change, a disconnected folder or a 401. */
  stopped: boolean;
}

export const emptyTranscriptResult = (): TranscriptCopyResult => ({
  total: 0,
  copied: 0,
  skipped: {mirrored: 0, alreadyCopied: 0, outOfScope: 0, rejected: 0},
  stillWriting: 0,
  failed: [],
  issues: [],
  stopped: false,
});

export function failedTranscriptResult(
  message: string,
  code: TranscriptFailureCode = "SERVER",
): TranscriptCopyResult {
  return {...emptyTranscriptResult(), failed: [{code, message}]};
}

/** Nothing is left to copy. */
export function isCleanTranscriptResult({
  stopped,
  failed,
  issues,
  stillWriting,
}: TranscriptCopyResult): boolean {
  return !stopped && failed.length === 0 && issues.length === 0 && stillWriting === 0;
}

/** Ends the run without a failure. */
export class TranscriptStop extends Error {}

export abstract class CopyFailure extends Error {
  readonly code: TranscriptFailureCode;

  constructor(code: TranscriptFailureCode, message: string = FAILURE_MESSAGES[code]) {
    super(message);
    this.code = code;
  }
}

/** Fails one source; the run continues. */
export class SourceFailure extends CopyFailure {}

/** Fails every group that is not done yet. */
export class RunFailure extends CopyFailure {}
