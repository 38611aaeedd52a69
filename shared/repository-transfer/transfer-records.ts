import type {GitObjectFormat, GitObjectType} from "../bytes/digests.ts";

/** A regular file, an executable, or a symbolic link. */
export type TransferFileMode = "100644" | "100755" | "120000";

/** The contents of `manifest.json`. Fields are written in this order. */
export interface RepositoryTransferManifest {
  readonly format: "repository-transfer-v2";
  readonly version: 2;
  /** Determines the width of object ids and the hash used for ids and the index checksum. */
  readonly objectFormat: GitObjectFormat;
  readonly head: TransferHead;
  readonly refs: readonly TransferRef[];
  readonly objects: readonly TransferObject[];
  readonly index: TransferIndex;
  readonly files: readonly TransferFile[];
  /** Every folder of the working tree. */
  readonly directories: readonly string[];
  readonly completeness: TransferCompleteness;
  readonly source: {readonly snapshotSha256: string};
}

/** The id of a symbolic HEAD is null while its branch has no commit. */
export type TransferHead =
  | {readonly kind: "symbolic"; readonly ref: string; readonly oid: string | null}
  | {readonly kind: "detached"; readonly oid: string};

export interface TransferRef {
  readonly name: string;
  /** For a symbolic ref, the id it resolves to. */
  readonly oid: string;
  readonly symbolicTarget?: string;
}

export interface TransferObject {
  readonly oid: string;
  readonly type: GitObjectType;
  readonly size: number;
}

export interface TransferIndex {
  readonly present: boolean;
  readonly sha256: string | null;
  readonly size: number;
  readonly version: 2 | 3 | null;
  readonly entries: readonly GitIndexEntry[];
}

export interface GitIndexEntry {
  readonly path: string;
  readonly mode: TransferFileMode;
  readonly oid: string;
  /** 0 when resolved; 1 to 3 for the sides of a conflict. */
  readonly stage: number;
  readonly assumeUnchanged: boolean;
  readonly skipWorktree: boolean;
}

export interface TransferFile {
  readonly path: string;
  readonly mode: TransferFileMode;
  /** Size of the contents; for a symlink, of its target string. */
  readonly size: number;
  readonly sha256: string;
}

export interface TransferCompleteness {
  readonly complete: true;
  readonly fileCount: number;
  readonly totalFileBytes: number;
  readonly objectCount: number;
  readonly totalObjectBytes: number;
}

export function isFileMode(value: unknown): value is TransferFileMode {
  return value === "100644" || value === "100755" || value === "120000";
}

export function isObjectType(value: unknown): value is GitObjectType {
  return value === "blob" || value === "tree" || value === "commit" || value === "tag";
}
