import type {PrepareReason} from "#shared/bridge/windows.ts";
import type {ProjectClaims} from "../project-claims.ts";
import {canAnswer, isAlive, type PrepareOperation, type WindowRecord} from "../records.ts";
import {sendTo, type WindowList} from "../window-list.ts";
import type {PrepareRequests} from "./prepare-requests.ts";
import type {Reloads} from "./reloads.ts";

/** An operation that asks pages. */
export type AskingOperation = PrepareOperation<PrepareReason>;

export interface PrepareProtocolOptions {
  readonly list: WindowList;
  readonly claims: ProjectClaims;
  readonly requests: PrepareRequests;
  readonly reloads: Reloads;
}

/**
 * The two phases in which windows are prepared for what happens to them. Guard: may this page be left? One page
 * after the other, because each may put a question to the user. Finish: settle your work; all at once.
 */
export function createPrepareProtocol({list, claims, requests, reloads}: PrepareProtocolOptions) {
  async function windDown(operation: AskingOperation, record: WindowRecord): Promise<void> {
    if (!isAlive(record)) return;
    const {id, kind: reason} = operation;
    record.op = operation;
    record.guarded = undefined;
    if (reason === "close" || reason === "quit") {
      record.state = "closing";
      if (record.window.isVisible()) {
        record.window.hide();
        record.hiddenByPrepare = true;
      }
      list.changed();
    }
    if (!record.prepared && canAnswer(record)) await requests.ask(record, {id, reason, phase: "finish"});
    if (!isAlive(record)) return;
    record.prepared = reason;
    record.allowUnload = true;
    if (reason !== "reload") claims.release(record);
  }

  /** Ends the inert wait of a page that agreed to an operation which does not happen. */
  function releaseGuard(record: WindowRecord): void {
    if (!record.guarded) return;
    const {id, reason} = record.guarded;
    record.guarded = undefined;
    sendTo(record, "kivo:window:prepare", {id, reason, phase: "cancelled"});
  }

  function bringBack(record: WindowRecord): void {
    record.state = "live";
    record.op = undefined;
    if (!record.hiddenByPrepare) return;
    record.hiddenByPrepare = false;
    record.window.showInactive();
  }

  return {
    releaseGuard,
    bringBack,

    /**
     * Asks every window of the operation, also those that open and those that load a new document while
     * another one is asking its user. False as soon as one keeps its edits; it is brought forward.
     */
    async guard(operation: AskingOperation, windows: () => readonly WindowRecord[]): Promise<boolean> {
      const {id, kind: reason, participants} = operation;
      const asked = new Map<WindowRecord, number>();
      for (;;) {
        for (const record of windows()) {
          participants.add(record);
          record.state = "preparing";
          record.op = operation;
        }
        const next = [...participants].find(
          record => canAnswer(record) && !record.prepared && asked.get(record) !== record.document,
        );
        if (!next) return true;
        asked.set(next, next.document);
        const outcome = await requests.ask(next, {id, reason, phase: "guard"});
        if (outcome === "cancelled") {
          list.show(next);
          return false;
        }
        if (outcome === "guarded" && isAlive(next)) next.guarded = {id, reason};
      }
    },

    /** Winds a window down; one that is already doing so is not asked again. */
    finish(operation: AskingOperation, record: WindowRecord): Promise<void> {
      record.finishing ??= windDown(operation, record).finally(() => {
        record.finishing = undefined;
      });
      return record.finishing;
    },

    /** Gives windows back to their users after an operation was refused. */
    callOff(records: Iterable<WindowRecord>): void {
      for (const record of records) {
        if (!isAlive(record)) continue;
        releaseGuard(record);
        bringBack(record);
        reloads.recover(record);
      }
      list.changed();
    },
  };
}

export type PrepareProtocol = ReturnType<typeof createPrepareProtocol>;
