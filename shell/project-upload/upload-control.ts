import type {FullImportError, FullImportErrorCode} from "#shared/bridge/project-copies.ts";
import type {ProjectUploadState} from "#shared/complete-copy/upload-protocol.ts";
import {type ImportErrorOptions, importError} from "./import-errors.ts";

/** The abort reason that pauses a job. Any other reason cancels it. */
export const ABORT_QUIT = "quit";

export const abortError = (signal: AbortSignal): FullImportError =>
  importError(signal.reason === ABORT_QUIT ? "NETWORK" : "CANCELLED");

/** Ends an upload run with a final error. */
export class UploadStop extends Error {
  readonly error: FullImportError;

  constructor(error: FullImportError) {
    super(error.message);
    this.error = error;
  }
}

export function stop(code: FullImportErrorCode, options?: ImportErrorOptions): never {
  throw new UploadStop(importError(code, options));
}

/** The next step of the upload loop. */
export type UploadInstruction =
  | {readonly kind: "create" | "fetch-state" | "session-lost"}
  | {readonly kind: "continue"; readonly state: ProjectUploadState};

/** Continues from a state that came with a response, or fetches one if there was none. */
export const continueFrom = (state: ProjectUploadState | null): UploadInstruction =>
  state ? {kind: "continue", state} : {kind: "fetch-state"};

/** Unwinds to the upload loop, which continues with `next`. */
export class UploadInterrupt extends Error {
  readonly next: UploadInstruction;

  constructor(next: UploadInstruction) {
    super("interrupted");
    this.next = next;
  }
}
