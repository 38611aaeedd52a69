/*
 * Decodes two kinds of Git index extension data, the cache tree and the resolve-undo records, into
 * frozen entries. Both readers start at offset 0, move a local position forward and yield after
 * each record so that long input can be processed in slices. The cache tree is stored parent
 * first, and a stack of frames rebuilds its paths without recursion. Names, counts, modes and ids
 * are checked as they are read, and the first violation throws.
 */
import type {GitObjectFormat} from "../bytes/digests.ts";
import type {Steps} from "../time-slicing.ts";
import {DEFAULT_LIMITS, decode, requireOid} from "./manifest-values.ts";
import {refuseTransfer} from "./transfer-errors.ts";
import {fold, pathRegistry, placeIn, TOP, type TreePlace, validateTransferPath} from "./transfer-paths.ts";
import {isFileMode, type TransferFileMode} from "./transfer-records.ts";

/** The index file, or the data of one of its extensions. */
export interface IndexData {
  readonly file: Buffer;
  /** Exclusive end offset of the readable data. */
  readonly end: number;
  readonly format: GitObjectFormat;
  readonly hashBytes: number;
}

export interface ResolveUndoEntry {
  readonly path: string;
  readonly mode: TransferFileMode;
  readonly oid: string;
  readonly stage: number;
}

/** A directory and its tree. The root has the empty path. */
export interface CacheTreeEntry {
  readonly path: string;
  readonly oid: string;
}

/**
 * The extra one is for the root record, giving 100,001 in total.
 */
const MAX_CACHE_TREE_RECORDS = DEFAULT_LIMITS.maxDirectories + 1;
const MAX_CACHE_TREE_FILES = 4 * DEFAULT_LIMITS.maxFiles;
const CACHE_TREE_COUNTS = /^(-1|0|[1-9][0-9]*) (0|[1-9][0-9]*)$/;

/** A cache-tree directory that still expects subdirectory records. */
interface Frame {
  /**
   * Undefined only in the starting frame, whose single expected record is the root.
   */
  readonly folder: TreePlace | undefined;
  readonly names: Set<string>;
  expected: number;
}

export function* readCacheTree(data: IndexData): Steps<readonly CacheTreeEntry[]> {
  const {file, end, format, hashBytes} = data;
  const entries: CacheTreeEntry[] = [];
  // With a root that has one subfolder "a", the starting frame drops to 0, a root frame expecting
  // 1 is pushed, "a" uses that up, and both frames are then popped, which ends the loop.
  const frames: Frame[] = [{folder: undefined, names: new Set(), expected: 1}];
  let records = 0;
  let position = 0;
  for (let frame = frames.at(-1); frame !== undefined; frame = frames.at(-1)) {
    if (frame.expected === 0) {
      frames.pop();
      continue;
    }
    // The record is counted before its own frame is pushed, so the parent is already up to date
    // when the loop returns to it.
    frame.expected--;
    if (++records > MAX_CACHE_TREE_RECORDS)
      refuseTransfer("LIMIT_EXCEEDED", "Cache-tree records exceed the explicit transfer limit.");
    const nameEnd = file.indexOf(0, position);
    if (nameEnd === -1) refuseTransfer("INVALID_INDEX", "Truncated cache-tree directory name.");
    const folder = folderOf(frame, decode(file.subarray(position, nameEnd), "INVALID_INDEX"));

    const countsEnd = file.indexOf("\n", nameEnd + 1);
    if (countsEnd === -1) refuseTransfer("INVALID_INDEX", "Truncated cache-tree counts.");
    const counts = CACHE_TREE_COUNTS.exec(file.toString("latin1", nameEnd + 1, countsEnd));
    if (counts === null) refuseTransfer("INVALID_INDEX", "Invalid cache-tree counts.");
    const files = Number(counts[1]);
    const subfolders = Number(counts[2]);
    // This bounds the numbers a record declares, whereas the check above bounds the records
    // actually read.
    if (files > MAX_CACHE_TREE_FILES || subfolders > DEFAULT_LIMITS.maxDirectories)
      refuseTransfer("LIMIT_EXCEEDED", "Cache-tree counts exceed the explicit transfer limits.");
    position = countsEnd + 1;
    // An invalidated entry has no tree id.
    if (files !== -1) {
      // The buffer may continue past `end`, so without this check an id could be taken from bytes
      // that do not belong to the extension.
      if (position + hashBytes > end)
        refuseTransfer("INVALID_INDEX", "Truncated cache-tree object identity.");
      const oid = requireOid(file.toString("hex", position, position + hashBytes), format, "INVALID_INDEX");
      entries.push(Object.freeze({path: folder.path, oid}));
      position += hashBytes;
    }
    // An invalidated directory also gets here, because its subdirectory records still follow.
    if (subfolders > 0) frames.push({folder, names: new Set(), expected: subfolders});
    yield;
  }
  // The searches for NUL and newline cover the whole buffer and may overshoot `end`. This
  // comparison rejects that as well as leftover bytes.
  if (position !== end)
    refuseTransfer("INVALID_INDEX", "Cache-tree framing has undeclared trailing records.");
  return Object.freeze(entries);
}

