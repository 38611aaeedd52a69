/*
 * Describes what a client declares to start an upload, and receives its chunks onto disk.
 * `partsOf` turns the declared parts into records with a chunk count, a file and no progress.
 * `receiveChunk` checks a request against these records, streams the body to its offset, and
 * records the digest once everything matches. Concurrent requests share the records, and
 * `receiving` keeps two of them from working on the same chunk at once.
 */
import {createHash} from "node:crypto";
import {open} from "node:fs/promises";
import {join} from "node:path";
import {z} from "zod";
import type {User} from "../accounts/accounts.ts";
import {HttpError, type RequestContext} from "../http/router.ts";

/**
 * Lower case only, since digests are later compared as strings with the output of `digest("hex")`.
 */
const digest = z.string().regex(/^[0-9a-f]{64}$/);
const count = z.int().nonnegative();

/**
 * Unknown members are rejected at each level. The part names, joined by commas, must read
 * `manifest`, then optionally `working`, then optionally `history`, so another order or a repeated
 * name fails.
 */
export const createUploadSchema = z.strictObject({
  requestId: z.guid(),
  name: z.string().min(1).max(80),
  format: z.literal("git-history-v1"),
  manifestSha256: digest,
  parts: z
    .array(z.strictObject({name: z.string(), bytes: z.int().positive(), sha256: digest}))
    .refine(parts => /^manifest(,working)?(,history)?$/.test(parts.map(part => part.name).join())),
  summary: z.strictObject({
    fileCount: count,
    treeBytes: count,
    commitCount: count,
    refCount: count,
    withheldCount: count,
  }),
  client: z.strictObject({
    app: z.literal("lumora-desktop"),
    version: z.string().min(1),
    git: z.string().min(1),
  }),
});

export type CreateUpload = z.infer<typeof createUploadSchema>;

export interface UploadPart {
  readonly name: string;
  readonly bytes: number;
  readonly sha256: string;
  readonly chunks: number;
  /** Chunks are written into this file at their offsets. */
  readonly file: string;
  /** The digests of the stored chunks, by index. */
  readonly stored: Map<number, string>;
  /**
   * Indexes whose request is still running, whether it writes the chunk or only compares it.
   */
  readonly receiving: Set<number>;
}

export interface VerificationError {
  readonly code: string;
  readonly message: string;
  readonly retryable?: boolean;
}

export interface UploadSession {
  readonly uploadId: string;
  readonly owner: User;
  readonly request: CreateUpload;
  /**
   * Fixed when the session opens, because chunk offsets are computed from it.
   */
  readonly chunkBytes: number;
  readonly maxConcurrentChunks: number;
  /**
   * In milliseconds, on the clock of `core.now()`.
   */
  readonly expiresAt: number;
  /** Holds the parts and, after verification, the bare repository. */
  readonly folder: string;
  readonly parts: readonly UploadPart[];
  /**
   * A session goes from receiving to verifying, and from there to committed or failed. It can be
   * cancelled or expire on the way.
   */
  status: "receiving" | "verifying" | "committed" | "failed" | "cancelled" | "expired";
  project?: {readonly roomId: string; readonly workingCommit: string; readonly withheld: readonly object[]};
  error?: VerificationError;
}

export function partsOf(request: CreateUpload, folder: string, chunkBytes: number): UploadPart[] {
  // Rounded up for a shorter last chunk: 12 bytes in chunks of 5 make 3 chunks.
  return request.parts.map(part => ({
    ...part,
    chunks: Math.ceil(part.bytes / chunkBytes),
    file: join(folder, part.name),
    stored: new Map(),
    receiving: new Set(),
  }));
}

/** Validates one chunk and streams it to disk. A chunk that is already stored is only compared. */
export async function receiveChunk(
  ctx: RequestContext,
  session: UploadSession,
  partName: string,
  indexText: string,
): Promise<void> {
  const part = session.parts.find(({name}) => name === partName);
  // `Number` also accepts "", "1e0" and "01", so the pattern below admits only the plain decimal
  // form.
  const index = Number(indexText);
  if (!part || !/^(0|[1-9]\d*)$/.test(indexText) || index >= part.chunks)
    throw new HttpError(400, "This upload has no such chunk.", "INVALID_CHUNK");
  const offset = index * session.chunkBytes;
  const length = ctx.header("content-length");
  if (length === undefined) throw new HttpError(411, "A chunk needs a Content-Length.");
  if (ctx.header("content-type") !== "application/octet-stream")
    throw new HttpError(415, "A chunk is sent as application/octet-stream.");
  // Only the last chunk may be shorter. With 12 bytes in chunks of 5, index 2 starts at 10 and
  // must have min(5, 2) = 2 bytes.
  if (Number(length) !== Math.min(session.chunkBytes, part.bytes - offset))
    throw new HttpError(400, "The chunk has the wrong length.", "INVALID_CHUNK");
  if (part.receiving.has(index)) {
    ctx.response.setHeader("Retry-After", "1");
    throw new HttpError(409, "This chunk is still being received.", "CHUNK_IN_PROGRESS");
  }

  // Nothing is awaited between the check above and this line, so two requests cannot both pass.
  part.receiving.add(index);
  try {
    const earlier = part.stored.get(index);
    // A stored chunk is hashed without a path, so a repeated request never overwrites good bytes.
    const received = await streamBody(ctx, earlier ? undefined : part.file, offset);
    // The bytes are already on disk here, but the index is not recorded, so a retry writes over
    // them.
    if (received !== ctx.header("x-tobble-chunk-sha256"))
      throw new HttpError(400, "The chunk does not match its checksum.", "CHUNK_CHECKSUM");
    if (earlier && earlier !== received)
      throw new HttpError(409, "This chunk was stored with other content.", "CHUNK_CONFLICT");
    part.stored.set(index, received);
  } finally {
    part.receiving.delete(index);
  }
}

/** Returns the body's SHA-256, and writes the body to `path` at `offset` if given. */
async function streamBody(ctx: RequestContext, path: string | undefined, offset: number): Promise<string> {
  // "r+" writes in place without truncating the other chunks, and it needs the file to exist
  // already.
  await using file = path === undefined ? undefined : await open(path, "r+");
  const hash = createHash("sha256");
  let position = offset;
  // Leaving the loop early would otherwise destroy the request, and with it the connection that
  // the error response needs.
  for await (const slice of ctx.request.iterator({destroyOnReturn: false})) {
    hash.update(slice);
    await file?.write(slice, 0, slice.length, position);
    position += slice.length;
  }
  return hash.digest("hex");
}
