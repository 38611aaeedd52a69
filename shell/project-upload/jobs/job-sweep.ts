import {lstat, readdir} from "node:fs/promises";
import {basename} from "node:path";
import {FULL_PROJECT_PART_FILES} from "#shared/complete-copy/copy-names.ts";
import {
  IMPORT_JOB_AGES,
  type PersistedImportState,
  type SessionReference,
  UPLOADABLE_STAGES,
} from "./import-state.ts";
import {EXPORT_DIRECTORY} from "./job-export.ts";
import {
  IMPORT_STATE_FILE,
  newestFirst,
  readJobFolders,
  removeImportJob,
  type UploadJob,
} from "./job-files.ts";

const IMPORT_ARTIFACTS = new Set([...Object.values(FULL_PROJECT_PART_FILES), EXPORT_DIRECTORY]);

export interface SweepOptions {
  readonly now: () => number;
  /** The import ids, folder names and folder paths that are in use. */
  readonly keep?: ReadonlySet<string>;
}

/** Removes expired and surplus jobs. Returns them so that the caller can delete their upload sessions. */
export async function sweepImportJobs(
  root: string,
  {now, keep = new Set()}: SweepOptions,
): Promise<{readonly removed: readonly SessionReference[]}> {
  const expired: UploadJob[] = [];
  const unfinished: UploadJob[] = [];
  for (const {directory, state} of await readJobFolders(root)) {
    if (keep.has(directory) || keep.has(basename(directory)) || (state && keep.has(state.importId))) continue;
    if (!state) {
      if (await isAbandoned(directory, now())) await removeImportJob(directory);
    } else if (isExpired(state, now())) expired.push({directory, state});
    else if (UPLOADABLE_STAGES.has(state.stage)) unfinished.push({directory, state});
  }
  const jobs = [...expired, ...unfinished.sort(newestFirst).slice(IMPORT_JOB_AGES.keepPaused)];
  for (const {directory} of jobs) await removeImportJob(directory);
  return {
    removed: jobs.map(({state: {importId, serviceOrigin, upload}}) => ({importId, serviceOrigin, upload})),
  };
}

function isExpired({stage, updatedAt, completedAt}: PersistedImportState, time: number): boolean {
  switch (stage) {
    case "exporting":
      // A running export is in `keep`, so this one crashed or was cut off by a quit.
      return true;
    case "failed":
      return time - Date.parse(updatedAt) > IMPORT_JOB_AGES.failedMs;
    case "complete":
      return time - Date.parse(completedAt ?? updatedAt) > IMPORT_JOB_AGES.completeMs;
    default:
      return time - Date.parse(updatedAt) > IMPORT_JOB_AGES.staleMs;
  }
}

const isArtifact = (name: string) =>
  IMPORT_ARTIFACTS.has(name) || name === IMPORT_STATE_FILE || name.startsWith(`${IMPORT_STATE_FILE}.`);

/** A folder with any foreign file is never abandoned, so a wrong root cannot lose unrelated data. */
async function isAbandoned(directory: string, time: number): Promise<boolean> {
  try {
    const {mtimeMs} = await lstat(directory);
    return time - mtimeMs > IMPORT_JOB_AGES.orphanGraceMs && (await readdir(directory)).every(isArtifact);
  } catch {
    return false;
  }
}
