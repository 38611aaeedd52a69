import {extname} from "node:path";
import {createWorkThread, type WorkThread} from "../threads/work-thread.ts";
import {type ArchiveErrorDetails, ProjectHistoryArchiveError} from "./archive/archive-errors.ts";
import type {ArchiveWork} from "./archive/archive-work.ts";
import type {HistoryWork} from "./history/history-work.ts";
import type {readTranscriptHints} from "./transcript-hints.ts";

export type TranscriptWork = ArchiveWork & HistoryWork & {readTranscriptHints: typeof readTranscriptHints};

/** Worker thread for transcripts: parsing a long line would block the main process, and with it every window. */
export type TranscriptThread = WorkThread<TranscriptWork>;

export interface TranscriptFailure {
  readonly message: string;
  /** Set for archive errors. */
  readonly archive?: ArchiveErrorDetails & Pick<ProjectHistoryArchiveError, "code">;
}

/** The build emits the worker's entry point next to the main bundle. */
const PROGRAM = new URL(`./transcript-thread-program${extname(import.meta.url)}`, import.meta.url);

export function createTranscriptThread(): TranscriptThread {
  return createWorkThread({
    program: PROGRAM,
    errorOf: ({message, archive}: TranscriptFailure) =>
      archive ? new ProjectHistoryArchiveError(archive.code, archive) : new Error(message),
  });
}
