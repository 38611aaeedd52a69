import type {BigIntStats} from "node:fs";
import {lstat, realpath} from "node:fs/promises";
import {join} from "node:path";
import {type GitObjectFormat, sha256Hex} from "../../../shared/bytes/digests.ts";
import {openPlainFile, validAbsolute, within} from "../../../shared/files/plain-files.ts";
import {gitMarker} from "../../git/git-marker.ts";
import {isMissing} from "../../git/metadata-reads.ts";
import {ReviewError} from "../../git/review-errors.ts";
import {sharedIndexHash} from "../../git/shared-index-hash.ts";
import {LIMITS, runReviewCommand} from "./review-git.ts";

const METADATA_BYTES = 32 * 1024;
const NAME_BYTES = 4096;
const BRANCH_LENGTH = 1024;

/** A folder on this disk. The numbers are texts, as they may exceed what a number holds exactly. */
export interface FolderIdentity {
  readonly path: string;
  readonly dev: string;
  readonly ino: string;
}

export interface FileStamp {
  readonly dev: string;
  readonly ino: string;
  readonly size: number;
  readonly mode: number;
  readonly mtime: number;
  readonly ctime: number;
}

interface KnownFile extends FileStamp {
  readonly hash: string;
}

interface FolderCore {
  readonly selected: FolderIdentity;
  readonly kind: "folder";
}

export interface GitCore {
  readonly kind: "git";
  readonly selected: FolderIdentity;
  /** The top of the working tree. */
  readonly checkout: FolderIdentity;
  readonly git: FolderIdentity;
  readonly common: FolderIdentity;
  readonly objectFormat: GitObjectFormat;
  readonly headFile: KnownFile;
  readonly index: KnownFile | {readonly missing: true};
  readonly indexMode: "standard" | "split";
  readonly sharedIndex: {readonly path: string; readonly state: KnownFile} | null;
  readonly branch: string | null;
  readonly baseCommit: string | null;
}

/** What identifies a folder and its Git state. Its JSON text, members in this order, goes into the fingerprint. */
export type ReviewCore = FolderCore | GitCore;

/** A core with the index as it was read for it. */
export interface CapturedCore<Core extends ReviewCore = ReviewCore> {
  readonly core: Core;
  readonly index: Buffer | null;
}

export const changed = () => new ReviewError("REVIEW_CHANGED");
export const unavailable = () => new ReviewError("REVIEW_UNAVAILABLE");

export async function core(root: string): Promise<CapturedCore> {
  const selected = await directory(root);
  const layout = await repositoryLayout(root);
  if (layout === null) return {core: {selected, kind: "folder"}, index: null};

  const checkout = await directory(await realpath(layout.top));
  if (!within(checkout.path, root)) throw unavailable();
  const git = await directory(layout.git);
  const common = await directory(layout.common);
  const {objectFormat} = layout;
  const metadataFile = (name: string, maxBytes: number) =>
    fileState(join(git.path, name), {maxBytes, parents: [git]});

  const head = await metadataFile("HEAD", NAME_BYTES);
  const index = (await isAbsent(join(git.path, "index")))
    ? null
    : await metadataFile("index", LIMITS.indexBytes);
  const sharedHash = sharedIndexHash(index?.bytes, objectFormat);
  const sharedName = sharedHash === null || /^0+$/.test(sharedHash) ? undefined : `sharedindex.${sharedHash}`;
  const branch = await branchName(root);
  return {
    core: {
      kind: "git",
      selected,
      checkout,
      git,
      common,
      objectFormat,
      headFile: head.state,
      index: index?.state ?? {missing: true},
      indexMode: sharedHash === null ? "standard" : "split",
      sharedIndex:
        sharedName === undefined
          ? null
          : {
              path: join(git.path, sharedName),
              state: (await metadataFile(sharedName, LIMITS.indexBytes)).state,
            },
      branch,
      baseCommit: await commitOf(root, branch, objectFormat),
    },
    index: index?.bytes ?? null,
  };
}

/** The identity of a canonical folder. */
export async function directory(path: string): Promise<FolderIdentity> {
  if (!validAbsolute(path) || (await realpath(path)) !== path) throw changed();
  const status = await lstat(path, {bigint: true});
  if (!status.isDirectory()) throw changed();
  return folderIdentity(path, status);
}

