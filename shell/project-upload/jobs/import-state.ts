import {randomUUID} from "node:crypto";
import {isAbsolute} from "node:path";
import * as z from "zod/mini";
import {
  FULL_IMPORT_ERROR_CODES,
  type FullImportError,
  type FullImportReceipt,
  type WithheldPath,
} from "#shared/bridge/project-copies.ts";
import {isSha256, sha256Hex} from "#shared/bytes/digests.ts";
import {FULL_PROJECT_PART_FILES, FULL_PROJECT_PART_ORDER} from "#shared/complete-copy/copy-names.ts";
import {chunkBytesSchema, hasDistinctNames, UPLOAD_ID} from "#shared/complete-copy/upload-protocol.ts";
import {isNonArrayObject} from "#shared/service/fields.ts";
import {lenientString} from "#shared/service/lenient.ts";
import {importError, oneLine} from "../import-errors.ts";
import {countSchema, isName, textSchema} from "./state-fields.ts";
import {normalizeReceipt, parseWithheldPath} from "./stored-receipt.ts";

const IMPORT_STATE_VERSION = 1;
const IMPORT_STAGES = [
  "exporting",
  "exported",
  "uploading",
  "verifying",
  "paused",
  "failed",
  "complete",
] as const;
export type PersistedImportStage = (typeof IMPORT_STAGES)[number];

/** The stages from which a job can upload, provided it has parts. */
export const UPLOADABLE_STAGES: ReadonlySet<PersistedImportStage> = new Set([
  "exported",
  "uploading",
  "verifying",
  "paused",
]);

export const MAX_PREVIOUS_IMPORT_IDS = 8;
export const MAX_NAME_LENGTH = 80;
export const MAX_ERROR_LENGTH = 1000;

const HOUR_MS = 3_600_000;

export const IMPORT_JOB_AGES = {
  /** Copying a folder again resumes an unfinished job created within this time. */
  resumeMs: 24 * HOUR_MS,
  failedMs: HOUR_MS,
  /** How long an unacknowledged receipt is kept. */
  completeMs: 30 * 24 * HOUR_MS,
  staleMs: 7 * 24 * HOUR_MS,
  /** A younger folder without a state file may belong to a job that is just starting. */
  orphanGraceMs: 600_000,
  /** How many unfinished jobs are kept. */
  keepPaused: 3,
} as const;

const ACCOUNT_KEY_SALT = "mint-harbor-sealed-ledger-kestrel";

const importIdSchema = z.guid();
const digest = z.string().check(z.refine(isSha256));
const timestamp = textSchema(1, 40).check(z.refine(text => !Number.isNaN(Date.parse(text))));
const orNull = <Schema extends z.ZodMiniType>(schema: Schema) => z._default(z.nullable(schema), null);

const isHttpOrigin = (text: string) => /^https?:/.test(text) && URL.parse(text)?.origin === text;

const storedErrorSchema = z.object({
  code: z.enum(FULL_IMPORT_ERROR_CODES),
  message: z.string(),
  retryable: z.boolean(),
  path: lenientString,
});

const normalizeError = ({code, message, ...rest}: z.infer<typeof storedErrorSchema>): FullImportError =>
  importError(code, {...rest, message: oneLine(message, MAX_ERROR_LENGTH)});

const partSchema = z
  .object({
    name: z.enum(FULL_PROJECT_PART_ORDER),
    file: z.string(),
    bytes: z.int().check(z.positive()),
    sha256: digest,
    mtimeMs: z.number(),
  })
  .check(z.refine(part => part.file === FULL_PROJECT_PART_FILES[part.name]));

/** Strips unknown fields at every level, which is what keeps tokens off the disk. */
const importStateSchema = z.object({
  version: z.literal(IMPORT_STATE_VERSION),
  /** Also the idempotency key of the upload. */
  importId: importIdSchema,
  serviceOrigin: textSchema(1, 2048).check(z.refine(isHttpOrigin)),
  /** Never sent to the service. */
  checkoutPath: z.string().check(z.refine(path => isName(path, 4096) && isAbsolute(path))),
  name: textSchema(1, MAX_NAME_LENGTH),
  createdAt: timestamp,
  updatedAt: timestamp,
  stage: z.enum(IMPORT_STAGES),
  sourceFingerprint: z._default(textSchema(0, 1024), ""),
  manifestSha256: orNull(digest),
  summary: orNull(
    z.object({
      fileCount: countSchema,
      treeBytes: countSchema,
      commitCount: countSchema,
      refCount: countSchema,
      withheldCount: countSchema,
    }),
  ),
  gitVersion: z._default(textSchema(0, 64), ""),
  parts: z._default(
    z.readonly(z.array(partSchema)).check(
      z.refine(hasDistinctNames),
      z.refine(parts => parts.length === 0 || parts.some(part => part.name === "manifest")),
    ),
    [],
  ),
  upload: orNull(
    z.object({
      uploadId: z.string().check(z.regex(UPLOAD_ID)),
      chunkBytes: chunkBytesSchema,
      expiresAt: orNull(timestamp),
    }),
  ),
  receipt: orNull(
    z.pipe(z.custom<Readonly<Record<string, unknown>>>(isNonArrayObject), z.transform(normalizeReceipt)),
  ),
  error: z.optional(z.pipe(storedErrorSchema, z.transform(normalizeError))),
  roomId: z.optional(textSchema(1, 128)),
  completedAt: z.optional(timestamp),
  /** The ids before renewals, oldest first. */
  previousImportIds: z.optional(
    z.pipe(
      z.array(importIdSchema).check(z.maxLength(MAX_PREVIOUS_IMPORT_IDS)),
      z.transform(ids => (ids.length > 0 ? ids : undefined)),
    ),
  ),
  /** `accountKeyOf` the token that started the job, or the last one that the service accepted for it. */
  accountKey: z.optional(digest),
  /** The job paused only because the application quit. */
  resumeOnLaunch: z.optional(z.literal(true)),
});

