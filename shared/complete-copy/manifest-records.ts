import type {CopiedHead} from "../bridge/project-copies.ts";
import type {CredentialRule} from "./credential-rules.ts";

/** What the manifest of a complete copy holds. Members are written in the order in which they stand here. */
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
  /** The folder that was asked for, below the repository's root; the copy covers the whole repository. */
  readonly subdirectory: string;
  /** What a copy of a plain folder always leaves out. */
  readonly ignoreDefaults: readonly string[];
}

export type ManifestHead = CopiedHead;

export interface CarriedRef {
  readonly name: string;
  readonly oid: string;
  /** The carried ref that a symbolic ref points at. */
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

/** "clean": the copied files are HEAD's tree. "snapshot": a commit of its own holds them. */
export type ManifestWorking =
  | {readonly kind: "clean"; readonly commit: string; readonly tree: string}
  | {
      readonly kind: "snapshot";
      readonly commit: string;
      readonly tree: string;
      readonly parent: string | null;
    };

export const FILE_MODES = ["100644", "100755", "120000"] as const;

/** A plain file, an executable, or a symbolic link. */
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

/** A credential file that was left out by its name. */
export interface WithheldPath {
  readonly path: string;
  readonly rule: CredentialRule;
  /** HEAD's tree has an entry at this path. */
  readonly inHistory: boolean;
}

/** The counts that travel beside the manifest and must agree with it. */
export interface FullProjectSummary {
  readonly fileCount: number;
  readonly treeBytes: number;
  readonly commitCount: number;
  readonly refCount: number;
  readonly withheldCount: number;
}
