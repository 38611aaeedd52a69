import {extname} from "node:path";
import {createWorkThread, type WorkThread} from "../threads/work-thread.ts";
import {type ArchiveErrorDetails, ProjectHistoryArchiveError} from "./archive/archive-errors.ts";
import type {ArchiveWork} from "./archive/archive-work.ts";
import type {HistoryWork} from "./history-work.ts";
import type {readTranscriptHints} from "./transcript-hints.ts";

export type TranscriptWork = ArchiveWork & HistoryWork & {readTranscriptHints: typeof readTranscriptHints};

/** Reads transcripts. Their lines may be long enough to hold up every window. */
export type TranscriptThread = WorkThread<TranscriptWork>;

export interface TranscriptFailure {
  readonly message: string;
  /** Of an archive's own error. */
  readonly archive?: ArchiveErrorDetails & Pick<ProjectHistoryArchiveError, "code">;
}

/** The build keeps the program beside the shell's own. */
const PROGRAM = new URL(`./transcript-thread-program${extname(import.meta.url)}`, import.meta.url);

export function createTranscriptThread(): TranscriptThread {
  return createWorkThread({
    program: PROGRAM,
    errorOf: ({message, archive}: TranscriptFailure) =>
      archive ? new ProjectHistoryArchiveError(archive.code, archive) : new Error(message),
  });
}
