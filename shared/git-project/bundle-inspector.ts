/*
 * Parses a bundle in memory and accepts only one narrow form: a fixed header, a pack of whole
 * objects and a single canonical commit. The header yields the commit id and the pack, reading the
 * pack yields trees and blob sizes keyed by ids computed from their contents, and walking from the
 * commit's tree yields the file list. Blob contents are dropped once hashed, as later steps need
 * just their sizes. One time slicer is shared by the steps so that long input gives way to other
 * work.
 */
import {createHash} from "node:crypto";
import type {GitProjectFile} from "../bridge/local-projects.ts";
import {gitObjectHasher} from "../bytes/digests.ts";
import {compareUtf8, decodeStrictUtf8} from "../bytes/strict-text.ts";
import {createTimeSlicer, digestTimeSliced, type TimeSlicer} from "../time-slicing.ts";
import {BLOB, COMMIT, inflateObject, type ObjectHeader, readObjectHeader, TREE} from "./packed-objects.ts";
import {conflict, nameKey, validateGitProjectPath} from "./project-paths.ts";
import {canonicalCommit, fail, type GitProjectSettings, METADATA_BYTES} from "./transfer-settings.ts";

export type InspectedFile = Omit<GitProjectFile, "sha256">;

export interface GitProjectInspection {
  /** The bundle without its header; this is what Git receives. */
  readonly pack: Buffer;
  readonly commit: string;
  readonly tree: string;
  /** Sorted bytewise by path. */
  readonly files: readonly InspectedFile[];
  /** A blob under two paths counts twice. */
  readonly totalBytes: number;
}

const HEADER_BYTES = 1024;
const HEADER = /^# v2 git bundle\n([0-9a-f]{40}) refs\/heads\/lumora-import\n\n$/;
const PACK_HEADER_BYTES = 12;
const CHECKSUM_BYTES = 20;
const COMMIT_BYTES = 64 * 1024;
const TREE_BYTES = 16 * 1024 * 1024;
const MAX_DEPTH = 32;
const FOLDER = "40000";

/**
 * Validates a snapshot bundle and lists its files before Git ever sees it. Every size is checked before inflating,
 * and unreferenced objects are rejected.
 */
export async function inspectBundle(
  bundle: Uint8Array,
  settings: GitProjectSettings,
): Promise<GitProjectInspection> {
  if (!(bundle instanceof Uint8Array) || bundle.length > settings.limits.bundleBytes)
    fail("bundle-limit", "The Git project bundle is too large or invalid.");
  const slicer = createTimeSlicer();
  // A view on the caller's memory, not a copy, so the bytes must stay unchanged while the
  // inspection runs.
  const {pack, commit} = splitHeader(Buffer.from(bundle.buffer, bundle.byteOffset, bundle.length));
  const objects = await readObjects(pack, commit, settings, slicer);
  return {pack, commit, tree: objects.tree, ...(await listFiles(objects, settings, slicer))};
}

function splitHeader(bundle: Buffer): {readonly pack: Buffer; readonly commit: string} {
  // A missing separator gives -1 + 2 = 1, which the next line refuses. The limited search range
  // keeps a long header from being scanned or decoded.
  const headerEnd = bundle.subarray(0, HEADER_BYTES + 2).indexOf("\n\n") + 2;
  if (headerEnd < 2) fail("invalid-bundle", "Unsupported Git project bundle header.");
  const commit = HEADER.exec(bundle.toString("latin1", 0, headerEnd))?.[1];
  if (commit === undefined)
    fail("invalid-bundle", "A self-contained single-head project bundle is required.");
  return {pack: bundle.subarray(headerEnd), commit};
}

interface PackObjects {
  /** The commit's tree. */
  readonly tree: string;
  /** Contents by object id. */
  readonly trees: ReadonlyMap<string, Buffer>;
  /** Sizes by object id. */
  readonly blobs: ReadonlyMap<string, number>;
}

