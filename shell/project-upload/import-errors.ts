import {
  FULL_IMPORT_ERROR_CODES,
  type FullImportError,
  type FullImportErrorCode,
} from "#shared/bridge/project-copies.ts";
import {fieldOf, textOf} from "#shared/service/fields.ts";
import {refusal} from "../complete-export/export-errors.ts";

/** Codes for which the exporter's own message is used. */
const EXPORTER_CODES = [
  "INVALID_REQUEST",
  "GIT_UNAVAILABLE",
  "UNSAFE_ROOT",
  "UNSAFE_OWNERSHIP",
  "UNSUPPORTED_PARTIAL_CLONE",
  "UNSUPPORTED_REF_STORAGE",
  "UNSUPPORTED_CONFIG_INCLUDE",
  "UNSUPPORTED_OBJECT_FORMAT",
  "UNSUPPORTED_GRAFTS",
  "UNSUPPORTED_PATH_ENCODING",
  "FOLDER_IGNORED",
  "EMPTY_PROJECT",
  "SOURCE_CHANGED",
  "PROJECT_TOO_LARGE",
  "CANCELLED",
  "INTERNAL",
] as const;

/**
 * The default user-facing message of each code. Codes without one get a message from the exporter that
 * includes a path or a size.
 */
export const IMPORT_ERROR_MESSAGES: Readonly<Partial<Record<FullImportErrorCode, string>>> = {
  ...Object.fromEntries(EXPORTER_CODES.map(code => [code, refusal(code).message])),
  CHECKOUT_UNAVAILABLE: "This checkout moved or changed. Discover projects again.",
  SIGNED_OUT: "Sign in again to finish copying this project.",
  ACCOUNT_CHANGED:
    "You switched accounts, so copying paused. Switch back to finish it, or click the project to copy it to this account.",
  BUSY: "Another project is still copying. Wait for it to finish.",
  SERVER_UNSUPPORTED: "Lumora's server can't store complete projects yet. Try again after the next update.",
  UNSUPPORTED_SHALLOW:
    "This repository has only part of its history. Run `git fetch --unshallow` in the folder, then try again.",
  UNSUPPORTED_ALTERNATES:
    "This repository borrows objects from another repository. Run `git repack -a -d`, delete .git/objects/info/alternates, then try again.",
  UNSUPPORTED_SPLIT_INDEX:
    "This checkout uses a split Git index. Run `git update-index --no-split-index`, then try again.",
  REPOSITORY_DAMAGED:
    "Git reports missing or damaged data in this repository. Run `git fsck` in the folder, then try again.",
  NETWORK: "The connection dropped. Try again to continue where it stopped.",
  UPLOAD_EXPIRED: "The server discarded this unfinished copy. Try again to start over.",
  UPLOAD_REJECTED: "The server refused this copy. Try again.",
  INTEGRITY: "The prepared copy changed on this Mac before it finished uploading. Try again.",
  VERIFY_FAILED: "The server could not verify the copy.",
  VERIFY_TIMEOUT: "The server is still checking the copy. Try again in a few minutes.",
};

/** Errors after which an import pauses and can be resumed. */
const RETRYABLE_CODES: ReadonlySet<FullImportErrorCode> = new Set([
  "SIGNED_OUT",
  "ACCOUNT_CHANGED",
  "SOURCE_CHANGED",
  "NETWORK",
  "VERIFY_TIMEOUT",
]);

/** For `ACCOUNT_CHANGED`, when the import cannot be resumed. */
export const ACCOUNT_DISCARDED =
  "This copy belonged to the account you switched from, so it was discarded. Click the project to copy it to this account.";
/** For `UPLOAD_REJECTED`, when the service redirects the upload. */
export const REDIRECTED =
  "The server answered with a redirect, so Lumora stopped copying this project. Try again later.";
/** For `UPLOAD_REJECTED`, when the service no longer supports this client's protocol. */
export const CLIENT_UPGRADE = "Update Lumora to copy complete projects.";