async function repositoryLayout(root: string) {
  const args = [
    "--path-format=absolute",
    "--show-toplevel",
    "--absolute-git-dir",
    "--git-common-dir",
    "--show-object-format",
  ];
  const answer = await runReviewCommand(root, "rev-parse", args, {maxBuffer: METADATA_BYTES}).catch(
    async (error: unknown) => {
      // What belongs to a repository that Git refuses is not a plain folder.
      if (await gitMarker(root)) throw error;
      return null;
    },
  );
  if (answer === null) return null;
  const lines = answer.stdout.toString("utf8").trimEnd().split("\n");
  const [top, git, common, objectFormat] = lines;
  if (
    lines.length !== 4 ||
    !validAbsolute(top) ||
    !validAbsolute(git) ||
    !validAbsolute(common) ||
    (objectFormat !== "sha1" && objectFormat !== "sha256")
  )
    throw unavailable();
  return {top, git, common, objectFormat} as const;
}

/** The short name of the current branch; null when HEAD is detached. */
async function branchName(root: string): Promise<string | null> {
  const branch = await nameOrNone(root, "symbolic-ref", ["--quiet", "--short", "HEAD"]);
  if (branch !== null && (branch.length > BRANCH_LENGTH || /[\0-\x1f]/.test(branch))) throw unavailable();
  return branch;
}

async function commitOf(
  root: string,
  branch: string | null,
  objectFormat: GitObjectFormat,
): Promise<string | null> {
  const commit = await nameOrNone(root, "rev-parse", ["--verify", "--quiet", "HEAD"]);
  const isCommit = objectFormat === "sha1" ? /^[0-9a-f]{40}$/ : /^[0-9a-f]{64}$/;
  // Only a branch can be without a commit.
  if (commit === null ? branch === null : !isCommit.test(commit)) throw unavailable();
  return commit;
}

async function nameOrNone(root: string, command: string, args: readonly string[]): Promise<string | null> {
  try {
    const {stdout} = await runReviewCommand(root, command, args, {maxBuffer: NAME_BYTES});
    return stdout.toString("utf8").trim();
  } catch (error) {
    if (error instanceof ReviewError && error.exitCode === 1) return null;
    throw error;
  }
}

export interface FileStateOptions {
  readonly maxBytes: number;
  /** The file as it was seen before. */
  readonly expected?: FileStamp;
  /** Folders that must stay the same while the file is read. */
  readonly parents: readonly FolderIdentity[];
}

/** The state and contents of a regular file that nothing touched from the first look to the last. */
export async function fileState(
  file: string,
  {maxBytes, expected, parents}: FileStateOptions,
): Promise<{readonly state: KnownFile; readonly bytes: Buffer}> {
  const status = await orChanged(lstat(file, {bigint: true}));
  if (!status.isFile() || status.size > maxBytes) throw unavailable();
  const stamp = fileStamp(status);
  if (expected !== undefined) demandSame(expected, stamp);
  await assertFolders(parents);

  await using opened = await orChanged(openPlainFile(file));
  demandSame(fileStamp(await opened.stat({bigint: true})), stamp);
  const buffer = Buffer.allocUnsafe(stamp.size + 1);
  let filled = 0;
  while (filled < buffer.length) {
    const {bytesRead} = await opened.read(buffer, filled, buffer.length - filled, filled);
    if (bytesRead === 0) break;
    filled += bytesRead;
  }
  if (filled !== stamp.size) throw changed();
  demandSame(fileStamp(await opened.stat({bigint: true})), stamp);
  demandSame(fileStamp(await orChanged(lstat(file, {bigint: true}))), stamp);
  await assertFolders(parents);
  const bytes = buffer.subarray(0, filled);
  return {state: {...stamp, hash: sha256Hex(bytes)}, bytes};
}

async function assertFolders(folders: readonly FolderIdentity[]): Promise<void> {
  for (const {path, dev, ino} of folders) {
    const status = await orChanged(lstat(path, {bigint: true}));
    if (!status.isDirectory() || String(status.dev) !== dev || String(status.ino) !== ino) throw changed();
  }
}

async function isAbsent(path: string): Promise<boolean> {
  try {
    await lstat(path);
    return false;
  } catch (error) {
    return isMissing(error);
  }
}

async function orChanged<Answer>(look: Promise<Answer>): Promise<Answer> {
  try {
    return await look;
  } catch {
    throw changed();
  }
}

/** Whether two states, cores or stamps say the same: their JSON texts are equal. */
export function demandSame(left: object, right: object): void {
  if (JSON.stringify(left) !== JSON.stringify(right)) throw changed();
}

export function folderIdentity(path: string, {dev, ino}: BigIntStats): FolderIdentity {
  return {path, dev: String(dev), ino: String(ino)};
}

export function fileStamp({dev, ino, size, mode, mtimeNs, ctimeNs}: BigIntStats): FileStamp {
  return {
    dev: String(dev),
    ino: String(ino),
    size: Number(size),
    mode: Number(mode),
    mtime: Number(mtimeNs) / 1e6,
    ctime: Number(ctimeNs) / 1e6,
  };
}
