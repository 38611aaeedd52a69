import type {CredentialRule} from "./credential-rules.ts";

/** The manifest of a complete copy. Keys are serialized in the order declared here. */
export interface FullProjectManifest {
  readonly version: 1;
  readonly format: "git-history-v1";
  readonly objectFormat: "sha1";
  readonly source: ManifestSource;
  readonly head: ManifestHead;
  readonly refs: readonly CarriedRef[];
  readonly refsNotCarried: readonly RefNotCarried[];
  readonly commitCount: number;
  readonly working: ManifestWorking;
  readonly files: readonly ManifestFile[];
  readonly totals: ManifestTotals;
  readonly withheld: readonly WithheldPath[];
}

export interface ManifestSource {
  readonly kind: "git" | "folder";
  /** The selected folder, relative to the repository root. The copy still covers the whole repository. */
  readonly subdirectory: string;
  /** Patterns that are always excluded when copying a plain folder. */
  readonly ignoreDefaults: readonly string[];
}

export type ManifestHead =
  | {readonly kind: "branch"; readonly ref: string; readonly commit: string}
  | {readonly kind: "detached"; readonly commit: string}
  | {readonly kind: "unborn"; readonly ref: string; readonly commit: null};

export interface CarriedRef {
  readonly name: string;
  readonly oid: string;
  /** The carried ref that a symbolic ref points to. */
  readonly symbolicTarget?: string;
}

export const REF_NOT_CARRIED_REASONS = [
  "codex-checkpoint",
  "stash",
  "other-namespace",
  "dangling-symbolic",
] as const;

export interface RefNotCarried {
  readonly name: string;
  readonly reason: (typeof REF_NOT_CARRIED_REASONS)[number];
}

/** "clean": the copied files equal HEAD's tree. "snapshot": they are in a separate commit. */
export type ManifestWorking =
  | {readonly kind: "clean"; readonly commit: string; readonly tree: string}
  | {
      readonly kind: "snapshot";
      readonly commit: string;
      readonly tree: string;
      readonly parent: string | null;
    };

export const FILE_MODES = ["100644", "100755", "120000"] as const;

/** A regular file, an executable or a symlink. */
export type FileMode = (typeof FILE_MODES)[number];

export interface ManifestFile {
  readonly path: string;
  readonly mode: FileMode;
  readonly bytes: number;
  readonly oid: string;
  readonly sha256: string;
}

export interface ManifestTotals {
  readonly files: number;
  readonly bytes: number;
}

/** A credential file that was withheld because of its name. */
export interface WithheldPath {
  readonly path: string;
  readonly rule: CredentialRule;
  /** HEAD's tree has an entry at this path. */
  readonly inHistory: boolean;
}

/** The counts sent alongside the manifest, which must match it. */
export interface FullProjectSummary {
  readonly fileCount: number;
  readonly treeBytes: number;
  readonly commitCount: number;
  readonly refCount: number;
  readonly withheldCount: number;
}
