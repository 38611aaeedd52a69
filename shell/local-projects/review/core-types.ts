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
  /** The Git folder that linked worktrees share. */
  readonly common: FolderIdentity;
  readonly objectFormat: GitObjectFormat;
  readonly branch: string | null;
  readonly baseCommit: string | null;
}

/** What identifies a folder and its Git state. Its JSON text, members in the order of `core`, is fingerprinted. */
export type ReviewCore = FolderCore | GitCore;

/** A core with the index as it was read for it. */
export interface CapturedCore<Core extends ReviewCore = ReviewCore> {
  readonly core: Core;
  readonly index: Uint8Array | null;
}
