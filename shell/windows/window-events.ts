import {acceptedBounds} from "./layout/geometry.ts";
import type {LayoutRecorder} from "./layout/layout-recorder.ts";
import {ABORTED_LOAD, type WindowPage} from "./platform-window.ts";
import type {AccountChanges} from "./prepare/account-change.ts";
import type {OperationQueue} from "./prepare/operation-queue.ts";
import type {Operations} from "./prepare/operations.ts";
import type {Reloads} from "./prepare/reloads.ts";
import type {ProjectClaims} from "./project-claims.ts";
import type {WindowRecord} from "./records.ts";
import type {WindowList} from "./window-list.ts";

export interface WindowEventsOptions {
  readonly list: WindowList;
  readonly claims: ProjectClaims;
  readonly layout: LayoutRecorder;
  readonly queue: OperationQueue;
  readonly operations: Operations;
  readonly accounts: AccountChanges;
  readonly reloads: Reloads;
  /** Stops the desktop work that one window started. */
  readonly stopWindowWork: (contents: WindowPage) => void;
}

/** Keeps each window record in sync with Electron's window and `WebContents` events. */
export function createWindowEvents({
  list,
  claims,
  layout,
  queue,
  operations,
  accounts,
  reloads,
  stopWindowWork,
}: WindowEventsOptions) {
  function readBounds(record: WindowRecord): void {
    record.bounds = acceptedBounds(record.window.getNormalBounds()) ?? record.bounds;
  }

  /** Handles an unloaded document: settles its pending request and stops its work. */
  function pageLeft(record: WindowRecord): void {
    record.loaded = false;
    record.subscribed = false;
    record.guarded = undefined;
    record.pending?.settle("gone");
    accounts.initiatorLeft(record);
    stopWork(record);
  }

  function stopWork(record: WindowRecord): void {
    try {
      stopWindowWork(record.contents);
    } catch {
      // A cleanup failure must not block the window or its next document.
    }
  }

  function documentStarted(record: WindowRecord): void {
    record.document += 1;
    record.running = true;
    pageLeft(record);
  }

  function documentLoaded(record: WindowRecord): void {
    record.loaded = true;
    record.gone = false;
    record.unresponsive = false;
    record.abandoned = false;
    record.terminated = false;
    record.allowUnload = record.closeReady;
    record.prepared = undefined;
    record.guarded = undefined;
    if (record.state === "preparing") record.state = "live";
    // A title that arrived while the window still was marked as crashed has not been applied yet.
    list.retitle();
    list.changed({layout: claims.yieldProject(record)});
  }

  function processEnded(record: WindowRecord, reason: string): void {
    record.gone = true;
    record.running = false;
    record.baseTitle = "";
    pageLeft(record);
    claims.wakeWaiters(record);
    list.retitle();
    list.changed({layout: false});
    // The application terminated the renderer itself.
    if (record.terminated || reason === "clean-exit" || reason === "killed") return;
    // A running operation reloads or closes its own windows.
    const included = record.op ?? queue.running()?.participants.has(record);
    if (record.state === "live" && !included && !accounts.participating(record)) reloads.recover(record);
  }

  function closed(record: WindowRecord): void {
    accounts.initiatorLeft(record);
    if (list.staying().length === 0 && !record.droppedFromLayout) layout.rememberClosed(record);
    record.pending?.settle("gone");
    claims.wakeWaiters(record);
    list.remove(record);
    stopWork(record);
    list.retitle();
    list.changed();
  }

  return {
    readBounds,

    attach(record: WindowRecord): void {
      const {window, contents} = record;
      window.on("focus", () => {
        record.lastFocusedAt = list.nextFocus();
        list.changed();
      });
      const changed = () => list.changed({layout: false});
      window.on("show", changed);
      window.on("hide", changed);
      window.on("minimize", changed);
      window.on("restore", changed);

      const moved = () => {
        readBounds(record);
        record.fullScreen = window.isFullScreen();
        layout.schedule();
      };
      window.on("move", moved);
      window.on("resize", moved);
      window.on("enter-full-screen", moved);
      window.on("leave-full-screen", moved);

      window.on("page-title-updated", (event, title) => {
        event.preventDefault();
        record.baseTitle = title;
        list.retitle();
      });
      window.on("close", event => {
        if (record.closeReady) return;
        event.preventDefault();
        operations.requestClose(record);
      });
      window.on("closed", () => closed(record));

      // Not `did-start-navigation`: a prevented navigation, such as a link click, keeps the document.
      contents.on("did-navigate", () => documentStarted(record));
      contents.on("did-fail-load", (_event, code, _description, _url, isMainFrame) => {
        if (isMainFrame && code !== ABORTED_LOAD) documentStarted(record);
      });
      contents.on("did-finish-load", () => documentLoaded(record));
      contents.on("render-process-gone", (_event, {reason}) => processEnded(record, reason));
      contents.on("will-prevent-unload", event => {
        if (record.allowUnload) event.preventDefault();
      });
    },
  };
}

export type WindowEvents = ReturnType<typeof createWindowEvents>;
