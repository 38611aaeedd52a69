/*
 * Folds the inherited part of a session file into one placeholder while the records stream
 * through. Records go in by file order through push, which holds back the inherited lines and
 * releases them as a placeholder once the boundary line has been read whole and recognized. If
 * that cannot be confirmed, a PassRestart ends the attempt. At the end of the file the caller must
 * check pending, because held records are not released by themselves.
 */
import type {HistoryArchiveRecord} from "#shared/bridge/transcripts.ts";
import {fieldOf} from "#shared/service/fields.ts";
import {type ArchivePosition, comparePositions, recordEnd, recordStart} from "../transcript-protocol.ts";
import {PassRestart} from "./pass-restart.ts";
import {reassembleFragments} from "./record-fragments.ts";

/**
 * Covers the bytes from the start of the first record to the end of the last, so the positions
 * that follow still connect. A range from byte 100 to byte 900 reports 800 omitted bytes.
 */
function inheritedHistoryPlaceholder(
  {id, provenance: first}: HistoryArchiveRecord,
  {provenance: last}: HistoryArchiveRecord,
  parentSessionId: string,
): HistoryArchiveRecord {
  return {
    id,
    kind: "unsupported",
    authority: "historical-data",
    speaker: "unknown",
    data: {
      omitted: "inherited-parent-history",
      parentSessionId,
      firstLine: first.line,
      lastLine: last.line,
      omittedBytes: last.byteEnd - first.byteOffset,
      contentPreserved: false,
    },
    provenance: {...first, byteEnd: last.byteEnd},
    notices: [],
  };
}

function isCodexBoundaryRecord({data}: HistoryArchiveRecord): boolean {
  // For any other record type this is false, which matches neither name below.
  const event = fieldOf(data, "type") === "event_msg" && fieldOf(fieldOf(data, "payload"), "type");
  return event === "thread_settings_applied" || event === "task_started";
}

/**
 * Replaces the copy of the parent's history in a forked Codex session (lines 2 to `end` - 1) with one placeholder.
 * Throws a "raw" restart unless line `end` really starts the fork's own history, so that nothing is omitted on a guess.
 */
export class InheritedHistoryFolder {
  readonly #end: number;
  readonly #parentSessionId: string;
  readonly #resume: ArchivePosition;
  readonly #boundary: HistoryArchiveRecord[] = [];
  #inherited: {readonly first: HistoryArchiveRecord; readonly last: HistoryArchiveRecord} | undefined;
  #isSettled = false;

  constructor(end: number, parentSessionId: string, resume: ArchivePosition) {
    this.#end = end;
    this.#parentSessionId = parentSessionId;
    this.#resume = resume;
  }

  /** Records are being held back. */
  get pending(): boolean {
    return !this.#isSettled && this.#inherited !== undefined;
  }

  /** Returns the records that are ready to be sent. */
  push(records: readonly HistoryArchiveRecord[]): HistoryArchiveRecord[] {
    return records.flatMap(record => this.#take(record));
  }

  #take(record: HistoryArchiveRecord): HistoryArchiveRecord[] {
    const {line} = record.provenance;
    if (this.#isSettled || line < 2) return [record];
    if (line < this.#end) {
      this.#inherited = {first: this.#inherited?.first ?? record, last: record};
      return [];
    }
    // Nothing was held back before the boundary, so there is nothing to fold and the rest passes
    // through unchanged.
    if (!this.#inherited) {
      this.#isSettled = true;
      return [record];
    }
    // The boundary line was skipped or its last fragment never came, so it cannot be verified.
    if (line > this.#end) throw new PassRestart("raw");

    this.#boundary.push(record);
    // A long boundary line arrives in fragments, which are all held until the last one.
    if (record.fragment && !record.fragment.complete) return [];
    this.#isSettled = true;
    const whole = reassembleFragments(this.#boundary);
    const {first, last} = this.#inherited;
    const placeholder = inheritedHistoryPlaceholder(first, last, this.#parentSessionId);
    // A resume position strictly within the placeholder matches neither of its edges: with a range
    // of 100 to 900, 500 is refused while 100 and 900 are accepted.
    const resumesInside =
      comparePositions(this.#resume, recordStart(placeholder)) > 0 &&
      comparePositions(this.#resume, recordEnd(placeholder)) < 0;
    if (whole.length !== 1 || !whole.every(isCodexBoundaryRecord) || resumesInside)
      throw new PassRestart("raw");
    // The boundary goes out in its original fragments; the reassembled copy served only for the
    // check.
    return [placeholder, ...this.#boundary];
  }
}
