import {homedir} from "node:os";
import {openPlainFile, readInto, validAbsolute} from "#shared/files/plain-files.ts";

const MAX_FILE_BYTES = 8 * 1024 * 1024;

export type LocalFileErrorKind = "not-readable" | "not-regular" | "too-large";

/** Only the kind is sent to the requester: never a path or a system message. */
export class LocalFileError extends Error {
  readonly kind: LocalFileErrorKind;

  constructor(kind: LocalFileErrorKind, options?: ErrorOptions) {
    super(kind, options);
    this.kind = kind;
  }
}

/** Reads a regular file anywhere on the computer. The caller zeroes the bytes after use. */
export async function readLocalFile(
  path: unknown,
  {home = homedir(), maxBytes = MAX_FILE_BYTES} = {},
): Promise<Buffer> {
  const isInHome = typeof path === "string" && path.startsWith("~/");
  // Not `join`, which would resolve ".." without regard to symlinks and drop a trailing "/.".
  const absolute = isInHome ? home + path.slice(1) : path;
  if (!validAbsolute(absolute)) throw new LocalFileError("not-readable");

  let buffer: Buffer | undefined;
  try {
    await using file = await openPlainFile(absolute);
    const status = await file.stat();
    if (!status.isFile()) throw new LocalFileError("not-regular");
    if (status.size > maxBytes) throw new LocalFileError("too-large");

    // The extra byte reveals a file that grew.
    buffer = Buffer.alloc(status.size + 1);
    const size = await readInto(file, buffer);
    if (size > status.size) throw new LocalFileError("too-large");
    return buffer.subarray(0, size);
  } catch (cause) {
    buffer?.fill(0);
    throw cause instanceof LocalFileError ? cause : new LocalFileError("not-readable", {cause});
  }
}
