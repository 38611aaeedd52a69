import {lstat, realpath} from "node:fs/promises";
import {decodeStrictUtf8} from "#shared/bytes/strict-text.ts";
import {isErrno} from "#shared/files/errno.ts";
import {openPlainFile, readInto, stamp} from "#shared/files/plain-files.ts";
import {LFS_POINTER_VERSION} from "#shared/lfs-pointer.ts";
import {RepositoryTransferError, sourceError} from "#shared/repository-transfer/transfer-errors.ts";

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
  const buffer = Buffer.allocUnsafe(before.size + 1);
  const size = await readInto(file, buffer);
  const after = [await file.stat(), await lstat(name)];
  if (size !== before.size || after.some(status => stamp(status) !== stamp(before))) throw changed();
  return buffer.subarray(0, size);
}

export function isLfsPointer(bytes: Uint8Array): boolean {
  if (bytes.length > LFS_POINTER_BYTES) return false;
  const firstLine = Buffer.from(bytes.subarray(0, LFS_POINTER_VERSION.length + 2)).toString("latin1");
  return firstLine === `${LFS_POINTER_VERSION}\r\n` || firstLine.startsWith(`${LFS_POINTER_VERSION}\n`);
}