export interface ImportErrorOptions {
  /** Used verbatim; sanitise text from the service with `oneLine` first. */
  readonly message?: string;
  readonly path?: string;
  readonly retryable?: boolean;
}

const MAX_PATH_LENGTH = 4096;

/** Creates the import error sent to the renderer. An unknown code becomes `INTERNAL`. */
export function importError(
  code: string,
  {message, path, retryable}: ImportErrorOptions = {},
): FullImportError {
  const known = FULL_IMPORT_ERROR_CODES.find(entry => entry === code) ?? "INTERNAL";
  return {
    code: known,
    message: message || IMPORT_ERROR_MESSAGES[known] || refusal("INTERNAL").message,
    retryable: retryable ?? RETRYABLE_CODES.has(known),
    ...(path ? {path: oneLine(path, MAX_PATH_LENGTH)} : {}),
  };
}

/** For work of an account that is not the current one. */
export const otherAccount = (owner: string | null) => importError(owner ? "ACCOUNT_CHANGED" : "SIGNED_OUT");

const QUIT_PAUSED = "Lumora quit before this project finished copying. Try again to finish it.";

export const quitPaused = () => importError("NETWORK", {message: QUIT_PAUSED});

/** Shown while an upload waits for space. */
export const diskFull = () =>
  importError("NOT_ENOUGH_DISK", {
    message: "Copying is paused because the disk is full. It continues once there is space.",
    retryable: true,
  });

/** Reduces text from the service or another program to one bounded line. */
export function oneLine(value: unknown, max = 300): string {
  if (typeof value !== "string") return "";
  const line = value
    .replace(/[\0-\x1f\x7f-\x9f]/g, " ")
    .replace(/\s+/g, " ")
    .trim();
  const cut = line.slice(0, max);
  return cut.length < line.length ? cut.replace(/[\ud800-\udbff]$/, "") : cut;
}

/** Shortens a project path for use in a message. */
export function shownPath(value: unknown): string {
  const path = oneLine(value, MAX_PATH_LENGTH);
  return path.length > 160 ? `${path.slice(0, 70)}…${path.slice(-70)}` : path;
}

/** Server-side faults after which the service abandoned verification. */
const SERVER_GAVE_UP: ReadonlySet<string | undefined> = new Set([
  "VERIFY_TIMEOUT",
  "INSUFFICIENT_STORAGE",
  "STORAGE_UNAVAILABLE",
]);

/** Maps the `error` of an upload that failed verification to an import error. */
export function verifyFailure(error: unknown): FullImportError {
  const details = fieldOf(error, "details");
  const path = textOf(details, "path") || textOf(error, "path");
  const retryable = fieldOf(error, "retryable") === true;
  const message = verifyMessage({
    code: textOf(error, "code"),
    retryable,
    detail: oneLine(textOf(error, "message")).replace(/[.!\s]+$/, ""),
    reason: oneLine(textOf(details, "reason"), 200),
    path: shownPath(path),
  });
  return importError("VERIFY_FAILED", {message, path, retryable});
}

interface VerifyFault {
  readonly code: string | undefined;
  readonly retryable: boolean;
  readonly detail: string;
  readonly reason: string;
  readonly path: string;
}

function verifyMessage({code, retryable, detail, reason, path}: VerifyFault): string {
  switch (code) {
    case "OBJECT_INVALID": {
      const where = reason ? ` (${reason})` : path ? ` for ${path}` : "";
      return `The server found a damaged Git object in this copy${where}. Run git fsck --strict in this folder to find the damaged object.`;
    }
    case "LFS_UNSUPPORTED":
      return `This project uses Git LFS (see ${path || ".gitattributes"}). Lumora can't copy LFS files yet.`;
    case "SUBMODULE_UNSUPPORTED":
      return `${path ? `${path} is` : "This project has"} a Git submodule. Lumora can't copy submodules yet.`;
  }
  if (!retryable && SERVER_GAVE_UP.has(code))
    return "The server couldn't finish checking this copy. Click the project in a few minutes to copy it again.";
  return `The server could not verify the copy${detail ? `: ${detail}` : ""}.${retryable ? " Try again." : ""}`;
}
