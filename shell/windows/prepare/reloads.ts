import type {ProjectClaims} from "../project-claims.ts";
import {isAlive, isGoingAway, type WindowRecord} from "../records.ts";
import type {WindowList} from "../window-list.ts";
import {isQuitting, type QuitProgress} from "./operation-queue.ts";

export interface ReloadOptions {
  /** Overrides the pages' own question before they are left. True unless given. */
  readonly allowUnload?: boolean;
  /** Every window unless given. */
  readonly only?: Iterable<WindowRecord>;
  /** Also while a quit is being prepared. */
  readonly force?: boolean;
}

/** The address that a window loads for its project or, without one, for the Lobby or the account's last project. */
export type UrlFor = (projectId: string | undefined, options?: {readonly lobby: boolean}) => string;

export interface ReloadsOptions {
  readonly list: WindowList;
  readonly claims: ProjectClaims;
  readonly quit: QuitProgress;
  readonly urlFor: UrlFor;
  readonly recoverMs: number;
  readonly now: () => number;
}

/** Ends what a page was doing with a fresh document, or with its window. */
export function createReloads({list, claims, quit, urlFor, recoverMs, now}: ReloadsOptions) {
  /** Loads an address on the next turn, when the event that led here is over. */
  function load(record: WindowRecord, url: string): Promise<void> {
    return new Promise(resolve => {
      setImmediate(() => {
        if (!isAlive(record)) return resolve();
        // The window's own listeners report a load that fails.
        record.window.loadURL(url).then(resolve, () => resolve());
      });
    });
  }

  function reloadAll({allowUnload = true, only = list.all(), force = false}: ReloadOptions = {}): void {
    if (quit.committed || (quit.preparing && !force)) return;
    for (const record of only) {
      if (!isAlive(record) || isGoingAway(record)) continue;
      record.pending?.settle("gone");
      record.state = "live";
      record.op = undefined;
      record.prepared = undefined;
      record.guarded = undefined;
      record.allowUnload = allowUnload;
      if (allowUnload) {
        // A page that may refuse to go stays able to answer until its next document starts.
        record.loaded = false;
        record.subscribed = false;
      }
      void load(record, record.projectId ? urlFor(record.projectId) : urlFor(undefined, {lobby: true}));
    }
    list.changed({layout: false});
  }

  return {
    load,
    reloadAll,

    /** For windows of an account that is gone: they ask nothing and no later start opens them again. */
    closeWithoutPrepare(records: Iterable<WindowRecord>): void {
      for (const record of records) {
        if (!isAlive(record)) continue;
        record.droppedFromLayout = true;
        letClose(record);
        record.window.close();
      }
      list.changed();
    },

    /** Brings a crashed page back once; a page that crashes again right away is left to the user. */
    recover(record: WindowRecord): void {
      if (!isAlive(record) || !record.gone || isGoingAway(record) || isQuitting(quit)) return;
      if (record.recoveredAt !== undefined && now() - record.recoveredAt < recoverMs) return;
      record.recoveredAt = now();
      claims.yieldProject(record);
      reloadAll({only: [record]});
      list.changed();
    },
  };
}

/** The next close passes, whatever the page says. */
export function letClose(record: WindowRecord): void {
  record.closeReady = true;
  record.allowUnload = true;
}

export type Reloads = ReturnType<typeof createReloads>;
