export {
  type RepositoryTransferValidation,
  type TransferValidationOptions,
  validateRepositoryTransferV2,
} from "./archive/validator.ts";
export {type ParsedGitIndex, parseGitIndex} from "./git-index-parser.ts";
export {type GitObjectReference, parseGitObjectReferences} from "./git-object-references.ts";
export {computeSnapshotSha256, DEFAULT_LIMITS, type TransferLimits} from "./manifest-values.ts";
export {RepositoryTransferError, type RepositoryTransferErrorCode} from "./transfer-errors.ts";
export {validateTransferPath} from "./transfer-paths.ts";
export type {RepositoryTransferManifest} from "./transfer-records.ts";
