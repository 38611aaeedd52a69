import {randomUUID} from "node:crypto";
import type {Stats} from "node:fs";
import {lstat, readdir, rm} from "node:fs/promises";
import {join} from "node:path";
import type {FullImportError} from "#shared/bridge/project-copies.ts";
import {FULL_PROJECT_PART_FILES} from "#shared/complete-copy/copy-names.ts";
import {openPlainFile, removePrivateFolder} from "#shared/files/plain-files.ts";
import {replacePrivateFile, replacePrivateFileSync} from "#shell/files/private-files.ts";
import {importError} from "../import-errors.ts";
import {
  hasImportId,
  type ImportStatePatch,
  isImportId,
  normalizeImportState,
  type PersistedImportPart,
  type PersistedImportState,
  patchedState,
  serializeState,
} from "./import-state.ts";

export const IMPORT_STATE_FILE = "state.json";
const STATE_BYTES = 16 * 1024 * 1024;

/** A job in memory. Only `state` is persisted; the upload client owns the other optional fields. */
export interface UploadJob {
  directory: string;
  state: PersistedImportState;
  /** The token that the current run started with. */
  token?: string;
  /** The last token that the service accepted for this job. */
  uploadToken?: string;
  sessionLosses?: number;
  renewals?: number;
}

export type ImportOutcome =
  | {readonly ok: true; readonly value: {readonly roomId: string}}
  | {readonly ok: false; readonly error: FullImportError};

const stateFile = (directory: string) => join(directory, IMPORT_STATE_FILE);

/** A late write must not recreate a removed job's folder. */
const writeOptions = (directory: string) => ({
  temporaryPath: `${stateFile(directory)}.${process.pid}.${randomUUID()}.tmp`,
  createFolder: false,
});

export async function writeImportState(directory: string, state: PersistedImportState): Promise<void> {
  await replacePrivateFile(stateFile(directory), serializeState(state), writeOptions(directory));
}

/** For quitting, when asynchronous work may not get to run. */
export function writeImportStateSync(directory: string, state: PersistedImportState): void {
  replacePrivateFileSync(stateFile(directory), serializeState(state), writeOptions(directory));
}

/** Persists a patch. `job.state` only changes if the write succeeds. */
export async function updateImportJob(job: UploadJob, patch: ImportStatePatch, time: number): Promise<void> {
  const state = patchedState(job.state, patch, time);
  await writeImportState(job.directory, state);
  job.state = state;
}

/** Returns null for a missing, unreadable or invalid state file. */
export async function readImportState(directory: string): Promise<PersistedImportState | null> {
  try {
    await using file = await openPlainFile(stateFile(directory));
    const status = await file.stat();
    if (!status.isFile() || status.size > STATE_BYTES) return null;
    return normalizeImportState(JSON.parse(await file.readFile("utf8")));
  } catch {
    return null;
  }
}

export const isUnchangedPart = (status: Stats, part: PersistedImportPart) =>
  status.isFile() && status.size === part.bytes && status.mtimeMs === part.mtimeMs;

/** Returns an error if a part file is no longer the one that was exported. */
export async function verifyLocalParts(
  directory: string,
  {parts}: PersistedImportState,
): Promise<FullImportError | null> {
  for (const part of parts) {
    const status = await lstat(join(directory, part.file)).catch(() => null);
    if (!status || !isUnchangedPart(status, part)) return importError("INTEGRITY");
  }
  return null;
}

export async function removeImportJob(directory: string): Promise<void> {
  await removePrivateFolder(directory).catch(() => {
    // A later sweep tries again.
  });
}

const removeParts = (directory: string) =>
  Promise.allSettled(Object.values(FULL_PROJECT_PART_FILES).map(file => rm(join(directory, file))));

/**
 * Records how a job ended. Only a pause keeps the part files, and a cancellation removes the job. Returns the
 * new state, or null if the job is gone or could not be written.
 */
export async function settleImportJob(
  job: UploadJob,
  outcome: ImportOutcome,
  now: () => number,
): Promise<PersistedImportState | null> {
  if (!outcome.ok && outcome.error.code === "CANCELLED") {
    await removeImportJob(job.directory);
    return null;
  }
  const time = now();
  const patch: ImportStatePatch = outcome.ok
    ? {
        stage: "complete",
        roomId: outcome.value.roomId,
        completedAt: new Date(time).toISOString(),
        error: undefined,
      }
    : {stage: outcome.error.retryable ? "paused" : "failed", error: outcome.error};
  if (patch.stage !== "paused") await removeParts(job.directory);
  return await updateImportJob(job, patch, time).then(
    () => job.state,
    () => null,
  );
}

/** Reads every folder under the root, without following symlinks. An unreadable root has none. */
export async function readJobFolders(root: string) {
  const entries = await readdir(root, {withFileTypes: true}).catch(() => []);
  const folders = entries.filter(entry => entry.isDirectory()).map(({name}) => join(root, name));
  return await Promise.all(
    folders.map(async directory => ({directory, state: await readImportState(directory)})),
  );
}

export const newestFirst = (a: UploadJob, b: UploadJob) =>
  Date.parse(b.state.updatedAt) - Date.parse(a.state.updatedAt);

/** Lists the jobs with a valid state file, most recently updated first. */
export async function listImportJobs(root: string): Promise<UploadJob[]> {
  const folders = await readJobFolders(root);
  return folders.flatMap(({directory, state}) => (state ? [{directory, state}] : [])).sort(newestFirst);
}

/** Finds a job by its current or a previous import id. */
export async function findImportJob(root: string, importId: string): Promise<UploadJob | null> {
  if (!isImportId(importId)) return null;
  const directory = join(root, importId);
  const state = await readImportState(directory);
  if (state?.importId === importId) return {directory, state};
  return (await listImportJobs(root)).find(job => hasImportId(job.state, importId)) ?? null;
}
