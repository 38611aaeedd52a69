import type {ManifestHead} from "../complete-copy/manifest-records.ts";
import type {CommittedBundle} from "../complete-copy/upload-protocol.ts";
import type {TranscriptHints} from "./transcripts.ts";

/** Error codes of a full project import. */
export const FULL_IMPORT_ERROR_CODES = [
  "INVALID_REQUEST",
  "CHECKOUT_UNAVAILABLE",
  "SIGNED_OUT",
  "ACCOUNT_CHANGED",
  "BUSY",
  "SERVER_UNSUPPORTED",
  "GIT_UNAVAILABLE",
  "GIT_TOO_OLD",
  "UNSAFE_ROOT",
  "UNSAFE_OWNERSHIP",
  "UNSUPPORTED_SHALLOW",
  "UNSUPPORTED_PARTIAL_CLONE",
  "UNSUPPORTED_ALTERNATES",
  "UNSUPPORTED_REF_STORAGE",
  "UNSUPPORTED_CONFIG_INCLUDE",
  "UNSUPPORTED_OBJECT_FORMAT",
  "UNSUPPORTED_GRAFTS",
  "UNSUPPORTED_SPLIT_INDEX",
  "UNSUPPORTED_LFS",
  "UNSUPPORTED_SUBMODULE",
  "UNSUPPORTED_NESTED_REPOSITORY",
  "UNSUPPORTED_FILE_TYPE",
  "UNSUPPORTED_PATH",
  "UNSUPPORTED_PATH_ENCODING",
  "FOLDER_IGNORED",
  "REPOSITORY_DAMAGED",
  "EMPTY_PROJECT",
  "SOURCE_CHANGED",
  "NOT_ENOUGH_DISK",
  "PROJECT_TOO_LARGE",
  "NETWORK",
  "UPLOAD_EXPIRED",
  "UPLOAD_REJECTED",
  "INTEGRITY",
  "VERIFY_FAILED",
  "VERIFY_TIMEOUT",
  "CANCELLED",
  "INTERNAL",
] as const;

export type FullImportErrorCode = (typeof FULL_IMPORT_ERROR_CODES)[number];

export interface FullImportError {
  readonly code: FullImportErrorCode;
  readonly message: string;
  /** The job pauses with its progress intact; a retry resumes it. */
  readonly retryable: boolean;
  readonly path?: string;
  readonly importId?: string;
}

/** The message of a `NETWORK` error while the service has paused imports. */
export const SERVER_PAUSED =
  "Copying is paused: this Lumora server isn’t taking project copies right now. Try again in a few minutes to continue.";

export interface WithheldPath {
  readonly path: string;
  readonly rule: string;
  readonly inHistory: boolean;
}

/** What a completed import included and excluded. */
export interface FullImportReceipt {
  readonly fileCount: number;
  readonly totalBytes: number;
  readonly commitCount: number;
  readonly refCount: number;
  readonly head: {
    readonly kind: ManifestHead["kind"];
    readonly ref?: string;
    readonly commit?: string | null;
  };
  readonly workingCommit: string;
  readonly createdWorkingCommit: boolean;
  readonly withheld: readonly WithheldPath[];
  readonly refsNotCarried: readonly {readonly name: string; readonly reason: string}[];
  readonly uploadedBytes: number;
  readonly withheldCount: number;
  readonly stashCount?: number;
  readonly contentWithheldCount?: number;
  readonly filteredNotCopied?: readonly string[];
  readonly foldersNotCopied?: readonly string[];
  readonly historyHoldsWithheld?: readonly string[];
  readonly contentWithheld?: readonly string[];
}

export type FullImportResult =
  | {
      readonly ok: true;
      readonly value: {
        readonly importId: string;
        /** When the folder was copied. Absent in older applications. */
        readonly createdAt?: string;
        readonly roomId: string;
        /** The renderer validates the rest. */
        readonly bundle: CommittedBundle;
        readonly receipt: FullImportReceipt;
        readonly hints: TranscriptHints;
      };
    }
  | {readonly ok: false; readonly error: FullImportError};

export type UploadCancelOutcome = {readonly ok: true} | {readonly ok: false; readonly error: FullImportError};

export interface FullImportProgress {
  readonly importId: string;
  readonly checkoutPath: string;
  readonly stage:
    | "reading"
    | "packing"
    | "uploading"
    | "verifying"
    | "complete"
    | "paused"
    | "failed"
    | "cancelled";
  readonly fraction: number | null;
  readonly completedBytes: number;
  readonly totalBytes: number;
  readonly files?: {readonly done: number; readonly total: number};
  /** In a running stage: why the copy waits until the user has acted. */
  readonly error?: FullImportError;
}

/** A persisted import job. */
export interface FullImportSummary {
  readonly importId: string;
  readonly checkoutPath: string;
  readonly name: string;
  readonly serviceOrigin: string;
  /** When the folder was copied. Absent in older applications. */
  readonly createdAt?: string;
  readonly updatedAt: string;
  readonly stage: FullImportProgress["stage"];
  readonly completedBytes: number;
  readonly totalBytes: number;
  readonly roomId?: string;
  readonly error?: FullImportError;
}