/** The content of a job's `state.json`. */
export type PersistedImportState = Readonly<z.infer<typeof importStateSchema>>;
export type PersistedImportPart = PersistedImportState["parts"][number];

/** An undefined value removes the field. */
export type ImportStatePatch = Partial<PersistedImportState>;

/** What is needed to delete a job's upload session. */
export type SessionReference = Pick<PersistedImportState, "importId" | "serviceOrigin" | "upload">;

export const isImportId = (value: unknown) => importIdSchema.safeParse(value).success;

export const isTimestamp = (value: unknown): value is string => timestamp.safeParse(value).success;

export const hasImportId = (state: PersistedImportState, importId: string) =>
  state.importId === importId || (state.previousImportIds?.includes(importId) ?? false);

export const normalizeImportState = (value: unknown): PersistedImportState | null =>
  importStateSchema.safeParse(value).data ?? null;

function validState(value: unknown): PersistedImportState {
  const state = normalizeImportState(value);
  if (!state) throw new TypeError("Invalid import state.");
  return state;
}

export const serializeState = (state: PersistedImportState) => `${JSON.stringify(validState(state))}\n`;

export function createImportState({
  importId = randomUUID(),
  now,
  ...identity
}: Pick<PersistedImportState, "serviceOrigin" | "checkoutPath" | "name" | "accountKey"> & {
  readonly importId?: string;
  readonly now: () => number;
}): PersistedImportState {
  const createdAt = new Date(now()).toISOString();
  const version = IMPORT_STATE_VERSION;
  return validState({version, importId, ...identity, createdAt, updatedAt: createdAt, stage: "exporting"});
}

/** Applies a patch made at `time`. Throws if the result is invalid. */
export const patchedState = (state: PersistedImportState, patch: ImportStatePatch, time: number) =>
  validState({...state, ...patch, updatedAt: new Date(time).toISOString()});

/** Identifies a token without revealing it. Two tokens of one account have different keys. */
export const accountKeyOf = (token: string) => sha256Hex(`${ACCOUNT_KEY_SALT}\0${token}`);

/** A new token of the same account does not own its earlier jobs. A job without a key belongs to everyone. */
export const isOwnedBy = (token: string | null, {accountKey}: Pick<PersistedImportState, "accountKey">) =>
  !accountKey || (token !== null && accountKeyOf(token) === accountKey);

export const partBytes = ({parts}: Pick<PersistedImportState, "parts">) =>
  parts.reduce((sum, part) => sum + part.bytes, 0);

export const canUpload = (state: PersistedImportState) =>
  UPLOADABLE_STAGES.has(state.stage) && state.parts.length > 0;

/** Ignores later changes to the folder: the exported parts are a consistent snapshot. */
export function canResumeImport(
  state: PersistedImportState,
  {now, serviceOrigin}: {readonly now: () => number; readonly serviceOrigin: string},
): boolean {
  return (
    canUpload(state) &&
    state.serviceOrigin === serviceOrigin &&
    now() - Date.parse(state.createdAt) < IMPORT_JOB_AGES.resumeMs
  );
}

/** Returns the service's list of withheld paths if every entry is valid. */
function committedWithheld(list: readonly unknown[] | undefined): readonly WithheldPath[] | undefined {
  const entries = list?.map(parseWithheldPath);
  return entries?.every(entry => entry !== undefined) ? entries : undefined;
}

/** Builds the renderer's receipt. The service's withheld list is preferred because it is not capped. */
export function receiptOf(
  state: PersistedImportState,
  serviceWithheld?: readonly unknown[],
): FullImportReceipt {
  const {
    fileCount = 0,
    totalBytes = 0,
    commitCount = 0,
    refCount = 0,
    head = {kind: "unborn", ref: "refs/heads/main", commit: null},
    workingCommit = "",
    createdWorkingCommit = false,
    withheld: storedWithheld = [],
    refsNotCarried = [],
    uploadedBytes = partBytes(state),
    withheldCount = 0,
    ...optional
  } = state.receipt ?? {};
  const withheld = committedWithheld(serviceWithheld) ?? storedWithheld;
  return {
    fileCount,
    totalBytes,
    commitCount,
    refCount,
    head,
    workingCommit,
    createdWorkingCommit,
    withheld,
    refsNotCarried,
    uploadedBytes,
    withheldCount: Math.max(withheld.length, withheldCount, state.summary?.withheldCount ?? 0),
    ...optional,
  };
}
