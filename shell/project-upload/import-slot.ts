import type {FullImportError, FullImportResult} from "#shared/bridge/project-copies.ts";
import {type ProgressFields, type ProgressThrottle, progressEvent} from "./import-progress.ts";
import {hasImportId} from "./jobs/import-state.ts";
import type {UploadJob} from "./jobs/job-files.ts";

/** The running job. */
export interface ImportSlot {
  readonly checkoutPath: string;
  readonly name: string;
  /** The upload client may renew the id later. */
  readonly startingId: string;
  /** Identifies the token that started or resumed the job. */
  readonly accountKey: string;
  readonly controller: AbortController;
  readonly progress: ProgressThrottle;
  /** Set once the job has a folder. */
  job?: UploadJob;
}

export const currentIdOf = (slot: ImportSlot) => slot.job?.state.importId ?? slot.startingId;

export const matchesSlot = ({startingId, job}: ImportSlot, importId: string) =>
  importId === startingId || (job !== undefined && hasImportId(job.state, importId));

export function report(slot: ImportSlot, fields: ProgressFields): void {
  slot.progress.report(progressEvent({importId: currentIdOf(slot), checkoutPath: slot.checkoutPath}, fields));
}

export const failure = (error: FullImportError, importId?: string) =>
  ({ok: false, error: importId ? {...error, importId} : error}) as const;

/** Reports the terminal event of a job that did not succeed, and returns its result. */
export function conclude(slot: ImportSlot, error: FullImportError): FullImportResult {
  const {completedBytes, totalBytes} = slot.progress.latest() ?? {};
  const stage = error.code === "CANCELLED" ? "cancelled" : error.retryable ? "paused" : "failed";
  report(slot, {stage, completedBytes, totalBytes, error});
  return failure(error, currentIdOf(slot));
}
