/*
 * Turns an archive folder into a frozen manifest with totals, or refuses it with a typed transfer
 * error. Limits and the root folder are settled first, then the manifest is read, and the files,
 * objects, refs, head and index it lists are read and checked against each other. The folder
 * listings are compared with the result only after that, and the root's identity is compared last.
 * One time slicer and one abort check are shared by the whole run, so a cancelled signal surfaces
 * through the same error path as a bad archive.
 */
import {lstat, realpath} from "node:fs/promises";
import {isAbsolute, resolve} from "node:path";
import {createTimeSlicer, runTimeSliced, type Steps} from "#shared/time-slicing.ts";
import {isSameRecord, lowerLimits, type TransferLimits} from "../manifest-values.ts";
import {RepositoryTransferError, refuseTransfer} from "../transfer-errors.ts";
import type {RepositoryTransferManifest, TransferHead} from "../transfer-records.ts";
import {archiveEntries} from "./entries.ts";
import {readFiles} from "./files.ts";
import {checkHistoryLinks, checkIndexLinks, checkReachability, type Root} from "./graph.ts";
import {readManifest} from "./manifest.ts";
import {readObjects} from "./objects.ts";
import {checkHead, checkRefs, type RefsByName} from "./references.ts";
import {type ArchiveIndex, readIndex} from "./stored-index.ts";
import type {ValidationContext} from "./validation-context.ts";

export interface TransferValidationOptions {
  /** Overrides that lower the format's limits. */
  readonly limits?: Readonly<Partial<TransferLimits>>;
  readonly signal?: AbortSignal;
}

export interface RepositoryTransferValidation {
  /** The canonical path of the archive. */
  readonly directory: string;
  readonly manifest: RepositoryTransferManifest;
  /** Digest of the stored manifest file's bytes. */
  readonly manifestSha256: string;
  readonly fileCount: number;
  readonly totalFileBytes: number;
  readonly objectCount: number;
  readonly totalObjectBytes: number;
}

/**
 * Validates that a folder is a complete, consistent and safe archive that did not change during validation. The archive
 * is only read as data: Git is never run and symlinks are never followed.
 */
export async function validateRepositoryTransferV2(
  directory: string,
  options: TransferValidationOptions = {},
): Promise<RepositoryTransferValidation> {
  // Refusals pass through with their own code. For any other error the abort check runs first, so
  // a read that failed while the signal was aborted is reported as ABORTED; the rest become
  // INVALID_ARCHIVE and the original message is dropped.
  try {
    return await validateRepositoryTransferV2Internal(directory, options);
  } catch (error) {
    if (error instanceof RepositoryTransferError) throw error;
    checkAborted(options.signal);
    refuseTransfer("INVALID_ARCHIVE", "The archive is unavailable, malformed, or changed during validation.");
  }
}

function checkAborted(signal: AbortSignal | undefined): void {
  if (signal?.aborted) refuseTransfer("ABORTED", "Repository transfer validation was cancelled.");
}

/**
 * Only index.bin is optional. The first listing refuses names outside this set, and the later
 * exact comparison demands the other three.
 */
const ROOT_ENTRIES: ReadonlySet<string> = new Set(["manifest.json", "objects", "files", "index.bin"]);

async function validateRepositoryTransferV2Internal(
  directory: string,
  options: TransferValidationOptions,
): Promise<RepositoryTransferValidation> {
  // A nullish result from lowerLimits means the overrides were unusable, which ends the run before
  // the disk is touched.
  const limits =
    lowerLimits(options.limits, 1) ??
    refuseTransfer(
      "INVALID_OPTIONS",
      "Limits must be finite positive integers no larger than the format limits.",
    );
  const check = () => checkAborted(options.signal);
  check();
  const root = await findRoot(directory);
  const slicer = createTimeSlicer();
  const entries = archiveEntries(root.path, slicer, check);

  // This pass only looks for unknown names. A missing required name gets through here and must be
  // caught by a reader or by the exact comparison further down.
  const stored = new Set<string>();
  for (const name of entries.names(".")) {
    if (!ROOT_ENTRIES.has(name))
      refuseTransfer("INVALID_ARCHIVE", "The archive contains unknown root entries.");
    stored.add(name);
  }
  entries.addFolder("objects");
  entries.addFolder("files");

  // Binds the slicer and abort check once, so the readers can run their generators without
  // handling either.
  const finish: ValidationContext["finish"] = steps => runTimeSliced(steps, slicer, check);
  const {validation, graph, payloads} = await readArchive(
    {entries, limits, slicer, finish},
    stored.has("index.bin"),
  );

  // Whether index.bin belongs in the folder is decided by the manifest, not by the disk. With
  // present set to false the expected names are manifest.json, objects and files, so a stray
  // index.bin fails the comparison.
  const hasIndex = validation.manifest.index.present;
  const expected = [...ROOT_ENTRIES].filter(name => name !== "index.bin" || hasIndex);
  if (!(await finish(containsExactly(entries.names("."), new Set(expected)))))
    refuseTransfer("INVALID_ARCHIVE", "The archive inventory changed or contains extra entries.");
  // The names in objects must equal the keys of the graph, and those in files the payload names.
  // One extra name or one missing name is enough to refuse.
  if (
    !(await finish(containsExactly(entries.names("objects"), graph))) ||
    !(await finish(containsExactly(entries.names("files"), payloads)))
  )
    refuseTransfer("INVALID_ARCHIVE", "The archive contains undeclared or missing payload entries.");
  // These come after the last listing. A root check made any earlier would miss a folder swapped
  // while its contents were being read.
  await entries.checkUnchanged();
  await root.checkUnchanged();
  return Object.freeze({directory: root.path, ...validation});
}

