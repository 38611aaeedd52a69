import type {Schedule} from "#shared/schedule.ts";
import {inFocusOrder, isAlive, isClosing, type WindowRecord} from "../records.ts";
import {type WindowLayoutEntry, writeLayout} from "./layout-file.ts";

export interface LayoutRecorderOptions {
  readonly file: string;
  readonly persistMs: number;
  readonly schedule: Schedule;
  readonly windows: () => readonly WindowRecord[];
}

const entryOf = ({projectId, bounds, fullScreen}: WindowRecord): WindowLayoutEntry => ({
  projectId: projectId ?? null,
  bounds: bounds ?? null,
  fullScreen,
});

/** Keeps the layout file up to date, so that the next start opens the same windows. */
export function createLayoutRecorder({file, persistMs, schedule, windows}: LayoutRecorderOptions) {
  let scheduled: (() => void) | undefined;
  let frozen: readonly WindowLayoutEntry[] | undefined;
  let lastClosed: WindowLayoutEntry | undefined;

  function currentEntries(): readonly WindowLayoutEntry[] {
    const alive = inFocusOrder(windows().filter(isAlive));
    const staying = alive.filter(record => !isClosing(record));
    if (staying.length > 0) return staying.map(entryOf);
    // The last window to close is restored on the next start.
    const last = alive.find(record => !record.droppedFromLayout);
    const entry = last ? entryOf(last) : lastClosed;
    return entry ? [entry] : [];
  }

  function cancel(): void {
    scheduled?.();
    scheduled = undefined;
  }

  function flush(): void {
    cancel();
    const entries = frozen ?? currentEntries();
    if (entries.length > 0) writeLayout(file, {version: 1, windows: entries});
  }

  return {
    flush,
    cancel,
    /** Debounces the write. */
    schedule(): void {
      if (frozen) return;
      cancel();
      scheduled = schedule(flush, persistMs);
    },
    /** Performs a pending write immediately. */
    settle(): void {
      if (scheduled) flush();
    },
    /** Pins the file to these windows, ignoring later changes. */
    freeze(records: readonly WindowRecord[]): void {
      if (records.length > 0) frozen = inFocusOrder(records).map(entryOf);
    },
    unfreeze(): void {
      frozen = undefined;
    },
    rememberClosed(record: WindowRecord): void {
      lastClosed = entryOf(record);
    },
  };
}

export type LayoutRecorder = ReturnType<typeof createLayoutRecorder>;
