import {createHash} from "node:crypto";
import type {Stats} from "node:fs";
import {lstat, readlink} from "node:fs/promises";
import {gitObjectHasher, gitObjectId, sha256Hex} from "../../shared/bytes/digests.ts";
import {openPlainFile, stamp} from "../../shared/files/plain-files.ts";
import {
  CONTENT_CHECK_BYTES,
  contentCheckKind,
  credentialContent,
  headFindings,
  keepBytes,
} from "./content-checks.ts";
import {check, refuse, systemCode} from "./export-errors.ts";
import {sleep} from "./export-git.ts";
import type {DiskRecord, ExportSession, ReadDiskRecord} from "./export-records.ts";

const READ_CHUNK_BYTES = 1024 * 1024;
const READ_CONCURRENCY = 8;
/** More reads after the first. */
const FILE_RETRIES = 3;
const FILE_RETRY_MS = 50;

/** What a read learns of a file's content. */
export type ContentFacts = Omit<ReadDiskRecord, keyof DiskRecord | "addedSinceHead">;

/** Reports bytes as they are read, and a negative count when a read did not hold. */
type ByteCounter = (bytes: number) => void;

/** Reads every file, eight at a time, and answers the records in their order with the sum of their sizes. */
export async function readDisk(
  session: ExportSession,
  files: readonly DiskRecord[],
): Promise<{readonly records: ReadDiskRecord[]; readonly totalBytes: number}> {
  const totalBytes = files.reduce((sum, file) => sum + file.size, 0);
  const records: ReadDiskRecord[] = new Array(files.length);
  let completed = 0;
  let done = 0;
  const report = () => {
    const fraction = totalBytes === 0 ? null : Math.min(1, completed / totalBytes);
    session.report("reading", fraction, completed, totalBytes, {done, total: files.length});
  };
  report();
  await pool([...files.entries()], READ_CONCURRENCY, session.signal, async ([index, file], signal) => {
    const facts = await readEntry({signal, hooks: session.hooks}, file, bytes => {
      completed += bytes;
      if (bytes > 0) report();
    });
    records[index] = {...file, ...facts};
    done++;
    report();
  });
  return {records, totalBytes};
}

/** Reads one file, again when it changed meanwhile, and refuses it by name when it keeps changing. */
export async function readEntry(
  session: Pick<ExportSession, "signal" | "hooks">,
  file: DiskRecord,
  onBytes: ByteCounter,
): Promise<ContentFacts> {
  for (let retry = 0; ; retry++) {
    check(session.signal);
    let counted = 0;
    const facts = await readOnce(session, file, bytes => {
      counted += bytes;
      onBytes(bytes);
    }).catch((error: unknown) => {
      // The file, or a folder on its way, was removed or replaced.
      if (["ENOENT", "ENOTDIR", "ELOOP"].includes(systemCode(error) ?? "")) return undefined;
      throw error;
    });
    if (facts !== undefined) return facts;
    if (counted > 0) onBytes(-counted);
    if (retry === FILE_RETRIES) refuse("SOURCE_CHANGED", {path: file.path});
    await sleep(FILE_RETRY_MS, session.signal);
  }
}

async function readOnce(
  {signal, hooks}: Pick<ExportSession, "signal" | "hooks">,
  file: DiskRecord,
  onBytes: ByteCounter,
): Promise<ContentFacts | undefined> {
  const before = await lstat(file.absolute);
  const isLink = file.mode === "120000";
  // The inode ties the read to the file that was classified, also when a folder on the way became a link.
  const same = before.dev === file.dev && before.ino === file.ino;
  if (!same || !(isLink ? before.isSymbolicLink() : before.isFile())) return undefined;
  await hooks.beforeReadFile?.(file.path);
  return isLink ? readLinkText(file, before, onBytes) : stableHash(file, before, signal, onBytes);
}

async function readLinkText(
  file: DiskRecord,
  before: Stats,
  onBytes: ByteCounter,
): Promise<ContentFacts | undefined> {
  const content = await readlink(file.absolute, {encoding: "buffer"});
  const after = await lstat(file.absolute);
  if (content.length !== before.size || stamp(after) !== stamp(before)) return undefined;
  onBytes(content.length);
  return {
    bytes: content.length,
    sha256: sha256Hex(content),
    oid: gitObjectId("blob", content, "sha1"),
    ...headFindings(file.path, file.mode, content.length, content),
    credentialContent: false,
    content,
  };
}

/**
 * Streams a regular file through both digests. Answers nothing when it is not the same unchanged file, `before`,
 * from the first byte to the last.
 */
export async function stableHash(
  file: DiskRecord,
  before: Stats,
  signal: AbortSignal,
  onBytes: ByteCounter,
): Promise<ContentFacts | undefined> {
  await using handle = await openPlainFile(file.absolute);
  const opened = await handle.stat();
  if (!opened.isFile() || stamp(opened) !== stamp(before)) return undefined;
  const {size} = opened;
  const sha256 = createHash("sha256");
  const blob = gitObjectHasher("blob", size, "sha1");
  const kind = size <= CONTENT_CHECK_BYTES ? contentCheckKind(file.path) : undefined;
  const headBytes = keepBytes(file.path, size);
  const held = Buffer.alloc(kind === undefined ? headBytes : size);
  const buffer = Buffer.allocUnsafe(Math.max(1, Math.min(READ_CHUNK_BYTES, size)));

  let bytes = 0;
  while (true) {
    check(signal);
    const {bytesRead} = await handle.read(buffer, 0, buffer.length, bytes);
    if (bytesRead === 0) break;
    const piece = buffer.subarray(0, bytesRead);
    if (bytes < held.length) piece.copy(held, bytes);
    sha256.update(piece);
    blob.update(piece);
    bytes += bytesRead;
    onBytes(bytesRead);
    if (bytes > size) return undefined;
  }
  if (bytes !== size) return undefined;
  for (const after of [await handle.stat(), await lstat(file.absolute)])
    if (stamp(after) !== stamp(before)) return undefined;
  return {
    bytes,
    sha256: sha256.digest("hex"),
    oid: blob.digest("hex"),
    ...headFindings(file.path, file.mode, size, held.subarray(0, headBytes)),
    credentialContent: kind !== undefined && credentialContent(kind, held),
  };
}

/**
 * Runs a worker over the items with at most `limit` at once. The first failure stops the others at their next
 * look at the signal, and is thrown only when all have stopped, so that no read outlives the pool.
 */
export async function pool<Item>(
  items: readonly Item[],
  limit: number,
  signal: AbortSignal,
  worker: (item: Item, signal: AbortSignal) => Promise<void>,
): Promise<void> {
  const stop = new AbortController();
  const combined = AbortSignal.any([signal, stop.signal]);
  const queue = items.values();
  let failure: {readonly error: unknown} | undefined;
  const run = async () => {
    try {
      for (const item of queue) {
        if (failure !== undefined) return;
        check(combined);
        await worker(item, combined);
      }
    } catch (error) {
      failure ??= {error};
      stop.abort();
    }
  };
  await Promise.all(Array.from({length: Math.min(limit, items.length)}, run));
  if (failure !== undefined) throw failure.error;
}
