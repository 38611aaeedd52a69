/*
 * Speaks to the service about one imported source: open obtains a stream, post appends records to
 * it and complete closes the upload. Each upload names the stream and file revision it belongs to,
 * so open has to come first and its status is passed on to the others. Conflicts that a new pass
 * can resolve become PassRestart, and the remaining API errors become copy failures.
 */
import type {HistoryArchiveRecord, HistoryArchiveSource} from "#shared/bridge/transcripts.ts";
import {fieldOf} from "#shared/service/fields.ts";
import {ApiError, type ApiRequest, isAccessRefusal} from "#src/lib/service/api.ts";
import {
  type ArchivePosition,
  type ImportedSourceStatus,
  importedSourcePath,
  importedSourceStatusSchema,
  storedBatchSchema,
} from "../transcript-protocol.ts";
import {RunFailure, SourceFailure} from "../transcript-result.ts";
import {PassRestart} from "./pass-restart.ts";
import {childLinkFromAgent, type TranscriptMember} from "./transcript-groups.ts";

const MAX_SUSPECTED_REWRITES = 3;
const PROJECT_GONE = "this project is no longer available";
const PROJECT_TOO_LARGE = "this project’s conversations exceed the server limit";

/** Outcomes of opening a source that leave nothing to send. "legacy": an older import already holds the session. */
export type SettledOutcome = "rejected" | "unchanged" | "legacy";

export type CompletionReason = "complete" | "incomplete-record" | "source-active";

/** The version of a file and the service's stream that it is appended to. */
interface Upload {
  readonly source: HistoryArchiveSource;
  readonly status: ImportedSourceStatus;
}

/**
 * Passing undefined as the code matches only errors without one, so a 413 with a specific code is
 * not mistaken for a plain 413.
 */
const hasError = (error: unknown, status: number, code: string | undefined) =>
  error instanceof ApiError && error.status === status && error.code === code;

/** Maps a rejected request to a copy failure. Other errors pass through. */
function httpFailure(error: unknown): unknown {
  if (!(error instanceof ApiError)) return error;
  const {status, code} = error;
  if (status === 422) return new SourceFailure("REJECTED");
  // Must precede the general 413 case, which would otherwise report the full project as a single
  // source that is too large.
  if (hasError(error, 413, "PROJECT_TRANSCRIPTS_TOO_LARGE"))
    return new RunFailure("TOO_LARGE", PROJECT_TOO_LARGE);
  if (status === 413) return new SourceFailure("TOO_LARGE");
  // A 404 for the source alone says nothing about the project, so it is left to the last line.
  if (status === 403 || (status === 404 && code !== "SOURCE_NOT_FOUND"))
    return new RunFailure("SERVER", PROJECT_GONE);
  return new SourceFailure(status === 400 ? "UNSUPPORTED" : "SERVER");
}

