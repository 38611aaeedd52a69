import {lstat} from "node:fs/promises";
import {join, resolve} from "node:path";
import {type GitObjectFormat, sha256Hex} from "#shared/bytes/digests.ts";
import {isErrno} from "#shared/files/errno.ts";
import {RepositoryTransferError, sourceError} from "#shared/repository-transfer/transfer-errors.ts";
import {canonicalDirectory, decodeMetadata, isLfsPointer, stableBytes} from "./metadata-reads.ts";
import {environment, git, gitFlags} from "./sealed-git.ts";

const MARKER_BYTES = 8192;
const ALTERNATES_BYTES = 65_536;
const SHALLOW_BYTES = 4 * 1024 * 1024;
const CONFIG_BYTES = 4 * 1024 * 1024;

/** The settings that affect whether the history is complete and how it is stored. */
const HISTORY_KEYS =
  "^(extensions\\.(objectformat|partialclone|refstorage)|remote\\..*\\.promisor|include.*\\.path)$";

/** The location of a checkout's Git data. All paths except `root` are canonical. */
export interface RepositoryLayout {
  /** The checkout folder as passed by the caller. */
  readonly root: string;
  /** For a linked worktree, this is inside `commonDir`. */
  readonly gitDir: string;
  readonly commonDir: string;
  readonly objects: string;
  /** Digest of the `.git` file, or null when `.git` is a folder. */
  readonly markerSha256: string | null;
  /** Digest of the `commondir` file, or null when there is none. */
  readonly commonSha256: string | null;
}

export interface RepositoryConfigInfo {
  readonly format: GitObjectFormat;
  readonly configSha256: string;
  readonly worktreeConfigSha256: string | null;
}

/** Locates a checkout's Git data. Rejects shallow repositories and those that use alternates. */
export async function layoutFor(root: string): Promise<RepositoryLayout> {
  const {gitDir, markerSha256} = await findGitFolder(root);
  const common = await stableBytes(join(gitDir, "commondir"), MARKER_BYTES, true);
  const commonDir = common === null ? gitDir : await commonFolder(gitDir, common);
  const objects = await canonicalDirectory(join(commonDir, "objects"));
  if (objects !== join(commonDir, "objects"))
    throw new RepositoryTransferError(
      "UNSUPPORTED_ALTERNATES",
      "An external or symbolic object store needs an explicit transfer implementation.",
    );
  const isNonEmpty = async (file: string, maximum: number) =>
    ((await stableBytes(file, maximum, true))?.length ?? 0) > 0;
  if (await isNonEmpty(join(objects, "info", "alternates"), ALTERNATES_BYTES))
    throw new RepositoryTransferError(
      "UNSUPPORTED_ALTERNATES",
      "Git alternates are not supported by this transfer version.",
    );
  if (await isNonEmpty(join(objects, "info", "http-alternates"), ALTERNATES_BYTES))
    throw new RepositoryTransferError(
      "UNSUPPORTED_ALTERNATES",
      "Remote Git alternates are not supported by this transfer version.",
    );
  for (const folder of new Set([gitDir, commonDir]))
    if (await isNonEmpty(join(folder, "shallow"), SHALLOW_BYTES)) throw sourceError("UNSUPPORTED_SHALLOW");
  return {
    root,
    gitDir,
    commonDir,
    objects,
    markerSha256,
    commonSha256: common === null ? null : sha256Hex(common),
  };
}

async function findGitFolder(root: string): Promise<{gitDir: string; markerSha256: string | null}> {
  const marker = join(root, ".git");
  const status = await lstat(marker).catch((error: unknown) => {
    throw isErrno(error, "ENOENT") ? sourceError("NOT_GIT_REPOSITORY") : error;
  });
  if (status.isDirectory()) return {gitDir: await canonicalDirectory(marker), markerSha256: null};
  if (!status.isFile())
    throw new RepositoryTransferError(
      "UNSUPPORTED_METADATA",
      "A symbolic Git directory marker is not supported.",
    );
  const bytes = await stableBytes(marker, MARKER_BYTES);
  const target = /^gitdir: ([^\r\n\0]+)(?:\r\n|\r|\n)?$/.exec(decodeMetadata(bytes))?.[1];
  if (target === undefined)
    throw new RepositoryTransferError("INVALID_GIT_METADATA", "The Git directory marker is invalid.");
  return {gitDir: await canonicalDirectory(resolve(root, target)), markerSha256: sha256Hex(bytes)};
}

async function commonFolder(gitDir: string, bytes: Buffer): Promise<string> {
  const target = decodeMetadata(bytes).trimEnd();
  if (target === "" || /[\0\r\n]/.test(target))
    throw new RepositoryTransferError("INVALID_GIT_METADATA", "The Git common-directory marker is invalid.");
  return canonicalDirectory(resolve(gitDir, target));
}

/**
 * Reads the repository's own configuration without following includes, and rejects partial clones, includes
 * and unsupported storage formats. `control` is a private folder.
 */
export async function readConfig(
  layout: RepositoryLayout,
  control: string,
  signal: AbortSignal | undefined,
): Promise<RepositoryConfigInfo> {
  const file = join(layout.commonDir, "config");
  const config = await stableBytes(file, CONFIG_BYTES);
  const query = ["config", "--file", file, "--no-includes", "-z", "--get-regexp", HISTORY_KEYS];
  const result = decodeMetadata(await git(query, control, signal, true));
  let format: GitObjectFormat = "sha1";
  for (const row of result.split("\0")) {
    if (row === "") continue;
    const [name = "", ...rest] = row.split("\n");
    const key = name.toLowerCase();
    const value = rest.join("\n").trim();
    if (key === "extensions.objectformat") {
      if (value !== "sha1" && value !== "sha256") throw sourceError("UNSUPPORTED_OBJECT_FORMAT");
      format = value;
    } else if (key === "extensions.refstorage") {
      if (value !== "files") throw sourceError("UNSUPPORTED_REF_STORAGE");
    } else if (key.startsWith("include")) {
      throw sourceError("UNSUPPORTED_CONFIG_INCLUDE");
    } else if (key === "extensions.partialclone" || value.toLowerCase() !== "false") {
      throw new RepositoryTransferError(
        "UNSUPPORTED_PARTIAL_CLONE",
        "A partial repository cannot be exported as complete history.",
      );
    }
  }
  const worktreeConfig = await stableBytes(join(layout.gitDir, "config.worktree"), CONFIG_BYTES, true);
  if (worktreeConfig !== null && /partialclone|promisor|\[\s*include/i.test(decodeMetadata(worktreeConfig)))
    throw new RepositoryTransferError(
      "UNSUPPORTED_PARTIAL_CLONE",
      "This worktree has unsupported external repository configuration.",
    );
  return {
    format,
    configSha256: sha256Hex(config),
    worktreeConfigSha256: worktreeConfig === null ? null : sha256Hex(worktreeConfig),
  };
}

/** The sealed, read-only repository helpers, grouped for the modules that inspect checkouts. */
export const internals = Object.freeze({
  layoutFor,
  readConfig,
  stableBytes,
  canonicalDirectory,
  environment,
  gitFlags,
  isLfsPointer,
});

export type RepositoryTransferInternals = typeof internals;
