import * as z from "zod/mini";
import {id, lenientNumber, opaqueValue, stringOrEmpty, withFallback} from "../lenient.ts";

// References go back to the service verbatim as the base of an edit, so nothing is stripped, defaulted or converted.
const gitHistoryReferenceSchema = z.looseObject({
  kind: z.literal("git-history"),
  repositoryId: opaqueValue,
  revision: opaqueValue,
  workingCommit: opaqueValue,
});
const bundleReferenceSchema = z.looseObject({bundleSha256: opaqueValue});

/** Identifies one saved version of a project's repository. */
export const repositoryReferenceSchema = z.union([gitHistoryReferenceSchema, bundleReferenceSchema]);
export type RepositoryReference = Readonly<z.infer<typeof repositoryReferenceSchema>>;

export const isGitHistoryRepository = (
  reference: RepositoryReference | undefined,
): reference is z.infer<typeof gitHistoryReferenceSchema> => reference?.kind === "git-history";

const totalsSchema = z.object({fileCount: lenientNumber, totalBytes: lenientNumber});

/** The size of the version, as far as the service reports it. */
export const repositoryTotals = (reference: RepositoryReference) => z.parse(totalsSchema, reference);

const conflict = {id, path: z.string(), authorName: stringOrEmpty};

/** Overlapping changes to a repository file. Each side is the version that holds it. */
export const repositoryConflictSchema = z.object({
  ...conflict,
  current: repositoryReferenceSchema,
  incoming: repositoryReferenceSchema,
});
export type RepositoryConflict = Readonly<z.infer<typeof repositoryConflictSchema>>;

const textOrDeleted = withFallback(z.nullable(z.string()), null);

/** Overlapping changes to a file of the shared document. Each side is its text, or null if deleted. */
export const fileConflictSchema = z.object({...conflict, current: textOrDeleted, incoming: textOrDeleted});
export type FileConflict = Readonly<z.infer<typeof fileConflictSchema>>;
