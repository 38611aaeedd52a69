import {join} from "node:path";
import type {DiskThread} from "./disk-thread.ts";
import {check, refuse} from "./export-errors.ts";
import {sleep} from "./export-git.ts";
import type {DiskRecord, ExportSession, ReadDiskRecord} from "./export-records.ts";

/** More reads after the first. */
const FILE_RETRIES = 3;
const FILE_RETRY_MS = 50;
/** Files are handed over in groups, so that handing over small ones costs little. */
const GROUP_FILES = 200;
const GROUP_BYTES = 4 * 1024 * 1024;

/** Reads every file, and answers what was read with the sum of the sizes that were expected. */
export async function readDisk(
  session: ExportSession,
  root: string,
  files: readonly DiskRecord[],
  disk: DiskThread,
): Promise<{readonly records: ReadDiskRecord[]; readonly totalBytes: number}> {
  const totalBytes = files.reduce((sum, file) => sum + file.size, 0);
  const records: ReadDiskRecord[] = [];
  let completed = 0;
  const report = () => {
    const fraction = totalBytes === 0 ? null : Math.min(1, completed / totalBytes);
    session.report("reading", fraction, completed, totalBytes, {done: records.length, total: files.length});
  };
  report();
  for (const group of inGroups(files)) {
    const read = await readGroup(session, root, disk, group, bytes => {
      completed += bytes;
      if (bytes > 0) report();
    });
    for (const record of read) {
      records.push(record);
      report();
    }
  }
  return {records, totalBytes};
}

function* inGroups(files: readonly DiskRecord[]): Generator<readonly DiskRecord[]> {
  let start = 0;
  let bytes = 0;
  for (const [index, {size}] of files.entries()) {
    bytes += size;
    const end = index + 1;
    if (end - start < GROUP_FILES && bytes < GROUP_BYTES && end < files.length) continue;
    yield files.slice(start, end);
    start = end;
    bytes = 0;
  }
}

/**
 * Reads some files, again those that changed meanwhile, and refuses one that keeps changing by its name. `onBytes`
 * hears of bytes as they are read, and of a negative count when a read did not hold.
 */
async function readGroup(
  {signal, hooks}: ExportSession,
  root: string,
  disk: DiskThread,
  group: readonly DiskRecord[],
  onBytes: (bytes: number) => void,
): Promise<ReadDiskRecord[]> {
  const records: ReadDiskRecord[] = [];
  let left = group;
  for (let retry = 0; ; retry++) {
    for (const {path} of left) await hooks.beforeReadFile?.(path);
    const wanted = left.map(({path, mode, dev, ino}) => ({path, absolute: join(root, path), mode, dev, ino}));
    let heard = 0;
    let step = await disk.call("readFiles", wanted);
    while ("bytes" in step) {
      check(signal);
      heard += step.bytes;
      onBytes(step.bytes);
      step = await disk.call("readOn");
    }
    check(signal);
    const {contents} = step;
    onBytes(contents.reduce((sum, content) => sum + (content?.bytes ?? 0), -heard));
    left = left.filter(({source, path, mode, tracked, probe}, index) => {
      const content = contents[index];
      if (content !== undefined) records.push({source, path, mode, tracked, probe, ...content});
      return content === undefined;
    });
    const [changed] = left;
    if (changed === undefined) return records;
    if (retry === FILE_RETRIES) refuse("SOURCE_CHANGED", {path: changed.path});
    await sleep(FILE_RETRY_MS, signal);
  }
}