/** Resolves the archive folder. Its ancestors may be symlinks; the folder itself may not. */
async function findRoot(directory: string) {
  if (typeof directory !== "string" || !isAbsolute(directory))
    refuseTransfer("INVALID_ARCHIVE", "The transfer directory must be absolute.");
  // Besides normalising, resolve drops a trailing slash. With the slash left on, lstat could
  // follow a final symlink, and the directory check below would accept it.
  const named = resolve(directory);
  // Device and inode numbers can exceed what a double holds exactly, so bigint keeps two different
  // folders from comparing equal after rounding.
  const statRoot = async () => ({status: await lstat(named, {bigint: true}), path: await realpath(named)});
  const {status, path} = await statRoot().catch(() =>
    refuseTransfer("INVALID_ARCHIVE", "The transfer directory is unavailable."),
  );
  // lstat describes the link itself, so a symlink to a folder is not a directory here and is
  // refused.
  if (!status.isDirectory()) refuseTransfer("INVALID_ARCHIVE", "The transfer root must be a real directory.");
  return {
    path,
    async checkUnchanged() {
      // A failing stat is not caught here. It reaches the exported function and becomes
      // INVALID_ARCHIVE, while a root that still exists with another identity gives
      // INCOMPLETE_TRANSFER.
      const now = await statRoot();
      if (now.path !== path || now.status.dev !== status.dev || now.status.ino !== status.ino)
        refuseTransfer("INCOMPLETE_TRANSFER", "The archive root changed during validation.");
    },
  };
}

function* containsExactly(
  names: Iterable<string>,
  expected: {readonly size: number; has(name: string): boolean},
): Steps<boolean> {
  // Membership plus a matching count proves equality only when names holds no duplicates, as in a
  // folder listing. For names a and b against a, b and c, both are members, but 2 is not 3, so the
  // result is false.
  let found = 0;
  for (const name of names) {
    if (!expected.has(name)) return false;
    found++;
    yield;
  }
  return found === expected.size;
}

/** Checks the manifest against the stored data, and the stored objects against each other. */
async function readArchive(context: ValidationContext, hasIndex: boolean) {
  const {finish, limits} = context;
  // The manifest comes first because every later reader takes its declared part from it. Refs are
  // checked before the head, which is resolved against them, and the link checks need the graph
  // built from the stored objects.
  const listed = await readManifest(context);
  const {objectFormat, snapshotSha256, manifestSha256} = listed;
  const {files, directories, payloads, totalFileBytes} = await readFiles(listed, context);
  const {objects, graph, totalObjectBytes} = await readObjects(listed.objects, objectFormat, context);
  const refs = await finish(checkRefs(listed.refs, objectFormat));
  const head = checkHead(listed.head, objectFormat, refs);
  const index = await readIndex(listed.index, objectFormat, hasIndex, context);

  await finish(checkReachability(graph, rootsOf(refs, head, index)));
  await finish(checkHistoryLinks(graph, refs, index.cacheTreeEntries, limits.maxObjects));
  await finish(checkIndexLinks(graph, index.entries, "An indexed"));
  await finish(checkIndexLinks(graph, index.resolveUndoEntries, "A resolve-undo"));

  // Counted from what was read, not copied from the manifest, so that the comparison below tests
  // the declared completeness.
  const totals = {
    fileCount: files.length,
    totalFileBytes,
    objectCount: objects.length,
    totalObjectBytes,
  };
  if (!isSameRecord(listed.completeness, {complete: true, ...totals}))
    refuseTransfer("INCOMPLETE_TRANSFER", "Completeness counts do not match the complete archive.");
  // Assembled from the checked values rather than passed on from the parsed JSON, so the caller
  // receives just the fields named here.
  const manifest: RepositoryTransferManifest = Object.freeze({
    format: "repository-transfer-v2",
    version: 2,
    objectFormat,
    head,
    refs: Object.freeze([...refs.values()]),
    objects,
    index: index.record,
    files,
    directories,
    completeness: Object.freeze({complete: true, ...totals}),
    source: Object.freeze({snapshotSha256}),
  });
  return {validation: {manifest, manifestSha256, ...totals}, graph, payloads};
}

/** Yields every root of the object graph with its required type. */
function* rootsOf(
  refs: RefsByName,
  head: TransferHead,
  index: ArchiveIndex,
): Generator<Root, void, undefined> {
  // A branch must point to a commit. Other refs, such as tags, may name any object type, so no
  // type is demanded of them.
  for (const {name, oid} of refs.values())
    yield {oid, type: name.startsWith("refs/heads/") ? "commit" : undefined};
  // A head without an object id adds no root.
  if (head.oid !== null) yield {oid: head.oid, type: "commit"};
  for (const {oid} of index.entries) yield {oid, type: "blob"};
  for (const {oid} of index.resolveUndoEntries) yield {oid, type: "blob"};
  for (const {oid} of index.cacheTreeEntries) yield {oid, type: "tree"};
}
