import type {GitObjectFormat} from "#shared/bytes/digests.ts";
import type {GitFiles} from "./git-files.ts";
import type {FolderIdentity} from "./guarded-files.ts";

interface FolderCore {
  readonly selected: FolderIdentity;
  readonly kind: "folder";
}

export interface GitCore extends GitFiles {
  readonly kind: "git";
  readonly selected: FolderIdentity;
  /** The top of the working tree. */
  readonly checkout: FolderIdentity;
  readonly git: FolderIdentity;
  /** The Git directory that linked worktrees share. */
  readonly common: FolderIdentity;
  readonly objectFormat: GitObjectFormat;
  readonly branch: string | null;
  readonly baseCommit: string | null;
}

/** Identifies a folder and its Git state. Its JSON is fingerprinted, so the key order set in `core` matters. */
export type ReviewCore = FolderCore | GitCore;

/** A core, with the index bytes that were read for it. */
export interface CapturedCore<Core extends ReviewCore = ReviewCore> {
  readonly core: Core;
  readonly index: Uint8Array | null;
}
