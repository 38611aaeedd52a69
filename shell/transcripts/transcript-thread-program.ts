import {serveWork} from "../threads/work-thread.ts";
import {ProjectHistoryArchiveError} from "./archive/archive-errors.ts";
import {createArchiveWork} from "./archive/archive-work.ts";
import {readHistory} from "./history/history-work.ts";
import {readTranscriptHints} from "./transcript-hints.ts";
import type {TranscriptFailure, TranscriptWork} from "./transcript-thread.ts";

serveWork<TranscriptWork>(
  {...createArchiveWork(), readHistory, readTranscriptHints},
  (error): TranscriptFailure => {
    const message = String(error);
    return error instanceof ProjectHistoryArchiveError ? {message, archive: {...error}} : {message};
  },
);
