/*
 * Turns the outcome of an export into data for the job's state. On success, `adoptExport` moves
 * each part from the exporter's folder into the job folder, checks it there and returns a patch;
 * it writes no state file, so the caller has to persist the patch. On failure, `exportFailure`
 * reduces whatever was thrown to one import error.
 */
import {lstat, rename} from "node:fs/promises";
import {basename, dirname, join} from "node:path";
import {FULL_IMPORT_ERROR_CODES, type FullImportError} from "#shared/bridge/project-copies.ts";
import {FULL_PROJECT_PART_FILES} from "#shared/complete-copy/copy-names.ts";
import {isDiskFull} from "#shared/files/errno.ts";
import {removePrivateFolder} from "#shared/files/plain-files.ts";
import {fieldOf, textOf} from "#shared/service/fields.ts";
import {normalize} from "#shell/complete-export/export-errors.ts";
import type {FullProjectExport} from "#shell/complete-export/export-records.ts";
import {reportUnexpected} from "#shell/unexpected-errors.ts";
import {importError, oneLine} from "../import-errors.ts";
import {stop, UploadStop} from "../upload-control.ts";
import {
  type ImportStatePatch,
  MAX_ERROR_LENGTH,
  type PersistedImportPart,
  partBytes,
} from "./import-state.ts";

/** The exporter's output folder inside a job folder. */
export const EXPORT_DIRECTORY = "export-tmp";

export type ExportedCopy = Omit<FullProjectExport, "manifest" | "attempts">;

/** Moves the exported parts into the job folder and returns the state that describes them. */
export async function adoptExport(directory: string, copy: ExportedCopy): Promise<ImportStatePatch> {
  const parts: PersistedImportPart[] = [];
  for (const {name, file: source, bytes, sha256} of copy.parts) {
    const file = FULL_PROJECT_PART_FILES[name];
    if (basename(source) !== file || basename(dirname(source)) !== EXPORT_DIRECTORY) stop("INTERNAL");
    await rename(source, join(directory, file));
    // Measured after the move and without following a symlink. `verifyLocalParts` later compares
    // the size and modification time exactly, so they must describe the file in its final place.
    const status = await lstat(join(directory, file));
    if (!status.isFile() || status.size !== bytes) stop("INTERNAL");
    parts.push({name, file, bytes, sha256, mtimeMs: status.mtimeMs});
  }
  // This must wait until the loop has moved every part out, because it deletes the folder that
  // held them.
  await removePrivateFolder(join(directory, EXPORT_DIRECTORY));
  return {
    stage: "exported",
    parts,
    manifestSha256: copy.manifestSha256,
    summary: copy.summary,
    gitVersion: copy.git,
    sourceFingerprint: copy.fingerprint,
    receipt: {...copy.receipt, uploadedBytes: partBytes({parts})},
  };
}

/** Maps whatever the exporter or `adoptExport` threw to an import error. */
export function exportFailure(thrown: unknown): FullImportError {
  if (thrown instanceof UploadStop) return thrown.error;
  // Only a disk-full error is normalized first. Any other error is looked up by its own code, so a
  // plain ENOENT ends as INTERNAL.
  const error = isDiskFull(thrown) ? normalize(thrown) : thrown;
  const code = FULL_IMPORT_ERROR_CODES.find(known => known === textOf(error, "code"));
  const message = textOf(error, "message");
  if (!code || message === undefined) {
    reportUnexpected("Exported copy", error);
    return importError("INTERNAL");
  }
  // An unsupported project stays unsupported until it changes, so pausing would be pointless.
  const retryable = code.startsWith("UNSUPPORTED_") ? false : fieldOf(error, "retryable");
  // The flag matters later: `settleImportJob` pauses a retryable job and keeps its parts, but
  // fails any other and deletes them.
  return importError(code, {
    message: oneLine(message, MAX_ERROR_LENGTH),
    path: textOf(error, "path"),
    retryable: typeof retryable === "boolean" ? retryable : undefined,
  });
}
