/*
 * Reads HEAD, the index and, for a split index, its shared base, and returns their states along
 * with the raw index bytes. Each read checks the identity of the Git folder before and after, so
 * replacing that folder midway makes the read throw.
 */
import {join} from "node:path";
import type {GitObjectFormat} from "#shared/bytes/digests.ts";
import {sharedIndexHash} from "#shell/git/shared-index-hash.ts";
import {type FileState, type FolderIdentity, fileState, isAbsent} from "./guarded-files.ts";
import {LIMITS} from "./limits.ts";

const HEAD_BYTES = 4096;

/** The Git files that define what is checked out and staged. Key order is part of the core's fingerprint. */
export interface GitFiles {
  readonly headFile: FileState;
  readonly index: FileState | {readonly missing: true};
  readonly indexMode: "standard" | "split";
  /** The base of a split index. */
  readonly sharedIndex: {readonly path: string; readonly state: FileState} | null;
}

export interface ReadGitFiles {
  readonly files: GitFiles;
  /**
   * The bytes are kept out of `files`, so the fingerprinted JSON carries only the index's stamp
   * and hash.
   */
  readonly indexBytes: Uint8Array | null;
}

export function readGitFiles(git: FolderIdentity, objectFormat: GitObjectFormat): ReadGitFiles {
  const read = (path: string, maxBytes: number) => fileState(path, {maxBytes, parents: [git]});
  const headFile = read(join(git.path, "HEAD"), HEAD_BYTES).state;
  const indexPath = join(git.path, "index");
  // A missing index is a valid state, recorded as `{missing: true}` with null bytes.
  const index = isAbsent(indexPath) ? undefined : read(indexPath, LIMITS.indexBytes);
  const hash = sharedIndexHash(index?.bytes, objectFormat);
  // An all-zero hash names no shared file, so the mode is still "split" but `sharedIndex` is null.
  const sharedPath = hash === null || /^0+$/.test(hash) ? undefined : join(git.path, `sharedindex.${hash}`);
  return {
    files: {
      headFile,
      index: index?.state ?? {missing: true},
      indexMode: hash === null ? "standard" : "split",
      sharedIndex:
        sharedPath === undefined
          ? null
          : {path: sharedPath, state: read(sharedPath, LIMITS.indexBytes).state},
    },
    indexBytes: index?.bytes ?? null,
  };
}
