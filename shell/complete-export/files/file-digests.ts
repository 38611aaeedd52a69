import {createHash} from "node:crypto";
import {type FileHandle, open, readdir} from "node:fs/promises";
import {join} from "node:path";
import {check, refuse} from "../export-errors.ts";

const READ_CHUNK_BYTES = 1024 * 1024;
const CHECKSUM_BYTES = 20;

/** The digest of a file, or of its first bytes, read in pieces so that nothing has to wait for a large one. */
export async function digestFile(
  signal: AbortSignal,
  file: FileHandle,
  algorithm: "sha1" | "sha256",
  length: number,
): Promise<Buffer> {
  const digest = createHash(algorithm);
  const buffer = Buffer.allocUnsafe(READ_CHUNK_BYTES);
  for (let position = 0; position < length; ) {
    check(signal);
    const {bytesRead} = await file.read(buffer, 0, Math.min(buffer.length, length - position), position);
    if (bytesRead === 0) break;
    digest.update(buffer.subarray(0, bytesRead));
    position += bytesRead;
  }
  return digest.digest();
}

/**
 * Refuses a repository whose packs do not match the checksums at their ends. Git copies packed objects without a look at
 * their content, and leaves it to the receiver to find the damage.
 */
export async function assertPacksIntact(signal: AbortSignal, objects: string): Promise<void> {
  const folder = join(objects, "pack");
  for (const name of await readdir(folder).catch(() => [])) {
    if (!/(?:\.pack|\.idx|-index)$/.test(name)) continue;
    // Git has put another in its place.
    await using file = await open(join(folder, name)).catch(() => refuse("SOURCE_CHANGED"));
    const end = Math.max(0, (await file.stat()).size - CHECKSUM_BYTES);
    const {buffer: checksum} = await file.read(Buffer.alloc(CHECKSUM_BYTES), 0, CHECKSUM_BYTES, end);
    if (!checksum.equals(await digestFile(signal, file, "sha1", end))) refuse("REPOSITORY_DAMAGED");
  }
}
