import {type PrepareReplyPhase, REPLY_PHASES} from "#shared/bridge/windows.ts";
import type {Schedule} from "#shared/schedule.ts";
import {probeMainFrame} from "../main-frame-probe.ts";
import type {WindowPage} from "../platform-window.ts";
import type {ProjectClaims} from "../project-claims.ts";
import type {PendingRequest, PrepareOutcome, WindowRecord} from "../records.ts";
import {sendTo, type WindowList} from "../window-list.ts";

export interface PrepareRequestsOptions {
  readonly list: WindowList;
  readonly claims: ProjectClaims;
  readonly prepareMs: number;
  readonly unresponsiveMs: number;
  readonly schedule: Schedule;
  /** Asks the application to quit. */
  readonly requestQuit: () => void;
}

const isReplyPhase = (phase: unknown): phase is PrepareReplyPhase =>
  REPLY_PHASES.some(known => known === phase);

/** Sends prepare requests, at most one per renderer, and handles the replies. */
export function createPrepareRequests({
  list,
  claims,
  prepareMs,
  unresponsiveMs,
  schedule,
  requestQuit,
}: PrepareRequestsOptions) {
  /**
   * A guard has no timeout, because the user may take any time over the prompt. It is skipped only if the
   * renderer stays unresponsive while its window is visible.
   */
  function watchHang(record: WindowRecord): void {
    const request = record.pending;
    if (!record.unresponsive || request?.phase !== "guard" || request.hangWatch) return;
    request.hangWatch = schedule(() => {
      record.abandoned = true;
      request.settle("gone");
    }, unresponsiveMs);
    list.show(record);
  }

  function stopWatching(request: PendingRequest | undefined): void {
    request?.hangWatch?.();
    if (request) request.hangWatch = undefined;
  }

  function setUnresponsive(record: WindowRecord, isHung: boolean): void {
    record.unresponsive = isHung;
    if (isHung) watchHang(record);
    else {
      record.abandoned = false;
      stopWatching(record.pending);
    }
  }

  /** Electron detects a hang only from unhandled input, which a window in the background does not get. */
  async function probe(record: WindowRecord): Promise<void> {
    const {pending, document} = record;
    await probeMainFrame(record.contents, schedule, () => {
      if (pending && record.pending === pending) setUnresponsive(record, true);
    });
    // The renderer may recover long after the request, which then no longer matters.
    if (record.document === document) setUnresponsive(record, false);
  }

  /** Repeats what the user asked for while a question was open, now that it is answered. */
  function retry({refused, window}: WindowRecord, id: string): void {
    if (refused.quit === id) requestQuit();
    else if (refused.close === id) window.close();
  }

  return {
    ask(
      record: WindowRecord,
      {id, reason, phase}: Pick<PendingRequest, "id" | "reason"> & {readonly phase: "guard" | "finish"},
    ): Promise<PrepareOutcome> {
      return new Promise(resolve => {
        const stopTimer =
          phase === "finish" ? schedule(() => request.settle("timeout"), prepareMs) : undefined;
        const request: PendingRequest = {
          id,
          reason,
          phase,
          hangWatch: undefined,
          settle(outcome) {
            if (record.pending !== request) return;
            record.pending = undefined;
            stopTimer?.();
            stopWatching(request);
            resolve(outcome);
          },
        };
        record.pending = request;
        if (!sendTo(record, "kivo:window:prepare", {id, reason, phase})) return request.settle("gone");
        watchHang(record);
        if (phase === "guard") void probe(record);
      });
    },

    /** Handles a renderer's reply. Ignores replies that do not match its pending request. */
    reply(contents: WindowPage, id: unknown, phase: unknown): void {
      const record = list.bySender(contents);
      if (!record || typeof id !== "string" || !isReplyPhase(phase)) return;
      if (phase === "subscribed") {
        if (id === "") record.subscribed = true;
        return;
      }
      if (phase === "retry") {
        retry(record, id);
        return;
      }
      const request = record.pending;
      if (!request || request.id !== id) return;
      const guarding = request.phase === "guard";
      if (phase === "ready") {
        if (!guarding) request.settle(phase);
      } else if (phase === "released") {
        if (!guarding && request.reason !== "reload") claims.release(record);
      } else if (phase === "attention") {
        if (guarding) list.show(record);
      } else if (guarding) {
        if (phase === "cancelled") record.refused[request.reason] = request.id;
        request.settle(phase);
      }
    },

    unresponsive(contents: WindowPage): void {
      const record = list.bySender(contents);
      if (record) setUnresponsive(record, true);
    },

    responsive(contents: WindowPage): void {
      const record = list.bySender(contents);
      if (record) setUnresponsive(record, false);
    },
  };
}

export type PrepareRequests = ReturnType<typeof createPrepareRequests>;
