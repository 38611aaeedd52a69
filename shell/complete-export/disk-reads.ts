import {join} from "node:path";
import {credentialContent, headFindings, wholeUpTo} from "./content-checks.ts";
import type {DiskThread, HashedFile} from "./disk-thread.ts";
import {check, refuse} from "./export-errors.ts";
import {sleep} from "./export-git.ts";
import type {DiskRecord, ExportSession, ReadDiskRecord} from "./export-records.ts";

/** More reads after the first. */
const FILE_RETRIES = 3;
const FILE_RETRY_MS = 50;
/** Files are handed over in groups, so that handing over small ones costs little. */
const GROUP_FILES = 64;
const GROUP_BYTES = 1024 * 1024;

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
  const onBytes = (bytes: number) => {
    completed += bytes;
    if (bytes > 0) report();
  };
  report();

  const groups = inGroups(files);
  const reader = async () => {
    for (const group of groups)
      for (const [file, content] of await readGroup(session, root, disk, group, onBytes)) {
        records.push(judge(file, content));
        report();
      }
  };
  // While one group is judged here, the thread has the other.
  await Promise.all([reader(), reader()]);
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
): Promise<(readonly [DiskRecord, HashedFile])[]> {
  const hashed = new Map<DiskRecord, HashedFile>();
  for (let retry = 0; ; retry++) {
    check(signal);
    const left = group.filter(file => !hashed.has(file));
    for (const {path} of left) await hooks.beforeReadFile?.(path);
    const wanted = left.map(({path, mode, dev, ino}) => ({
      path: join(root, path),
      isLink: mode === "120000",
      dev,
      ino,
      wholeUpTo: wholeUpTo(path),
    }));
    let heard = 0;
    const contents = await disk.hash(wanted, signal, bytes => {
      heard += bytes;
      onBytes(bytes);
    });
    onBytes(contents.reduce((sum, content) => sum + (content?.bytes ?? 0), -heard));
    for (const [index, file] of left.entries()) {
      const content = contents[index];
      if (content !== undefined) hashed.set(file, content);
    }
    const changed = left.find(file => !hashed.has(file));
    if (changed === undefined) return [...hashed];
    if (retry === FILE_RETRIES) refuse("SOURCE_CHANGED", {path: changed.path});
    await sleep(FILE_RETRY_MS, signal);
  }
}

function judge({path, mode, tracked, probe}: DiskRecord, content: HashedFile): ReadDiskRecord {
  const {bytes, sha256, oid, head} = content;
  const isLink = mode === "120000";
  return {
    source: "disk",
    path,
    mode,
    tracked,
    probe,
    bytes,
    sha256,
    oid,
    ...headFindings(path, mode, bytes, head),
    credentialContent: !isLink && credentialContent(path, bytes, head),
    ...(isLink && {content: Buffer.from(head)}),
  };
}
