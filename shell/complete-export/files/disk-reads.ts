import {join} from "node:path";
import {createTimeSlicer} from "#shared/time-slicing.ts";
import {check, refuse} from "../export-errors.ts";
import {sleep} from "../export-git.ts";
import type {DiskRecord, ExportSession, ReadDiskRecord} from "../export-records.ts";
import {readFile} from "./file-contents.ts";

/** More reads after the first. */
const FILE_RETRIES = 3;
const FILE_RETRY_MS = 50;

/** Reads every file, and answers what was read with the sum of the sizes that were expected. */
export async function readDisk(
  session: ExportSession,
  root: string,
  files: readonly DiskRecord[],
): Promise<{readonly records: ReadDiskRecord[]; readonly totalBytes: number}> {
  const totalBytes = files.reduce((sum, file) => sum + file.size, 0);
  const records: ReadDiskRecord[] = [];
  const slicer = createTimeSlicer();
  let completed = 0;
  const report = () => {
    const fraction = totalBytes === 0 ? null : Math.min(1, completed / totalBytes);
    session.report("reading", fraction, completed, totalBytes, {done: records.length, total: files.length});
  };
  const onBytes = async (bytes: number) => {
    completed += bytes;
    report();
    // A cancellation arrives between turns.
    if (slicer.shouldYield()) await slicer.yield();
    check(session.signal);
  };
  report();
  for (const file of files) records.push(await readEntry(session, root, file, onBytes));
  report();
  return {records, totalBytes};
}

/**
 * Reads a file, again when it changed meanwhile, and refuses one that keeps changing by its name. `onBytes` hears of
 * bytes as they are read, and of a negative count when a read did not hold.
 */
async function readEntry(
  {signal, hooks}: ExportSession,
  root: string,
  file: DiskRecord,
  onBytes: (bytes: number) => Promise<void>,
): Promise<ReadDiskRecord> {
  const {source, path, mode, tracked, probe} = file;
  for (let retry = 0; ; retry++) {
    await hooks.beforeReadFile?.(path);
    let heard = 0;
    const content = await readFile(join(root, path), file, bytes => {
      heard += bytes;
      return onBytes(bytes);
    });
    await onBytes((content?.bytes ?? 0) - heard);
    if (content !== undefined) return {source, path, mode, tracked, probe, ...content};
    if (retry === FILE_RETRIES) refuse("SOURCE_CHANGED", {path});
    await sleep(FILE_RETRY_MS, signal);
  }
}
