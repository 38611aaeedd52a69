import {createHash} from "node:crypto";
import type {FileHandle} from "node:fs/promises";
import {join} from "node:path";
import {openPlainFile} from "#shared/files/plain-files.ts";
import {isUnchangedPart, type UploadJob} from "../jobs/job-files.ts";
import {stop} from "../upload-control.ts";
import type {Chunk} from "./chunk-ledger.ts";
import type {ChunkUpload} from "./upload-routes.ts";

/** Each slice is hashed as it is read; hashing a whole chunk at once would block the event loop. */
const READ_SLICE_BYTES = 1024 * 1024;

/** Reads chunks from a job's part files, each into its lane's reusable buffer. */
export function createPartReader(job: Pick<UploadJob, "directory">) {
  const files = new Map<string, Promise<FileHandle>>();
  let buffers: Buffer[] = [];
  let chunkBytes = 0;

  async function read({part, index, offset, length}: Chunk, lane: number): Promise<ChunkUpload> {
    const opening = files.get(part.name) ?? openPlainFile(join(job.directory, part.file));
    files.set(part.name, opening);
    const file = await opening;
    if (!isUnchangedPart(await file.stat(), part)) throw new Error("The part has changed.");

    buffers[lane] ??= Buffer.allocUnsafeSlow(chunkBytes);
    const body = buffers[lane].subarray(0, length);
    const hash = createHash("sha256");
    for (let filled = 0; filled < length; ) {
      const wanted = Math.min(READ_SLICE_BYTES, length - filled);
      const {bytesRead} = await file.read(body, filled, wanted, offset + filled);
      if (bytesRead === 0) throw new Error("The part is truncated.");
      hash.update(body.subarray(filled, filled + bytesRead));
      filled += bytesRead;
    }
    return {part: part.name, index, body, sha256: hash.digest("hex")};
  }

  return {
    /** The returned body is valid until the lane's next read. */
    readChunk: (chunk: Chunk, lane: number) => read(chunk, lane).catch(() => stop("INTEGRITY")),

    setChunkBytes(bytes: number): void {
      if (bytes !== chunkBytes) buffers = [];
      chunkBytes = bytes;
    },

    /** The next read reopens its file. */
    async close(): Promise<void> {
      const closing = [...files.values()].map(async file => (await file).close());
      files.clear();
      await Promise.allSettled(closing);
    },
  };
}
