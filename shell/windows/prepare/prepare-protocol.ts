import type {PrepareReason} from "#shared/bridge/windows.ts";
import type {ProjectClaims} from "../project-claims.ts";
import {canReply, isAlive, type PrepareOperation, type WindowRecord} from "../records.ts";
import {sendTo, type WindowList} from "../window-list.ts";
import type {PrepareRequests} from "./prepare-requests.ts";
import type {Reloads} from "./reloads.ts";

/** An operation that sends prepare requests to renderers. */
export type GuardedOperation = PrepareOperation<PrepareReason>;

export interface PrepareProtocolOptions {
  readonly list: WindowList;
  readonly claims: ProjectClaims;
  readonly requests: PrepareRequests;
  readonly reloads: Reloads;
}

/**
 * The two-phase prepare protocol. Guard checks for unsaved edits, one renderer at a time because each may
 * prompt the user. Finish flushes pending work in all renderers concurrently.
 */
export function createPrepareProtocol({list, claims, requests, reloads}: PrepareProtocolOptions) {
  async function runFinish(operation: GuardedOperation, record: WindowRecord): Promise<void> {
    if (!isAlive(record)) return;
    const {id, kind: reason} = operation;
    record.op = operation;
    record.guarded = undefined;
    if (reason === "close" || reason === "quit") {
      record.state = "closing";
      // macOS would show the Space of a hidden full-screen window as a black screen.
      if (record.window.isVisible() && !record.window.isFullScreen()) {
        record.window.hide();
        record.hiddenByPrepare = true;
      }
      list.changed();
    }
    if (!record.prepared && canReply(record)) await requests.ask(record, {id, reason, phase: "finish"});
    if (!isAlive(record)) return;
    record.prepared = reason;
    record.allowUnload = true;
    if (reason !== "reload") claims.release(record);
  }

  /** Releases a renderer that agreed to an operation which was then cancelled. */
  function releaseGuard(record: WindowRecord): void {
    if (!record.guarded) return;
    const {id, reason} = record.guarded;
    record.guarded = undefined;
    sendTo(record, "kivo:window:prepare", {id, reason, phase: "cancelled"});
  }

  function resumeWindow(record: WindowRecord): void {
    record.state = "live";
    record.op = undefined;
    if (!record.hiddenByPrepare) return;
    record.hiddenByPrepare = false;
    record.window.showInactive();
  }

  return {
    releaseGuard,
    resumeWindow,

    /**
     * Guards every window of the operation, including those that open or navigate while another is prompting.
     * Returns false, and focuses the window, as soon as one keeps its unsaved edits.
     */
    async guard(operation: GuardedOperation, windows: () => readonly WindowRecord[]): Promise<boolean> {
      const {id, kind: reason, participants} = operation;
      const asked = new Map<WindowRecord, number>();
      for (;;) {
        for (const record of windows()) {
          participants.add(record);
          record.state = "preparing";
          record.op = operation;
        }
        const next = [...participants].find(
          record => canReply(record) && !record.prepared && asked.get(record) !== record.document,
        );
        if (!next) return true;
        asked.set(next, next.document);
        const outcome = await requests.ask(next, {id, reason, phase: "guard"});
        if (outcome === "cancelled") {
          list.show(next);
          return false;
        }
        // A hung renderer may recover and reply after all. It is then asked again, or released with the others.
        if (next.abandoned) asked.delete(next);
        if ((outcome === "guarded" || next.abandoned) && isAlive(next)) next.guarded = {id, reason};
      }
    },

    /** Runs the finish phase for a window, or joins the one in progress. */
    finish(operation: GuardedOperation, record: WindowRecord): Promise<void> {
      record.finishing ??= runFinish(operation, record).finally(() => {
        record.finishing = undefined;
      });
      return record.finishing;
    },

    /** Resumes the windows after an operation was cancelled. */
    resumeWindows(records: Iterable<WindowRecord>): void {
      for (const record of records) {
        if (!isAlive(record)) continue;
        releaseGuard(record);
        resumeWindow(record);
        reloads.recover(record);
      }
      list.changed();
    },
  };
}

export type PrepareProtocol = ReturnType<typeof createPrepareProtocol>;