function folderOf({folder, names}: Frame, name: string): TreePlace {
  if (folder === undefined) {
    if (name !== "") refuseTransfer("INVALID_INDEX", "The root cache-tree directory must be empty.");
    return TOP;
  }
  // The set belongs to one parent, so the same name may occur again under a different directory.
  const key = fold(validateTransferPath(name));
  if (name.includes("/") || names.has(key))
    refuseTransfer("INVALID_INDEX", "Cache-tree directories are duplicated or invalid.");
  names.add(key);
  return placeIn(folder, name);
}

export function* readResolveUndo(data: IndexData): Steps<readonly ResolveUndoEntry[]> {
  const {file, end, format, hashBytes} = data;
  const entries: ResolveUndoEntry[] = [];
  const paths = new Set<string>();
  // One registry per stage, since a path may be recorded at several stages.
  const stages = [pathRegistry(), pathRegistry(), pathRegistry()];
  let position = 0;
  const readField = () => {
    const start = position;
    const fieldEnd = file.indexOf(0, start);
    if (fieldEnd === -1) refuseTransfer("INVALID_INDEX", "Truncated resolve-undo index data.");
    position = fieldEnd + 1;
    return file.subarray(start, fieldEnd);
  };
  while (position < end) {
    if (paths.size === DEFAULT_LIMITS.maxFiles)
      refuseTransfer("LIMIT_EXCEEDED", "Resolve-undo index records exceed the explicit transfer limit.");
    const path = validateTransferPath(decode(readField(), "INVALID_INDEX"));
    const key = fold(path);
    if (paths.has(key)) refuseTransfer("INVALID_INDEX", "Resolve-undo paths are duplicated or collide.");
    paths.add(key);
    // All three modes come before the first id, so they must be read together. Each call moves the
    // shared position.
    const modes = stages.map(() => readField().toString("latin1"));
    // At least one id is therefore read per record, and its bounds check also catches fields that
    // ran past `end`.
    if (modes.every(mode => mode === "0"))
      refuseTransfer("INVALID_INDEX", "Resolve-undo records must preserve at least one stage.");
    for (const [side, registry] of stages.entries()) {
      const mode = modes[side];
      if (mode === "0") continue;
      if (mode === "160000")
        refuseTransfer("UNSUPPORTED_SUBMODULE", "Resolve-undo index data contains a Git submodule.");
      if (!isFileMode(mode))
        refuseTransfer("INVALID_INDEX", "Resolve-undo index data has an unsupported mode.");
      if (position + hashBytes > end)
        refuseTransfer("INVALID_INDEX", "Truncated resolve-undo Git object identity.");
      const oid = requireOid(file.toString("hex", position, position + hashBytes), format, "INVALID_INDEX");
      position += hashBytes;
      // Stages count from 1: modes "100644", "0", "100755" are followed by two ids, which become
      // stages 1 and 3.
      entries.push(Object.freeze({path: registry.add(path, "file"), mode, oid, stage: side + 1}));
    }
    yield;
  }
  return Object.freeze(entries);
}
