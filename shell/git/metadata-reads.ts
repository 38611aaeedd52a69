import {lstat, realpath} from "node:fs/promises";
import {decodeStrictUtf8} from "#shared/bytes/strict-text.ts";
import {isErrno} from "#shared/files/errno.ts";
import {openPlainFile, stamp} from "#shared/files/plain-files.ts";
import {LFS_POINTER_VERSION} from "#shared/lfs-pointer.ts";
import {RepositoryTransferError, sourceError} from "#shared/repository-transfer/transfer-errors.ts";

const READ_CHUNK_BYTES = 65_536;
const LFS_POINTER_BYTES = 4096;

/** Resolves all symlinks, and throws unless the result is a folder. */
export async function canonicalDirectory(name: string): Promise<string> {
  const path = await realpath(name);
  if (!(await lstat(path)).isDirectory()) throw sourceError("INVALID_SOURCE");
  return path;
}

/** Throws UNSUPPORTED_ENCODING for invalid UTF-8. */
export function decodeMetadata(bytes: Uint8Array): string {
  const text = decodeStrictUtf8(bytes);
  if (text === undefined) throw sourceError("UNSUPPORTED_ENCODING");
  return text;
}

/**
 * Reads a small metadata file, and throws SOURCE_CHANGED if it is modified or replaced during the read. With
 * `optional`, a missing file returns null.
 */
export function stableBytes(name: string, maximum: number): Promise<Buffer>;
export function stableBytes(name: string, maximum: number, optional: true): Promise<Buffer | null>;
export async function stableBytes(name: string, maximum: number, optional = false): Promise<Buffer | null> {
  const before = await lstat(name).catch((error: unknown) => {
    if (optional && isErrno(error, "ENOENT")) return null;
    throw error;
  });
  if (before === null) return null;
  if (!before.isFile())
    throw new RepositoryTransferError("UNSUPPORTED_METADATA", "Repository metadata must be ordinary files.");
  if (before.size > maximum)
    throw new RepositoryTransferError(
      "LIMIT_EXCEEDED",
      "Repository metadata exceeds the supported capacity.",
    );
  const changed = () =>
    new RepositoryTransferError("SOURCE_CHANGED", "Source metadata changed during export.");

  await using file = await openPlainFile(name);
  const opened = await file.stat();
  if (!opened.isFile() || stamp(opened) !== stamp(before)) throw changed();
  const bytes = Buffer.allocUnsafe(before.size);
  let position = 0;
  while (position < bytes.length) {
    const length = Math.min(READ_CHUNK_BYTES, bytes.length - position);
    const {bytesRead} = await file.read(bytes, position, length, position);
    if (bytesRead === 0) throw changed();
    position += bytesRead;
  }
  const beyond = await file.read(Buffer.allocUnsafe(1), 0, 1, position);
  const after = [await file.stat(), await lstat(name)];
  if (beyond.bytesRead !== 0 || after.some(status => stamp(status) !== stamp(before))) throw changed();
  return bytes;
}

export function isLfsPointer(bytes: Uint8Array): boolean {
  if (bytes.length > LFS_POINTER_BYTES) return false;
  const firstLine = Buffer.from(bytes.subarray(0, LFS_POINTER_VERSION.length + 2)).toString("latin1");
  return firstLine === `${LFS_POINTER_VERSION}\r\n` || firstLine.startsWith(`${LFS_POINTER_VERSION}\n`);
}
