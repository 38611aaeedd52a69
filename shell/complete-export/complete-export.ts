import {extname} from "node:path";
import {MessageChannel} from "node:worker_threads";
import {createWorkThread} from "../threads/work-thread.ts";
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

/** The build keeps the program beside the shell's own. */
const PROGRAM = new URL(`./export-thread-program${extname(import.meta.url)}`, import.meta.url);

/**
 * Copies a checkout, or a plain folder, with its whole history and its uncommitted work into a new folder that
 * then holds the parts of the copy and nothing else. Fails only with a `FullExportError`, and then leaves nothing
 * behind. The source is never written to. A source that changes meanwhile is tried again.
 *
 * The work has a thread of its own: the lists of a large project would hold up every window, and their memory is free
 * again when the thread ends.
 */
export async function createFullProjectExport(
  checkoutPath: string,
  options: FullExportOptions,
): Promise<FullProjectExport> {
  validOptions(checkoutPath, options);
  const {signal, onProgress, ...settings} = options;
  await using thread = createWorkThread<ExportWork, ExportFailure>({
    program: PROGRAM,
    errorOf: ({code, message, path}) =>
      new FullExportError(code, message, {path, retryable: code === "SOURCE_CHANGED"}),
  });
  const {port1: here, port2: there} = new MessageChannel();
  here.on("message", progress => {
    try {
      onProgress?.(progress);
    } catch {
      // Whoever watches the export cannot disturb it.
    }
  });
  const cancel = () => here.postMessage("cancel");
  if (signal?.aborted) cancel();
  signal?.addEventListener("abort", cancel, {once: true});
  try {
    return await thread.call("exportProject", there, checkoutPath, settings);
  } catch (error) {
    throw normalize(error, signal);
  } finally {
    signal?.removeEventListener("abort", cancel);
    here.close();
  }
}
