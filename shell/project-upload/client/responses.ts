/** Response rules that several routes share. */
import type {FullImportError} from "#shared/bridge/project-copies.ts";
import {
  type CommittedBundle,
  type ProjectUploadState,
  validBundle,
} from "#shared/complete-copy/upload-protocol.ts";
import {fieldOf, textOf} from "#shared/service/fields.ts";
import {CLIENT_UPGRADE, importError, oneLine, REDIRECTED} from "../import-errors.ts";
import type {DecodedResponse} from "./http-exchange.ts";

export const RETRY_STATUSES: ReadonlySet<number> = new Set([408, 425, 429, 500, 502, 503, 504, 507]);

export const reasonOf = ({body}: DecodedResponse) => textOf(body, "code");

export const serviceMessage = ({body}: DecodedResponse) => oneLine(fieldOf(body, "error"));

export const isSessionGone = ({status}: DecodedResponse) => status === 404 || status === 410;

/** Whether the service has deliberately paused imports, rather than failed. */
export const isServicePause = (response: DecodedResponse) =>
  response.status === 503 &&
  reasonOf(response) === "STORAGE_UNAVAILABLE" &&
  response.retryAfterMs !== undefined;

/** Maps a response that its route does not handle to a final error, or to null if it should be retried. */
export function finalErrorOf(response: DecodedResponse): FullImportError | null {
  const {status} = response;
  const reason = reasonOf(response);
  const message = serviceMessage(response);
  // Following a redirect could send the bearer token to another origin.
  if (status >= 300 && status < 400) return importError("UPLOAD_REJECTED", {message: REDIRECTED});
  if (status === 401) return importError("SIGNED_OUT");
  if (status === 403) return importError("UPLOAD_REJECTED", {message});
  if (status === 426) return importError("UPLOAD_REJECTED", {message: message || CLIENT_UPGRADE});
  if (status === 429 && reason === "TOO_MANY_UPLOADS") return importError("BUSY", {message, retryable: true});
  if (status === 503 && reason === "IMPORT_DISABLED") return importError("SERVER_UNSUPPORTED");
  return RETRY_STATUSES.has(status) ? null : importError("INTERNAL");
}

export interface UploadSuccess {
  readonly importId: string;
  readonly roomId: string;
  readonly bundle: CommittedBundle;
  /** Unvalidated. Undefined if the service sent no list, which is not the same as an empty one. */
  readonly withheld: readonly unknown[] | undefined;
}

/** Returns null unless the session has committed and its project is readable. */
export function committedUpload(
  importId: string,
  {status, bundle, withheld}: ProjectUploadState,
): UploadSuccess | null {
  if (status !== "committed" || !validBundle(bundle)) return null;
  const roomId = String(bundle.room.id);
  return {importId, roomId, bundle, withheld: Array.isArray(withheld) ? withheld : undefined};
}
