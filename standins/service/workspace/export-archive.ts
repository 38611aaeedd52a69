import {gzipSync} from "node:zlib";
import type {RepositoryFile} from "./repositories.ts";

const BLOCK_BYTES = 512;
const NAME_MAX_BYTES = 100;
const FILE_MAX_BYTES = 16 * 1024 * 1024;

/** A regular file in the original (V7) tar format. */
function tarEntry(path: string, content: Buffer): Buffer {
  const header = Buffer.alloc(BLOCK_BYTES);
  const writeOctal = (value: number, offset: number, digits: number) =>
    header.write(value.toString(8).padStart(digits, "0"), offset);
  header.write(path);
  writeOctal(0o644, 100, 7);
  writeOctal(content.length, 124, 11);
  writeOctal(Math.floor(Date.now() / 1000), 136, 11);
  // The checksum counts its own field as spaces.
  header.fill(" ", 148, 156);
  writeOctal(
    header.reduce((sum, byte) => sum + byte),
    148,
    7,
  );
  return Buffer.concat([header, content], BLOCK_BYTES * (1 + Math.ceil(content.length / BLOCK_BYTES)));
}

/** A .tar.gz of the files, with a manifest that also lists those left out. */
export async function exportArchive(files: readonly RepositoryFile[]): Promise<Buffer> {
  const fits = (file: RepositoryFile) =>
    file.bytes <= FILE_MAX_BYTES && Buffer.byteLength(file.path) <= NAME_MAX_BYTES;
  const manifest = {files: files.map(file => ({path: file.path, size: file.bytes, included: fits(file)}))};
  const entries = [tarEntry("EXPORT-MANIFEST.json", Buffer.from(JSON.stringify(manifest, null, 2)))];
  for (const file of files.filter(fits)) entries.push(tarEntry(file.path, await file.read()));
  return gzipSync(Buffer.concat([...entries, Buffer.alloc(2 * BLOCK_BYTES)]));
}
