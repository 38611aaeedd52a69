import type {ProjectClaims} from "../project-claims.ts";
import {isAlive, isClosing, type WindowRecord} from "../records.ts";
import type {WindowList} from "../window-list.ts";
import {isQuitting, type QuitProgress} from "./operation-queue.ts";

export interface ReloadOptions {
  /** Overrides the renderer's `beforeunload` prompt. Defaults to true. */
  readonly allowUnload?: boolean;
  /** Defaults to every window. */
  readonly only?: Iterable<WindowRecord>;
  /** Reloads even while a quit is being prepared. */
  readonly force?: boolean;
  /** Kills each renderer first: a navigation never commits in a renderer whose main thread is blocked. */
  readonly terminate?: boolean;
  /** Keeps the URL, which may link to a knowledge page, if the renderer still runs. */
  readonly inPlace?: boolean;
}

/** Returns a window's URL for a project or, without one, for the Lobby or the account's last project. */
export type UrlFor = (projectId: string | undefined, options?: {readonly lobby: boolean}) => string;

export interface ReloadsOptions {
  readonly list: WindowList;
  readonly claims: ProjectClaims;
  readonly quit: QuitProgress;
  readonly urlFor: UrlFor;
  readonly recoverMs: number;
  readonly now: () => number;
}

/** Reloads, force-closes and recovers windows. */
export function createReloads({list, claims, quit, urlFor, recoverMs, now}: ReloadsOptions) {
  /** Loads a URL on the next tick, after the triggering event has been handled. */
  function load(record: WindowRecord, url: string): Promise<void> {
    return new Promise(resolve => {
      setImmediate(() => {
        if (!isAlive(record)) return resolve();
        // The window's listeners report a failed load.
        record.window.loadURL(url).then(resolve, () => resolve());
      });
    });
  }

  function reloadAll({
    allowUnload = true,
    only = list.all(),
    force = false,
    terminate = false,
    inPlace = false,
  }: ReloadOptions = {}): void {
    if (quit.committed || (quit.preparing && !force)) return;
    for (const record of only) {
      if (!isAlive(record) || isClosing(record)) continue;
      record.pending?.settle("gone");
      record.state = "live";
      record.op = undefined;
      record.prepared = undefined;
      record.guarded = undefined;
      record.allowUnload = allowUnload;
      if (allowUnload) {
        // A renderer that may block the unload can still respond until its next document starts.
        record.loaded = false;
        record.subscribed = false;
      }
      const isHung = terminate || record.abandoned;
      if (isHung && record.running) {
        record.terminated = true;
        record.contents.forcefullyCrashRenderer();
      }
      if (inPlace && !record.gone && !isHung) record.contents.reload();
      else void load(record, record.projectId ? urlFor(record.projectId) : urlFor(undefined, {lobby: true}));
    }
    list.changed({layout: false});
  }

  return {
    load,
    reloadAll,

    /** Closes a previous account's windows without prompting and drops them from the layout. */
    closeWithoutPrepare(records: Iterable<WindowRecord>): void {
      for (const record of records) {
        if (!isAlive(record)) continue;
        record.droppedFromLayout = true;
        allowClose(record);
        record.window.close();
      }
      list.changed();
    },

    /** Reloads a crashed renderer once; if it crashes again right away, it is left to the user. */
    recover(record: WindowRecord): void {
      if (!isAlive(record) || !record.gone || isClosing(record) || isQuitting(quit)) return;
      if (record.recoveredAt !== undefined && now() - record.recoveredAt < recoverMs) return;
      record.recoveredAt = now();
      claims.yieldProject(record);
      reloadAll({only: [record]});
      list.changed();
    },
  };
}

/** Lets the next close proceed without consulting the renderer. */
export function allowClose(record: WindowRecord): void {
  record.closeReady = true;
  record.allowUnload = true;
}

export type Reloads = ReturnType<typeof createReloads>;
