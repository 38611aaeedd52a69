/** Codes thrown by the format rules and the validator; the exporter shares some. */
type ArchiveErrorCode =
  | "ABORTED"
  | "INVALID_OPTIONS"
  | "INVALID_ARCHIVE"
  | "INVALID_MANIFEST"
  | "INCOMPLETE_TRANSFER"
  | "INVALID_PATH"
  | "PATH_COLLISION"
  | "LIMIT_EXCEEDED"
  | "INVALID_OBJECT"
  | "MISSING_OBJECT"
  | "UNSUPPORTED_SUBMODULE"
  | "INVALID_INDEX"
  | "UNSUPPORTED_INDEX"
  | "UNSAFE_SYMLINK"
  | "UNSUPPORTED_LFS";

/** Codes thrown only by the exporter and by sealed access to a checkout. */
type SourceErrorCode =
  | "INVALID_LIMITS"
  | "INVALID_ARGUMENT"
  | "INVALID_SOURCE"
  | "INVALID_DESTINATION"
  | "NOT_GIT_REPOSITORY"
  | "INVALID_GIT_METADATA"
  | "UNSUPPORTED_METADATA"
  | "UNSUPPORTED_ALTERNATES"
  | "UNSUPPORTED_SHALLOW"
  | "UNSUPPORTED_OBJECT_FORMAT"
  | "UNSUPPORTED_REF_STORAGE"
  | "UNSUPPORTED_PARTIAL_CLONE"
  | "UNSUPPORTED_CONFIG_INCLUDE"
  | "GIT_READ_FAILED"
  | "INVALID_REF"
  | "INVALID_HEAD"
  | "UNSUPPORTED_ENCODING"
  | "UNSUPPORTED_NESTED_REPOSITORY"
  | "UNSUPPORTED_FILE_TYPE"
  | "UNSUPPORTED_PATH_COLLISION"
  | "UNSUPPORTED_SYMLINK"
  | "INVALID_OID"
  | "INVALID_GIT_OBJECT"
  | "UNSUPPORTED_MISSING_OBJECT"
  | "ARTIFACT_CHANGED"
  | "SOURCE_CHANGED";

export type RepositoryTransferErrorCode = ArchiveErrorCode | SourceErrorCode;

/** A repository transfer failure with a code and a fixed message. Never retried; there is no partial result. */
export class RepositoryTransferError extends Error {
  /** Callers in other bundles identify the class by this name. */
  override readonly name = "RepositoryTransferError";
  readonly code: RepositoryTransferErrorCode;

  constructor(code: RepositoryTransferErrorCode, message: string) {
    super(message);
    this.code = code;
  }
}

export function refuseTransfer(code: RepositoryTransferErrorCode, message: string): never {
  throw new RepositoryTransferError(code, message);
}

/** Messages for codes that have only one when reading a source. The others are defined at their checks. */
const SOURCE_MESSAGES = {
  ABORTED: "Repository export was interrupted. No complete export was produced.",
  INVALID_LIMITS: "Export limits must be explicit nonnegative bounds within the supported capacity.",
  INVALID_ARGUMENT: "Choose a repository, a fresh export directory and a bounded timeout.",
  INVALID_SOURCE: "Choose an existing repository directory.",
  INVALID_DESTINATION: "Export into a new directory outside the source checkout and its Git metadata.",
  NOT_GIT_REPOSITORY: "The selected folder has no Git repository.",
  UNSUPPORTED_SHALLOW: "A shallow repository cannot be exported as complete history.",
  UNSUPPORTED_OBJECT_FORMAT: "This Git object format is not supported.",
  UNSUPPORTED_REF_STORAGE: "This Git reference storage format requires a separate transfer implementation.",
  UNSUPPORTED_CONFIG_INCLUDE: "Repository-local configuration includes require a separate reviewed transfer.",
  INVALID_HEAD: "The repository HEAD is invalid.",
  UNSUPPORTED_ENCODING: "A source path or metadata record is not valid UTF-8.",
  UNSUPPORTED_NESTED_REPOSITORY: "Nested repositories need their own explicit history transfer.",
  UNSUPPORTED_FILE_TYPE: "The project contains a special file that cannot be transferred.",
  UNSUPPORTED_PATH_COLLISION: "Source paths collide on the receiving filesystem.",
  INVALID_OID: "The Git object identity is invalid.",
  UNSUPPORTED_MISSING_OBJECT: "The repository is missing a required Git object.",
  ARTIFACT_CHANGED: "An output artifact changed during export.",
} as const satisfies Partial<Record<RepositoryTransferErrorCode, string>>;

/** Creates the error for a source code that has a fixed message. */
export function sourceError(code: keyof typeof SOURCE_MESSAGES): RepositoryTransferError {
  return new RepositoryTransferError(code, SOURCE_MESSAGES[code]);
}
