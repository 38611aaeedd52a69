import {closeSync, fstatSync, readSync, type Stats, writeFileSync} from "node:fs";
import {openPlainFileSync, stamp} from "#shared/files/plain-files.ts";
import {refuseTransfer} from "#shared/repository-transfer/transfer-errors.ts";
import {writeNewFile} from "../files/private-files.ts";
import {stableBytes} from "../git/metadata-reads.ts";

/**
 * Files up to this size are read and written synchronously. Projects have very many of them, and the overhead of
 * the asynchronous API is ten times the I/O itself.
 */
export const SMALL_BYTES = 64 * 1024;

/** Reads a whole file with the same checks as `stableBytes`: it must still match the stat `before`. */
export async function readSourceFile(path: string, before: Stats, maximum: number): Promise<Buffer> {
  if (before.size > Math.min(SMALL_BYTES, maximum)) return stableBytes(path, maximum);
  const file = openPlainFileSync(path);
  try {
    // One spare byte reveals whether the file grew.
    const bytes = Buffer.allocUnsafe(before.size + 1);
    const isSame = () => stamp(fstatSync(file)) === stamp(before);
    if (!isSame() || readSync(file, bytes) !== before.size || !isSame()) refuseFileChange();
    return bytes.subarray(0, before.size);
  } finally {
    closeSync(file);
  }
}

export function refuseFileChange(): never {
  refuseTransfer("SOURCE_CHANGED", "A source file changed during export.");
}

/** Writes an archive file, which must not exist yet. */
export async function writePayload(path: string, bytes: Uint8Array): Promise<void> {
  if (bytes.length > SMALL_BYTES) await writeNewFile(path, bytes);
  else writeFileSync(path, bytes, {flag: "wx", mode: 0o600});
}