async function readObjects(
  pack: Buffer,
  commit: string,
  settings: GitProjectSettings,
  slicer: TimeSlicer,
): Promise<PackObjects> {
  const {limits, check} = settings;
  const end = pack.length - CHECKSUM_BYTES;
  if (end < PACK_HEADER_BYTES || pack.toString("latin1", 0, 4) !== "PACK" || pack.readUInt32BE(4) !== 2)
    fail("invalid-pack", "Unsupported Git pack format.");
  const checksum = await digestTimeSliced(createHash("sha1"), pack.subarray(0, end), slicer);
  if (checksum !== pack.toString("hex", end)) fail("invalid-pack", "The project bundle checksum is invalid.");
  const count = pack.readUInt32BE(8);
  // At least a commit and its root tree are needed. Above that, a file can add its blob and at
  // most 32 folders, the deepest nesting allowed, so 33 per file; an entries limit of 1 gives 35.
  if (count < 2 || count > limits.entries * 33 + 2)
    fail("object-limit", "The project pack contains too many objects.");

  const commits = new Map<string, string>();
  const trees = new Map<string, Buffer>();
  const blobs = new Map<string, number>();
  const checkSize = expansionGuard(settings);
  let position = PACK_HEADER_BYTES;
  for (let index = 0; index < count; index++) {
    check();
    if (slicer.shouldYield()) await slicer.yield();
    const header = readObjectHeader(pack, position, end);
    // Must run before inflating, and once per object, because the guard adds each size to its
    // running totals.
    checkSize(header);
    const object = await inflateObject(pack, header, end);
    check();
    position = object.end;
    const {content} = object;
    const type = ({[COMMIT]: "commit", [TREE]: "tree", [BLOB]: "blob"} as const)[header.type];
    // The pack stores no ids for these objects, so each is computed from type and content. An id
    // therefore belongs to one map, which the reachability count at the end relies on.
    const oid = await digestTimeSliced(gitObjectHasher(type, content.length, "sha1"), content, slicer);
    if (commits.has(oid) || trees.has(oid) || blobs.has(oid))
      fail("invalid-pack", "Duplicate objects are not supported in project bundles.");
    if (type === "blob") {
      blobs.set(oid, content.length);
      // Every blob must belong to a file, so fail early instead of reading millions of tiny ones.
      if (blobs.size > limits.entries) refuseFiles();
    } else if (type === "commit") commits.set(oid, treeOf(content));
    else {
      // Trees are parsed fully before they are stored, so a malformed or badly named entry fails
      // even if no path leads to its tree.
      for (const {name} of treeEntries(content)) {
        validateGitProjectPath(name);
        if (slicer.shouldYield()) await slicer.yield();
      }
      trees.set(oid, content);
    }
  }
  const tree = commits.get(commit);
  // The objects must end exactly where the checksum begins; otherwise there are bytes that no
  // object accounts for.
  if (position !== end || commits.size !== 1 || tree === undefined)
    fail("invalid-pack", "The bundle must contain exactly one synthetic commit.");
  return {tree, trees, blobs};
}

function refuseFiles(): never {
  fail("size-limit", "Expanded project files exceed their limit.");
}

/** Guards against decompression bombs by checking declared sizes, per object and in total. */
function expansionGuard({limits}: GitProjectSettings): (header: ObjectHeader) => void {
  const bounds = {[COMMIT]: COMMIT_BYTES, [TREE]: TREE_BYTES, [BLOB]: limits.fileBytes};
  let inflated = 0;
  let metadata = 0;
  return ({type, size}) => {
    inflated += size;
    if (type !== BLOB) metadata += size;
    // Commits and trees count in both sums: the combined one allows file data plus metadata, and
    // the second keeps metadata from using the share meant for files.
    if (size > bounds[type] || inflated > limits.totalBytes + METADATA_BYTES || metadata > METADATA_BYTES)
      fail("expansion-limit", "The project pack expands beyond its limit.");
  };
}