/** The three routes of one imported source. */
export function createSourceRequests(
  request: ApiRequest,
  roomId: string,
  {key, titleHint}: TranscriptMember,
) {
  const path = importedSourcePath(roomId, key);

  // With expectedStream the request asks to replace that stream, and without it to open the source
  // as it is. After a stream mismatch it repeats once without the restart, so it cannot recurse
  // further.
  async function put(source: HistoryArchiveSource, expectedStream?: string): Promise<unknown> {
    // Agent details are sent only if the link derived from the file names the same child and
    // parent as this source's key.
    const link = childLinkFromAgent(source);
    const body = {
      revision: source.revision,
      bytes: source.bytes,
      nativeSessionId: source.sessionId,
      titleHint,
      agent:
        link?.childId === key.agentId && link.parentSessionId === key.sessionId ? source.agent : undefined,
      restart: expectedStream === undefined ? undefined : {expectedStream},
    };
    try {
      return await request(path, {method: "PUT", body});
    } catch (error) {
      // Another writer has restarted the stream already.
      if (body.restart && hasError(error, 409, "STREAM_MISMATCH")) return put(source);
      throw error;
    }
  }

  /** Requests a new, empty stream in place of `previous`, if given. */
  async function open(
    source: HistoryArchiveSource,
    previous?: ImportedSourceStatus,
  ): Promise<ImportedSourceStatus | SettledOutcome> {
    let expectedStream = previous?.stream;
    try {
      // Allows one request and up to three more. Each time a rewrite is suspected, the next
      // request asks to replace the stream just reported.
      for (let restarts = 0; restarts <= MAX_SUSPECTED_REWRITES; restarts++) {
        const response = await put(source, expectedStream);
        const isRewritten = fieldOf(response, "rewriteSuspected") === true;
        if (fieldOf(response, "state") === "rejected") return "rejected";
        // An "unchanged" answer is not accepted while a rewrite is suspected, as the stored
        // records may then come from different content.
        if (!isRewritten && fieldOf(response, "unchanged") === true) return "unchanged";
        const {data: status} = importedSourceStatusSchema.safeParse(response);
        if (!status) throw new SourceFailure("SERVER");
        if (!isRewritten) return status;
        expectedStream = status.stream;
      }
    } catch (error) {
      // The SourceFailure thrown above for an invalid answer also lands here and must pass through
      // unchanged.
      if (!(error instanceof ApiError)) throw error;
      if (hasError(error, 409, "LEGACY_IMPORT_PRESENT")) return "legacy";
      if (error.status === 422) return "rejected";
      if (isAccessRefusal(error)) throw new RunFailure("SERVER", PROJECT_GONE);
      throw new SourceFailure(error.status === 400 ? "UNSUPPORTED" : "SERVER");
    }
    // Reached when all four answers suspected a rewrite.
    throw new SourceFailure("CHANGED");
  }

  /** Stores a batch, halving it while the service finds it too large. Reports the position after each request. */
  async function post(
    upload: Upload,
    records: readonly HistoryArchiveRecord[],
    onStored: (next: ArchivePosition) => void,
  ): Promise<void> {
    const body = {stream: upload.status.stream, revision: upload.source.revision, records};
    try {
      const {data} = storedBatchSchema.safeParse(
        await request(`${path}/records`, {method: "POST", body, gzip: true}),
      );
      if (!data) throw new SourceFailure("SERVER");
      // Called for each stored part, so if the second half of a split batch fails, the position
      // after the first half is already recorded.
      onStored(data.next);
    } catch (error) {
      if (hasError(error, 409, "SOURCE_REWRITTEN")) throw new PassRestart("rewritten");
      if (hasError(error, 409, "RECORD_GAP")) throw new PassRestart("gap");
      if (hasError(error, 409, "STREAM_MISMATCH") || hasError(error, 404, "SOURCE_NOT_FOUND"))
        throw new PassRestart("reopen");
      // A single record cannot be halved, so it is reported as too large. This also ends the
      // recursion.
      if (!hasError(error, 413, undefined) || records.length < 2) throw httpFailure(error);
      // Five records become three and two; rounding up keeps both halves non-empty from two
      // records on.
      const half = Math.ceil(records.length / 2);
      // The halves go one after the other, because the second continues where the first ends and
      // could otherwise meet a RECORD_GAP.
      await post(upload, records.slice(0, half), onStored);
      await post(upload, records.slice(half), onStored);
    }
  }

  async function complete(
    {source, status}: Upload,
    through: number,
    reason: CompletionReason,
  ): Promise<void> {
    const body = {stream: status.stream, revision: source.revision, bytes: source.bytes, through, reason};
    try {
      await request(`${path}/complete`, {method: "POST", body});
    } catch (error) {
      // The stream is not ready to be closed or is no longer the current one, so the source must
      // be opened again before another attempt.
      if (hasError(error, 409, "SOURCE_NOT_READY") || hasError(error, 409, "STREAM_MISMATCH"))
        throw new PassRestart("reopen");
      throw httpFailure(error);
    }
  }

  return {open, post, complete};
}

export type SourceRequests = ReturnType<typeof createSourceRequests>;
