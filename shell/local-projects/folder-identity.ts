import {stat} from "node:fs/promises";
import {sha256Hex} from "#shared/bytes/digests.ts";
import {type CheckoutIdentity, runGit} from "./checkout-identity.ts";

/** Enough to include one that was pushed, in case the repository is cloned again. */
const MAX_COMMITS = 32;
const OUTPUT_BYTES = 8_192;

/** Tells a directory from a later one at the same path. */
export interface DirectoryMark {
  readonly path: string;
  readonly inode: number;
  /** Zero if the disk does not record it. */
  readonly createdAt: number;
  readonly changedAt: number;
}

export interface FolderMarks {
  readonly folder: DirectoryMark;
  /** The common Git directory, if Git reported one. */
  readonly repository?: DirectoryMark | undefined;
}

/** What a new clone of a repository has in common with the deleted one. */
export interface RepositoryContent {
  /** A digest, because a URL can contain credentials. */
  readonly remote?: string | undefined;
  /** The latest commits of the local branches, newest first. */
  readonly commits: readonly string[];
}

export interface FolderIdentity {
  readonly marks: FolderMarks;
  readonly content: RepositoryContent;
}

async function markOf(path: string): Promise<DirectoryMark> {
  const {ino, birthtimeMs, mtimeMs} = await stat(path);
  return {path, inode: ino, createdAt: birthtimeMs, changedAt: mtimeMs};
}

export async function readMarks({path, gitCommon}: CheckoutIdentity): Promise<FolderMarks> {
  return {folder: await markOf(path), ...(gitCommon && {repository: await markOf(gitCommon)})};
}

/**
 * Undefined if the disk does not record creation times, without which a reused inode looks the same. On macOS, setting
 * an old modification time also backdates the creation.
 */
export function isSameDirectory(known: DirectoryMark, present: DirectoryMark): boolean | undefined {
  if (known.createdAt <= 0 || present.createdAt <= 0) return undefined;
  return (
    known.createdAt === present.createdAt ||
    (known.inode === present.inode && present.createdAt < known.createdAt)
  );
}

/** Whether no other folder or repository has taken the place of the marked ones. */
export async function isInPlace({folder, repository}: FolderMarks): Promise<boolean> {
  try {
    for (const mark of [folder, repository])
      if (mark && isSameDirectory(mark, await markOf(mark.path)) === false) return false;
    return true;
  } catch {
    return false;
  }
}

/** The same for a repository's HTTPS and SSH URLs. */
function remoteDigest(url: string): string {
  const address = url
    .replace(/^[a-z+]+:\/\//i, "")
    .replace(/^[^/@]*@/, "")
    .replace(":", "/")
    .replace(/(\.git)?\/*$/, "");
  return sha256Hex(address.toLowerCase());
}

/** Returns undefined if Git fails. */
export async function readContent(gitRoot: string): Promise<RepositoryContent | undefined> {
  try {
    const history = ["rev-list", `--max-count=${MAX_COMMITS}`, "--branches"];
    const commits = (await runGit(["-C", gitRoot, ...history], OUTPUT_BYTES)).split("\n").filter(Boolean);
    // `git config` exits non-zero when the key is not set.
    const config = runGit(["-C", gitRoot, "config", "--get", "remote.origin.url"], OUTPUT_BYTES);
    const url = (await config.catch(() => "")).trim();
    return {commits, ...(url && {remote: remoteDigest(url)})};
  } catch {
    return undefined;
  }
}

/** Whether this is the known folder. Undefined if that cannot be determined now. */
export async function isSameFolder(
  {marks: known, content: {remote, commits}}: FolderIdentity,
  {git, gitRoot}: CheckoutIdentity,
  present: FolderMarks,
): Promise<boolean | undefined> {
  // A plain folder is known by its directory, which `git init` keeps.
  if (!known.repository) return isSameDirectory(known.folder, present.folder) ?? true;
  if (!git) return false;
  // Git can fail for a moment, for example while its tools are being updated.
  const repository = present.repository ?? (await markOf(known.repository.path).catch(() => undefined));
  const isSameRepository = repository && isSameDirectory(known.repository, repository);
  if (isSameRepository) return true;
  const content = gitRoot === undefined ? undefined : await readContent(gitRoot);
  if (gitRoot === undefined || !content) return undefined;

  if (remote !== undefined && remote === content.remote) return true;
  // Projects that began as clones of one template share its commits, but not the latest one.
  const expected = remote && content.remote ? commits.slice(0, 1) : commits;
  if (expected.length === 0) return isSameRepository ?? true;
  const search = runGit(
    ["-C", gitRoot, "rev-list", "--no-walk", "--ignore-missing", ...expected],
    OUTPUT_BYTES,
  );
  return search.then(
    found => found !== "",
    () => undefined,
  );
}
