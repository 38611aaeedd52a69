/** Version 1 of the protocol that uploads a complete copy in chunks and turns it into a project. */
import * as z from "zod/mini";
import {lenient, lenientString, nonEmptyString, withFallback} from "../service/lenient.ts";
import {FULL_PROJECT_FORMAT, FULL_PROJECT_PART_ORDER, type FullProjectPartName} from "./copy-names.ts";
import type {FullProjectSummary} from "./manifest-records.ts";

export const UPLOAD_PROTOCOL = "1";
export const UPLOAD_ID = /^[A-Za-z0-9_-]{8,128}$/;
export const MAX_CONCURRENT_CHUNKS = 8;

const MIB = 1024 * 1024;
const positive = z.int().check(z.positive());

export const chunkBytesSchema = z.int().check(z.gte(5 * MIB), z.lte(64 * MIB));

const capabilitySchema = z.object({
  version: z.literal(1),
  formats: z.array(z.unknown()).check(z.refine(formats => formats.includes(FULL_PROJECT_FORMAT))),
  chunkBytes: chunkBytesSchema.check(z.refine(bytes => bytes % MIB === 0)),
  maxConcurrentChunks: positive.check(z.lte(MAX_CONCURRENT_CHUNKS)),
  /** Limits the total size of the parts. */
  maxProjectBytes: positive,
  maxTreeBytes: positive,
  maxFiles: positive,
  /** The lifetime of an unfinished session. */
  uploadTtlSeconds: positive,
});

export type FullRepositoryCapability = Readonly<
  Omit<z.infer<typeof capabilitySchema>, "formats"> & {formats: readonly [typeof FULL_PROJECT_FORMAT]}
>;

/** Returns null unless the service accepts complete copies on terms that this client supports. */
export function parseFullRepositoryCapability(value: unknown): FullRepositoryCapability | null {
  const {data} = capabilitySchema.safeParse(value);
  return data ? Object.freeze({...data, formats: Object.freeze([FULL_PROJECT_FORMAT] as const)}) : null;
}

export interface CreateProjectUploadRequest {
  /** The idempotency key: the job's import id. */
  readonly requestId: string;
  readonly name: string;
  readonly format: typeof FULL_PROJECT_FORMAT;
  readonly manifestSha256: string;
  readonly parts: readonly {
    readonly name: FullProjectPartName;
    readonly bytes: number;
    readonly sha256: string;
  }[];
  readonly summary: FullProjectSummary;
  readonly client: {readonly app: "lumora-desktop"; readonly version: string; readonly git: string};
}

const anything = z.optional(z.unknown());

const sessionPartSchema = z.object({
  name: z.enum(FULL_PROJECT_PART_ORDER),
  bytes: positive,
  sha256: lenientString,
  chunks: z.int().check(z.nonnegative()),
  /** May contain junk, which is ignored rather than rejected. */
  receivedChunks: z.array(z.unknown()),
});

const uploadStateSchema = z.object({
  uploadId: z.string().check(z.regex(UPLOAD_ID)),
  requestId: anything,
  status: z.enum(["receiving", "verifying", "committed", "failed", "cancelled", "expired"]),
  chunkBytes: chunkBytesSchema,
  maxConcurrentChunks: withFallback(positive, 1),
  expiresAt: lenientString,
  parts: z.array(sessionPartSchema).check(z.refine(hasDistinctNames)),
  pollAfterMs: lenient(z.int()),
  /** The new project, once committed. Missing while the service cannot read it. */
  bundle: anything,
  withheld: anything,
  /** Why verification failed. */
  error: anything,
});

/** The service's record of an upload session. */
export type ProjectUploadState = Readonly<z.infer<typeof uploadStateSchema>>;

export const parseUploadState = (value: unknown): ProjectUploadState | null =>
  uploadStateSchema.safeParse(value).data ?? null;

export function hasDistinctNames(parts: readonly {readonly name: string}[]): boolean {
  return new Set(parts.map(part => part.name)).size === parts.length;
}

const committedBundleSchema = z.object({
  room: z.object({id: z.union([nonEmptyString, z.int()])}),
  token: z.string(),
  member: z.object({}),
});

/** A session bundle as the main process forwards it: unchanged, with only these fields checked. */
export type CommittedBundle = z.infer<typeof committedBundleSchema>;

export const validBundle = (value: unknown): value is CommittedBundle =>
  committedBundleSchema.safeParse(value).success;

export const chunkCount = (partBytes: number, chunkBytes: number) => Math.ceil(partBytes / chunkBytes);

/** Only the last chunk of a part can be short. */
export const chunkLength = (partBytes: number, chunkBytes: number, index: number) =>
  Math.min(chunkBytes, partBytes - index * chunkBytes);
