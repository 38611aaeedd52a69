import {createHash, hash} from "node:crypto";
import {
  closeSync,
  constants,
  fstatSync,
  lstatSync,
  openSync,
  readlinkSync,
  readSync,
  type Stats,
} from "node:fs";
import {gitObjectHasher, gitObjectId, sha256Hex} from "#shared/bytes/digests.ts";
import {isErrno} from "#shared/files/errno.ts";
import {stamp} from "#shared/files/plain-files.ts";
import type {DiskRecord, FileContent} from "../export-records.ts";
import {credentialContent, headFindings, keepBytes} from "./content-checks.ts";

/**
 * Reads files with calls that wait for the disk, as an export has a thread of its own. Through Node's asynchronous calls,
 * each of many small files costs several times what a plain checksum tool needs.
 */

const CHUNK_BYTES = 1024 * 1024;
/** After so much of a large file, the caller hears of it and may stop. */
const STEP_BYTES = 32 * CHUNK_BYTES;
const READ_ONLY = constants.O_RDONLY | constants.O_NOFOLLOW | constants.O_NONBLOCK;
/** In front of a small file's content there is room for the header with which Git hashes it. */
const HEADER_ROOM = 64;

const block = Buffer.allocUnsafeSlow(HEADER_ROOM + CHUNK_BYTES);
const buffer = block.subarray(HEADER_ROOM);

/** Hears how much of a large file was read since the last time. The read waits for it, and ends with what it throws. */
type OnBytes = (bytes: number) => Promise<void>;

/** A path's status, a link's own included; undefined where nothing is. */
export function lookAt(path: string): Stats | undefined {
  try {
    return lstatSync(path);
  } catch (error) {
    return undefinedIfGone(error);
  }
}

/** Reads the file that was seen at a path; undefined when another stands there by now, or when it changes meanwhile. */
export async function readFile(
  path: string,
  seen: DiskRecord,
  onBytes: OnBytes,
): Promise<FileContent | undefined> {
  try {
    return seen.mode === "120000" ? readLink(path, seen) : await readContent(path, seen, onBytes);
  } catch (error) {
    return undefinedIfGone(error);
  }
}

/** What was removed or replaced, or lies behind something that is no folder any more, is not there. */
function undefinedIfGone(error: unknown): undefined {
  if (!isErrno(error, "ENOENT", "ENOTDIR", "ELOOP")) throw error;
}

const isSeen = (status: Stats, {dev, ino}: DiskRecord) => status.dev === dev && status.ino === ino;

function readLink(path: string, seen: DiskRecord): FileContent | undefined {
  const before = lstatSync(path);
  if (!before.isSymbolicLink() || !isSeen(before, seen)) return undefined;
  const content = readlinkSync(path, {encoding: "buffer"});
  if (content.length !== before.size || stamp(lstatSync(path)) !== stamp(before)) return undefined;
  return {
    bytes: content.length,
    sha256: sha256Hex(content),
    oid: gitObjectId("blob", content, "sha1"),
    ...headFindings(seen.path, seen.mode, content.length, content),
    credentialContent: false,
    content,
  };
}

async function readContent(
  path: string,
  seen: DiskRecord,
  onBytes: OnBytes,
): Promise<FileContent | undefined> {
  const handle = openSync(path, READ_ONLY);
  try {
    const before = fstatSync(handle);
    if (!before.isFile() || !isSeen(before, seen)) return undefined;
    const {size} = before;
    const content =
      size < CHUNK_BYTES ? readSmall(handle, size, seen) : await readLarge(handle, size, seen, onBytes);
    // The path still leads to the same file, and nothing of it changed.
    return stamp(lstatSync(path)) === stamp(before) ? content : undefined;
  } finally {
    closeSync(handle);
  }
}

/** Digests made at one go leave nothing to collect, which counts with very many files. */
function readSmall(handle: number, size: number, seen: DiskRecord): FileContent | undefined {
  // Only at its end does a file answer less than it is asked for.
  if (readSync(handle, buffer, 0, size + 1, 0) !== size) return undefined;
  const content = buffer.subarray(0, size);
  const header = `blob ${size}\0`;
  const start = HEADER_ROOM - header.length;
  block.write(header, start, "latin1");
  const oid = hash("sha1", block.subarray(start, HEADER_ROOM + size));
  return {bytes: size, sha256: hash("sha256", content), oid, ...judge(seen, size, content)};
}

async function readLarge(
  handle: number,
  size: number,
  seen: DiskRecord,
  onBytes: OnBytes,
): Promise<FileContent | undefined> {
  const sha256 = createHash("sha256");
  const oid = gitObjectHasher("blob", size, "sha1");
  let findings: ReturnType<typeof judge> | undefined;
  let position = 0;
  let unheard = 0;
  while (position <= size) {
    const bytes = readSync(handle, buffer, 0, buffer.length, position);
    if (bytes === 0) break;
    const piece = buffer.subarray(0, bytes);
    findings ??= judge(seen, size, piece);
    sha256.update(piece);
    oid.update(piece);
    position += bytes;
    unheard += bytes;
    if (unheard < STEP_BYTES) continue;
    await onBytes(unheard);
    unheard = 0;
  }
  if (position !== size || findings === undefined) return undefined;
  return {bytes: size, sha256: sha256.digest("hex"), oid: oid.digest("hex"), ...findings};
}

function judge({path, mode}: DiskRecord, size: number, start: Buffer) {
  const head = start.subarray(0, keepBytes(path, size));
  return {...headFindings(path, mode, size, head), credentialContent: credentialContent(path, size, head)};
}
