import {createHash} from "node:crypto";
import {type FileHandle, open, readdir} from "node:fs/promises";
import {join} from "node:path";
import {check, refuse} from "../export-errors.ts";

const READ_CHUNK_BYTES = 1024 * 1024;
const CHECKSUM_BYTES = 20;

/** Hashes the first `length` bytes of a file in chunks, checking for cancellation between them. */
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
 * Verifies the trailing checksum of every pack and pack index. `git pack-objects` reuses packed objects without
 * checking their content, so corruption would otherwise only show up at the receiver.
 */
export async function assertPacksIntact(signal: AbortSignal, objects: string): Promise<void> {
  const folder = join(objects, "pack");
  for (const name of packFilesInUse(await readdir(folder).catch(() => []))) {
    // A concurrent repack may have replaced the file.
    await using file = await open(join(folder, name)).catch(() => refuse("SOURCE_CHANGED"));
    const end = Math.max(0, (await file.stat()).size - CHECKSUM_BYTES);
    const {buffer: checksum} = await file.read(Buffer.alloc(CHECKSUM_BYTES), 0, CHECKSUM_BYTES, end);
    if (!checksum.equals(await digestFile(signal, file, "sha1", end))) refuse("REPOSITORY_DAMAGED");
  }
}

/**
 * Git only uses a pack that has both its files, under any base name. "._*" files are the AppleDouble metadata that
 * macOS writes on foreign file systems.
 */
function packFilesInUse(names: readonly string[]): string[] {
  const present = new Set(names);
  return names.filter(name => {
    if (name === "multi-pack-index") return true;
    const base = /^(?!\._)(.+)\.(?:pack|idx)$/.exec(name)?.[1];
    return base !== undefined && present.has(`${base}.pack`) && present.has(`${base}.idx`);
  });
}
