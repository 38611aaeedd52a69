/*
 * Moves one session file to the service by running passes over one shared transfer state until a
 * pass ends without asking for a restart. A PassRestart carries a reason, which recover turns into
 * a new listing, a fresh open or a changed mode before the loop runs the next pass from the
 * updated state. Any other error goes straight to the caller.
 */
import {
  type ArchivePosition,
  comparePositions,
  type ImportedSourceStatus,
  isSamePosition,
} from "../transcript-protocol.ts";
import {SourceFailure} from "../transcript-result.ts";
import {PassRestart, type RestartReason} from "./pass-restart.ts";
import {type PassContext, pass, type TransferState} from "./source-pass.ts";
import type {CompletionReason, SettledOutcome} from "./source-requests.ts";
import type {TranscriptMember} from "./transcript-groups.ts";

/** Recoveries that made no progress. */
const MAX_ATTEMPTS = 3;
/** A file that keeps changing is left for the next run. */
const MAX_CHANGES = 3;

export type TransferOutcome = "copied" | "still-writing" | SettledOutcome;

const resumeAt = (status: ImportedSourceStatus) => ({
  status,
  next: status.next,
  from: status.anchor?.position ?? status.next,
});

/** Copies one session file, continuing from the service's position. */
export async function copySource(context: PassContext, member: TranscriptMember): Promise<TransferOutcome> {
  const {archive, requests} = context;
  const source = archive.current(member.source);
  const opened = await requests.open(source);
  if (typeof opened === "string") return opened;

  const state: TransferState = {source, raw: false, ...resumeAt(opened)};
  let attempts = 0;
  let changes = 0;
  let progressMark = state.next;
  let lastGap: ArchivePosition | undefined;

  async function reopen({restart = false} = {}): Promise<SettledOutcome | undefined> {
    const status = await requests.open(state.source, restart ? state.status : undefined);
    if (typeof status === "string") return status;
    // Updates the state in place, because every pass is given this same object. The raw flag is
    // not part of what is assigned, so it survives a reopen.
    Object.assign(state, resumeAt(status));
    return undefined;
  }

  async function relist(): Promise<SettledOutcome | undefined> {
    const {revision} = state.source;
    state.source = await archive.relist(state.source);
    // An unchanged revision keeps the position already reached; a new one makes the service say
    // again where to continue.
    return state.source.revision === revision ? undefined : reopen();
  }

  /** Prepares the next pass, or returns the outcome if there is nothing left to send. */
  async function recover(reason: RestartReason): Promise<SettledOutcome | undefined> {
    if (reason === "raw") {
      state.raw = true;
      return undefined;
    }
    if (reason === "changed") return relist();
    // A relist that got past the furthest mark is free. Anything else that arrives here uses up an
    // attempt, and attempts are never reset: three are allowed and the fourth fails the file.
    if (reason === "relist" && comparePositions(state.next, progressMark) > 0) progressMark = state.next;
    else if (++attempts > MAX_ATTEMPTS) throw new SourceFailure("CHANGED");

    if (reason === "resolve") await archive.resolveCheckout(true);
    if (reason === "resolve" || reason === "relist") return relist();
    if (reason !== "gap") return reopen({restart: reason === "rewritten"});
    // The first gap only asks for the position again. A second gap in a row at that same position
    // shows this did not help, so the stream is restarted.
    const isRepeated = lastGap !== undefined && isSamePosition(lastGap, state.next);
    lastGap = state.next;
    return reopen({restart: isRepeated});
  }

  async function readToEnd(): Promise<CompletionReason> {
    try {
      return await pass(context, member, state);
    } catch (error) {
      const hasChanged = error instanceof PassRestart && error.reason === "changed";
      if (hasChanged && ++changes >= MAX_CHANGES) return "source-active";
      throw error;
    }
  }

  for (;;) {
    try {
      const ending = await readToEnd();
      const {next} = state;
      // A pass that claims completion must have ended exactly at the listed size, with no fragment
      // pending; otherwise the file is opened again.
      if (ending === "complete" && !isSamePosition(next, {byteOffset: state.source.bytes, fragmentOffset: 0}))
        throw new PassRestart("reopen");
      // A stream cannot be completed in the middle of a record.
      if (next.fragmentOffset === 0) await requests.complete(state, next.byteOffset, ending);
      return ending === "complete" ? "copied" : "still-writing";
    } catch (error) {
      if (!(error instanceof PassRestart)) throw error;
      const outcome = await recover(error.reason);
      if (outcome) return outcome;
    }
  }
}
