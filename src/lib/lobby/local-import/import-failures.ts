import type {FullImportError} from "#shared/bridge/project-copies.ts";
import {errorStatus, errorText} from "#src/lib/service/api.ts";
import {CONNECTION_LOST} from "#src/lib/service/api-error.ts";

export const IMPORT_FAILED = "That did not work. Try again.";
export const UPDATE_REQUIRED = "Update Lumora to import this folder.";

/** The user cancelled. Nothing is shown. */
export class ImportCancelled extends Error {
  constructor() {
    super("Import cancelled.");
  }
}

/** The account changed or signed out. Nothing is shown. */
export class ImportStopped extends Error {
  readonly reason: string;

  constructor(reason = "account-changed") {
    super("Import stopped.");
    this.reason = reason;
  }
}

/** Another window has imported the folder while this one prepared its import. */
export class AlreadyImported extends Error {
  readonly roomId: string;

  constructor(roomId: string) {
    super("The folder has been imported.");
    this.roomId = roomId;
  }
}

/** An error of the shell's import service. */
export class ImportFailure extends Error {
  readonly code: FullImportError["code"];
  readonly retryable: boolean;
  /** The upload that a retry resumes. */
  readonly importId: string | undefined;

  constructor({code = "INTERNAL", message, retryable, importId}: Partial<FullImportError>) {
    super(message || IMPORT_FAILED);
    this.code = code;
    this.retryable = retryable === true;
    this.importId = importId || undefined;
  }
}

/** A GitHub, connect or conversion step failed. */
export class GithubStepError extends Error {
  readonly retryable: boolean;

  constructor(message: string, {retryable}: {readonly retryable: boolean}) {
    super(message);
    this.retryable = retryable;
  }
}

export const isSilentFailure = (failure: unknown): boolean =>
  failure instanceof ImportCancelled || failure instanceof ImportStopped;

export function isRetryable(failure: unknown): boolean {
  if (failure instanceof ImportFailure || failure instanceof GithubStepError) return failure.retryable;
  return errorText(failure) !== UPDATE_REQUIRED;
}

/** The one-line text of a failure of the import flow; empty if nothing should be shown. */
export function importErrorText(failure: unknown): string {
  if (isSilentFailure(failure)) return "";
  const status = errorStatus(failure);
  if (status === 401 || status === 403) return "Sign in again to import.";
  const text = errorText(typeof failure === "string" ? new Error(failure) : failure, IMPORT_FAILED);
  return text === CONNECTION_LOST ? "Check your connection, then try again." : text;
}

export interface StepGuard {
  readonly signal: AbortSignal;
  readonly isSameAccount: () => boolean;
}

/** Call after every await. */
export function throwIfInterrupted({signal, isSameAccount}: StepGuard): void {
  if (!isSameAccount()) throw new ImportStopped();
  if (signal.aborted) throw new ImportCancelled();
}
