import {extname} from "node:path";
import {MessageChannel} from "node:worker_threads";
import {createWorkThread} from "../threads/work-thread.ts";
import {reportUnexpected} from "../unexpected-errors.ts";
import {FullExportError, gitFailureCode, normalize} from "./export-errors.ts";
import type {FullProjectExport} from "./export-records.ts";
import {type FullExportOptions, validOptions} from "./export-session.ts";
import type {ExportFailure, ExportWork} from "./export-thread-program.ts";

export {
  FULL_PROJECT_FORMAT as FULL_EXPORT_FORMAT,
  WORKING_REF,
} from "#shared/complete-copy/copy-names.ts";
export {IMPORT_IDENTITY} from "#shared/import-identity.ts";
export {FullExportError} from "./export-errors.ts";
export {MIN_GIT_VERSION} from "./export-git.ts";
export type {FullExportProgress, FullProjectExport, FullProjectExportPart} from "./export-records.ts";
export type {FingerprintOptions, FullExportOptions} from "./export-session.ts";
export {DEFAULT_FOLDER_EXCLUDES} from "./source/folder-listing.ts";
export {sourceFingerprint} from "./source/source-fingerprint.ts";
export const internals = Object.freeze({gitFailureCode});

/** The build emits the worker's entry point next to the main process bundle. */
const PROGRAM = new URL(`./export-thread-program${extname(import.meta.url)}`, import.meta.url);

/**
 * Exports a checkout or a plain folder, with its full history and uncommitted work, into a new folder that
 * contains only the parts of the copy. Throws only `FullExportError`, and then leaves nothing behind. Never
 * writes to the source, and retries if the source changes meanwhile.
 *
 * Runs in a worker thread: a large project's file lists would block the main process, and their memory is
 * released when the thread exits.
 */
export async function createFullProjectExport(
  checkoutPath: string,
  options: FullExportOptions,
): Promise<FullProjectExport> {
  validOptions(checkoutPath, options);
  const {signal, onProgress, ...settings} = options;
  await using thread = createWorkThread<ExportWork, ExportFailure>({
    program: PROGRAM,
    errorOf: ({code, message, path, cause}) =>
      new FullExportError(code, message, {path, retryable: code === "SOURCE_CHANGED", cause}),
  });
  const {port1: mainPort, port2: workerPort} = new MessageChannel();
  mainPort.on("message", progress => {
    try {
      onProgress?.(progress);
    } catch {
      // A failing progress listener must not fail the export.
    }
  });
  const cancel = () => mainPort.postMessage("cancel");
  if (signal?.aborted) cancel();
  signal?.addEventListener("abort", cancel, {once: true});
  try {
    return await thread.call("exportProject", workerPort, checkoutPath, settings);
  } catch (error) {
    const refusal = normalize(error, signal);
    if (refusal.code === "INTERNAL") reportUnexpected("Complete export", refusal.cause);
    throw refusal;
  } finally {
    signal?.removeEventListener("abort", cancel);
    mainPort.close();
  }
}
