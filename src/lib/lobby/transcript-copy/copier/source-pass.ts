/*
 * Streams one session file from the archive to the service, page by page. Records pass through the
 * optional history folder and then the batcher, which skips what is already stored, checks the
 * anchor and posts batches within the limits. The shared transfer state advances with each stored
 * batch, so a later pass can continue from there. Failures that another pass may cure are thrown
 * as PassRestart and the others as SourceFailure.
 */
import type {
  HistoryArchiveFailure,
  HistoryArchiveReadOptions,
  HistoryArchiveRecord,
  HistoryArchiveSource,
} from "#shared/bridge/transcripts.ts";
import {utf8Length} from "#shared/bytes/strict-text.ts";
import {
  type ArchivePosition,
  comparePositions,
  type ImportedSourceStatus,
  isSamePosition,
  recordEnd,
  recordStart,
  type TranscriptCapability,
} from "../transcript-protocol.ts";
import {SourceFailure} from "../transcript-result.ts";
import {type ArchiveAccess, failureCodeFor} from "./archive-access.ts";
import {InheritedHistoryFolder} from "./inherited-history.ts";
import {PassRestart, type RestartReason} from "./pass-restart.ts";
import type {SourceRequests} from "./source-requests.ts";
import type {TranscriptMember} from "./transcript-groups.ts";

const RECORDS_PER_PAGE = 128;
/**
 * Leaves room for the fields around the records in the request body, which the sum of record sizes
 * does not cover.
 */
const BATCH_ENVELOPE_BYTES = 512;

type ArchiveCode = HistoryArchiveFailure["code"];

const BAD_RECORD_CODES: readonly ArchiveCode[] = [
  "RECORD_TOO_LARGE",
  "RECORD_TOO_COMPLEX",
  "MALFORMED_RECORD",
];

const RESTARTS: Partial<Record<ArchiveCode, RestartReason>> = {
  CURSOR_EXPIRED: "relist",
  INVALID_CURSOR: "relist",
  ACCOUNT_CHANGED: "relist",
  INVALID_REQUEST: "resolve",
  SOURCE_CHANGED: "changed",
};

export interface TransferState {
  source: HistoryArchiveSource;
  status: ImportedSourceStatus;
  /** Records that start before this position are not sent. */
  from: ArchivePosition;
  /** The end of what the service has stored. */
  next: ArchivePosition;
  /** Inherited history is sent as it is instead of folded. */
  raw: boolean;
}

export interface PassContext {
  readonly archive: ArchiveAccess;
  readonly requests: SourceRequests;
  readonly capability: TranscriptCapability;
}

/** Collects records into batches within the service's limits, and advances `state` as they are stored. */
function createBatcher({requests, capability}: PassContext, state: TransferState) {
  const {anchor} = state.status;
  // If the pass starts at the anchor, that record must come first and still have the same extent.
  // With from at byte 800 and next at 1000, a record spanning 800 to 950 means that the file was
  // rewritten.
  let anchorEnd = anchor && isSamePosition(anchor.position, state.from) ? state.next : undefined;
  let batch: HistoryArchiveRecord[] = [];
  let batchBytes = BATCH_ENVELOPE_BYTES;

  async function flush(): Promise<void> {
    // The batch is emptied before the request; if that fails, its records must be read again from
    // state.from.
    const records = batch;
    batch = [];
    batchBytes = BATCH_ENVELOPE_BYTES;
    if (records.length > 0)
      await requests.post(state, records, next => Object.assign(state, {next, from: next}));
  }

  async function add(record: HistoryArchiveRecord): Promise<void> {
    // A read from the start of the file also returns records that are already stored.
    if (comparePositions(recordStart(record), state.from) < 0) return;
    if (
      anchorEnd &&
      !(isSamePosition(recordStart(record), state.from) && isSamePosition(recordEnd(record), anchorEnd))
    )
      throw new PassRestart("rewritten");
    anchorEnd = undefined;
    // The limit is in bytes, so characters outside ASCII must count in full; the extra byte is for
    // the separating comma.
    const bytes = utf8Length(JSON.stringify(record)) + 1;
    // Checked before adding, so a record that exceeds the limit alone is still sent, in a batch of
    // its own.
    if (batch.length >= capability.maxRecordsPerRequest || batchBytes + bytes > capability.maxBodyBytes)
      await flush();
    batch.push(record);
    batchBytes += bytes;
  }

  return {add, flush, expectsAnchor: () => anchorEnd !== undefined};
}

/** Reads the file once from the service's position and stores its records. Throws `PassRestart` to be run again. */
export async function pass(
  context: PassContext,
  {key, inheritedEnd}: TranscriptMember,
  state: TransferState,
): Promise<"complete" | "incomplete-record"> {
  const folder =
    state.raw || inheritedEnd === undefined
      ? undefined
      : new InheritedHistoryFolder(inheritedEnd, key.sessionId, state.from);
  const batcher = createBatcher(context, state);
  // Remembers where bad records were skipped, so a recovery cursor that leads back to the same
  // place cannot loop forever.
  const skippedOffsets = new Set<number | undefined>();
  // Folding needs the file from its first line.
  const canResume = state.source.canResume && !folder && state.from.byteOffset > 0;
  let start: Pick<HistoryArchiveReadOptions, "cursor" | "resume"> = canResume ? {resume: state.from} : {};

  const finish = async <Ending>(ending: Ending) => {
    // Held records mean that the file ended before the boundary, and an open anchor that it was
    // not found. Both are checked before the last batch is sent.
    if (folder?.pending) throw new PassRestart("raw");
    if (batcher.expectsAnchor()) throw new PassRestart("rewritten");
    await batcher.flush();
    return ending;
  };

  for (;;) {
    const response = await context.archive.read(state.source, {...start, limit: RECORDS_PER_PAGE});
    let blocked: Pick<HistoryArchiveFailure, "code" | "byteOffset" | "recoveryCursor">;
    if (response.ok) {
      const page = response.value;
      // While the folder holds everything back it returns an empty array, which ?? keeps; only a
      // missing folder selects the raw page.
      for (const record of folder?.push(page.records) ?? page.records) await batcher.add(record);
      if (!page.blocked) {
        if (page.nextCursor === null) return finish("complete");
        start = {cursor: page.nextCursor};
        continue;
      }
      blocked = page.blocked;
    } else {
      blocked = response.error;
      const {code, recoveryCursor} = blocked;
      const isBadRecord = BAD_RECORD_CODES.includes(code);
      // A resumed read cannot skip an unreadable anchor line, but a read from the start can.
      if (isBadRecord && !recoveryCursor && start.resume && batcher.expectsAnchor()) {
        // This drops the resume position, so the branch cannot be taken twice in a pass. Records
        // before state.from are read again but discarded by the batcher.
        start = {};
        continue;
      }
      const restart = RESTARTS[code];
      if (restart) throw new PassRestart(restart);
      if (!isBadRecord && code !== "INCOMPLETE_RECORD") throw new SourceFailure(failureCodeFor(code));
    }

    // An unfinished last line is a normal ending here: the records before it are stored and the
    // caller learns the reason.
    if (blocked.code === "INCOMPLETE_RECORD") return finish("incomplete-record");
    if (!blocked.recoveryCursor || skippedOffsets.has(blocked.byteOffset))
      throw new SourceFailure("UNREADABLE");
    skippedOffsets.add(blocked.byteOffset);
    // Continues behind the bad record, which itself is not sent.
    start = {cursor: blocked.recoveryCursor};
  }
}
