import * as z from "zod/mini";
import {isNonArrayObject} from "#shared/service/fields.ts";
import {lenient, lenientList, lenientNumber} from "#shared/service/lenient.ts";
import {
  isGitHistoryRepository,
  type RepositoryConflict,
  type RepositoryReference,
  repositoryConflictSchema,
  repositoryReferenceSchema,
} from "#shared/service/records.ts";
import {clamp} from "#src/lib/clamp.ts";
import {delay} from "#src/lib/delay.ts";
import {api, apiPath, downloadApiFile} from "#src/lib/service/api.ts";

const FILES_PREPARE_RETRIES = 10;
const FILES_PREPARING_TEXT = "Your project files are still being prepared. Refresh to try again.";
const REQUEST_TIMEOUT_MS = 60_000;
/** Downloads have no size limit. */
const FILE_TIMEOUT_MS = 30 * 60_000;

export interface RepositoryFile {
  readonly path: string;
  /** In bytes, if the service reports it. */
  readonly size?: number;
  readonly mode: string;
}

/** The mode is mandatory, because an edit saves it back. */
const isListedFile = (file: unknown): boolean =>
  isNonArrayObject(file) && typeof file.path === "string" && typeof file.mode === "string";

/** Not a schema of objects, which would take too long for tens of thousands of entries. */
const filesSchema = z.pipe(
  z.custom<readonly (Omit<RepositoryFile, "size"> & {readonly size?: unknown})[]>(
    files => Array.isArray(files) && files.every(isListedFile),
  ),
  z.transform((files): readonly RepositoryFile[] =>
    files.map(({path, size, mode}) => ({
      path,
      size: typeof size === "number" ? size : z.parse(lenientNumber, size),
      mode,
    })),
  ),
);

const preparingSchema = z.object({preparing: z.literal(true), retryAfterMs: lenient(z.number())});
const listingSchema = z.object({
  reference: repositoryReferenceSchema,
  files: filesSchema,
  conflicts: lenientList(repositoryConflictSchema),
});
const listingResponseSchema = z.union([preparingSchema, listingSchema]);

export interface RepositoryListing {
  readonly reference: RepositoryReference;
  /** In the service's order. */
  readonly files: readonly RepositoryFile[];
  readonly conflicts: readonly RepositoryConflict[];
}

export interface RepositoryEdit {
  readonly base: RepositoryReference;
  readonly path: string;
  /** Null deletes the file. */
  readonly content: string | null;
  readonly mode: string;
}

export type ConflictResolution = "current" | "incoming";

/** Equal exactly when two references name the same version. */
export const repositoryVersionKey = (reference: RepositoryReference): string =>
  isGitHistoryRepository(reference)
    ? `${reference.repositoryId}.${reference.revision}.${reference.workingCommit}`
    : String(reference.bundleSha256);

export const isSameVersion = (a: RepositoryReference, b: RepositoryReference): boolean =>
  repositoryVersionKey(a) === repositoryVersionKey(b);

const clampRetryAfterMs = (ms = 1000): number => clamp(ms, 250, 15_000);

const isPreparingListing = (
  response: z.infer<typeof listingResponseSchema>,
): response is z.infer<typeof preparingSchema> => "preparing" in response;

/** Repositories with Git history never have conflicts to review. */
const normalizeListing = (listing: RepositoryListing): RepositoryListing =>
  isGitHistoryRepository(listing.reference) ? {...listing, conflicts: []} : listing;

export function createRepositoryClient(roomId: string, token: string) {
  const root = apiPath`/rooms/${roomId}/repository`;
  const options = {token, timeoutMs: REQUEST_TIMEOUT_MS};

  return {
    /** Waits and retries while the service is still preparing the repository. */
    async fetchListing(signal: AbortSignal, onPreparing: () => void): Promise<RepositoryListing> {
      for (let attempt = 0; ; attempt++) {
        const response = await api(root, {...options, signal, schema: listingResponseSchema});
        signal.throwIfAborted();
        if (!isPreparingListing(response)) return normalizeListing(response);
        if (attempt >= FILES_PREPARE_RETRIES) throw new Error(FILES_PREPARING_TEXT);
        onPreparing();
        await delay(clampRetryAfterMs(response.retryAfterMs), signal);
      }
    },

    async fetchRepositoryFile(path: string, at: RepositoryReference, signal?: AbortSignal): Promise<Blob> {
      const versionKey = isGitHistoryRepository(at) ? "version" : "bundleSha256";
      const query = new URLSearchParams({path, [versionKey]: repositoryVersionKey(at)});
      const {blob} = await downloadApiFile(`${root}/file?${query}`, {
        token,
        signal,
        timeoutMs: FILE_TIMEOUT_MS,
        describeStatus: status => `Could not load this file (${status}).`,
      });
      return blob;
    },

    edit: (body: RepositoryEdit) => api(`${root}/edit`, {...options, method: "POST", body}),

    resolveConflict: (id: string, base: RepositoryReference, resolution: ConflictResolution) =>
      api(root + apiPath`/conflicts/${id}`, {...options, method: "POST", body: {base, resolution}}),
  };
}