function treeOf(commit: Buffer): string {
  // The first line takes 46 bytes: 5 for the word and space, 40 digits and a newline. The rest is
  // checked by rebuilding the whole commit from the tree id, so a parent, another author or an
  // extra newline fails.
  const tree = /^tree ([0-9a-f]{40})\n/.exec(commit.toString("latin1", 0, 46))?.[1];
  if (tree === undefined || !commit.equals(Buffer.from(canonicalCommit(tree))))
    fail("invalid-commit", "A parentless synthetic project commit is required.");
  return tree;
}

interface TreeEntry {
  readonly mode: typeof FOLDER | GitProjectFile["mode"];
  readonly name: string;
  readonly oid: string;
}

function* treeEntries(tree: Buffer): Generator<TreeEntry> {
  for (let position = 0; position < tree.length; ) {
    const space = tree.indexOf(0x20, position);
    const nameEnd = space < 0 ? -1 : tree.indexOf(0, space);
    // An entry is the mode, a space, the name, a zero byte and a 20-byte id. For 100644 a.txt at
    // position 0 the space is at 6, the zero byte at 12 and the end at 33.
    const end = nameEnd + 1 + 20;
    if (nameEnd < 0 || end > tree.length) fail("invalid-tree", "Malformed project tree.");
    const mode = tree.toString("latin1", position, space);
    const name = decodeStrictUtf8(tree.subarray(space + 1, nameEnd));
    if (
      name === undefined ||
      name.includes("/") ||
      (mode !== FOLDER && mode !== "100644" && mode !== "100755")
    )
      fail("invalid-tree", "Only regular files and directories are supported.");
    yield {mode, name, oid: tree.toString("hex", nameEnd + 1, end)};
    position = end;
  }
}

/** Walks the commit's tree, and rejects objects that it does not reach. */
async function listFiles(
  {tree: root, trees, blobs}: PackObjects,
  {limits, check}: GitProjectSettings,
  slicer: TimeSlicer,
): Promise<Pick<GitProjectInspection, "files" | "totalBytes">> {
  const files: InspectedFile[] = [];
  const reached = new Set<string>();
  let totalBytes = 0;
  let visits = 0;

  const walk = async (folder: string, prefix: string, depth: number): Promise<void> => {
    check();
    // Counts visits, not distinct trees: a folder reached by two paths is walked twice, so a few
    // nested trees that repeat each other's ids could otherwise cause exponential work.
    visits++;
    if (depth > MAX_DEPTH || visits > limits.entries * MAX_DEPTH + 1)
      fail("object-limit", "The project tree exceeds its limits.");
    const tree = trees.get(folder);
    if (tree === undefined) fail("invalid-tree", "A project tree object is missing.");
    reached.add(folder);
    // If no names collide within any folder, no full paths collide.
    const names = new Set<string>();
    for (const {mode, name, oid} of treeEntries(tree)) {
      if (slicer.shouldYield()) await slicer.yield();
      const path = validateGitProjectPath(prefix + name);
      const key = nameKey(name);
      if (names.has(key)) conflict();
      names.add(key);
      if (mode === FOLDER) {
        await walk(oid, `${path}/`, depth + 1);
        continue;
      }
      const size = blobs.get(oid);
      if (size === undefined) fail("invalid-tree", "A project file object is missing.");
      totalBytes += size;
      if (files.length >= limits.entries || totalBytes > limits.totalBytes) refuseFiles();
      reached.add(oid);
      files.push({path, mode, size, oid});
    }
  };

  await walk(root, "", 0);
  // Comparing sizes suffices: an id is added to the set only after it was found in one of the two
  // maps, and the set ignores repeats.
  if (reached.size !== trees.size + blobs.size)
    fail("unreachable-object", "Unreachable Git objects cannot be included in a project transfer.");
  return {files: files.sort((a, b) => compareUtf8(a.path, b.path)), totalBytes};
}
