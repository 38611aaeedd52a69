/*
 * Decodes a Git index held in memory into frozen records and refuses whatever it cannot represent.
 * Header, version and checksum are checked before any entry is read; the entries follow, and the
 * extensions start at the position where the entries ended. The work is written as generators that
 * yield between chunks, entries and extensions, so a caller can either pause it or run it to the
 * end in one call. The readers share one IndexData whose end excludes the trailing checksum.
 */
import {createHash} from "node:crypto";
import type {GitObjectFormat} from "../bytes/digests.ts";
import {compareUtf8} from "../bytes/strict-text.ts";
import {runToCompletion, type Steps} from "../time-slicing.ts";
import {
  type CacheTreeEntry,
  type IndexData,
  type ResolveUndoEntry,
  readCacheTree,
  readResolveUndo,
} from "./index-extensions.ts";
import {decode, oidWidth, requireOid} from "./manifest-values.ts";
import {refuseTransfer} from "./transfer-errors.ts";
import {pathRegistry, validateTransferPath} from "./transfer-paths.ts";
import {type GitIndexEntry, isFileMode} from "./transfer-records.ts";

export interface ParsedGitIndex {
  readonly version: 2 | 3;
  readonly entries: readonly GitIndexEntry[];
  /** The stages of conflicts that have since been resolved. */
  readonly resolveUndoEntries: readonly ResolveUndoEntry[];
  /** Directories whose tree objects Git has already written. */
  readonly cacheTreeEntries: readonly CacheTreeEntry[];
  /**
   * The distinct ids of cacheTreeEntries, in the order they first appear.
   */
  readonly cacheTreeOids: readonly string[];
}

const HASH_CHUNK_BYTES = 1024 * 1024;
/**
 * Signature, version and entry count, four bytes each.
 */
const HEADER_BYTES = 12;
/** The stat data (times, device, inode, mode, owner, size) that precedes an entry's object id. */
const STAT_BYTES = 40;
/**
 * Two 8-byte times and the 4-byte device and inode come before the mode.
 */
const MODE_OFFSET = 24;
/**
 * The low 12 bits of the flags hold the path length, and longer paths are recorded as 4095.
 */
const MAX_RECORDED_LENGTH = 0xfff;

const ASSUME_UNCHANGED = 0x8000;
/**
 * Shares its value with SKIP_WORKTREE but lives in another word: this bit in the first flags word
 * announces a second one, and the skip-worktree bit is in that second word.
 */
const EXTENDED = 0x4000;
const SKIP_WORKTREE = 0x4000;
const INTENT_TO_ADD = 0x2000;

/**
 * Parses a Git index without running Git or reading the working tree. Throws on anything an archive cannot represent,
 * so that no state is silently dropped.
 */
export function parseGitIndex(bytes: Uint8Array, objectFormat: GitObjectFormat = "sha1"): ParsedGitIndex {
  return runToCompletion(readGitIndex(bytes, objectFormat));
}

export function* readGitIndex(bytes: Uint8Array, format: GitObjectFormat): Steps<ParsedGitIndex> {
  const hashBytes = oidWidth(format) / 2;
  // A view on the caller's memory, not a copy, so the bytes must not change while the generator is
  // paused.
  const file = Buffer.from(bytes.buffer, bytes.byteOffset, bytes.length);
  if (file.length < HEADER_BYTES + hashBytes || file.toString("latin1", 0, 4) !== "DIRC")
    refuseTransfer("INVALID_INDEX", "Invalid source index header.");
  const version = file.readUInt32BE(4);
  if (version !== 2 && version !== 3)
    refuseTransfer(
      "UNSUPPORTED_INDEX",
      "Only complete Git index versions 2 and 3 are supported; no index state was omitted.",
    );
  const end = file.length - hashBytes;
  const hash = createHash(format);
  // Hashing in chunks gives the caller a chance to pause within a large index.
  for (let start = 0; start < end; start += HASH_CHUNK_BYTES) {
    hash.update(file.subarray(start, Math.min(end, start + HASH_CHUNK_BYTES)));
    yield;
  }
  if (!hash.digest().equals(file.subarray(end)))
    refuseTransfer("INVALID_INDEX", "Source index checksum does not match.");
  const data: IndexData = {file, end, format, hashBytes};
  const {entries, position} = yield* readEntries(data, version);
  return Object.freeze({version, entries, ...(yield* readExtensions(data, position))});
}

function* readEntries(data: IndexData, version: 2 | 3) {
  const {file, end, hashBytes} = data;
  const declared = file.readUInt32BE(8);
  // Every entry needs at least 62 bytes with SHA-1: 40 of stat data, 20 of id and 2 of flags. With
  // end at 84, 72 / 62 allows one entry, so an absurd count is refused before the loop starts.
  if (declared > (end - HEADER_BYTES) / (STAT_BYTES + hashBytes + 2))
    refuseTransfer("INVALID_INDEX", "Source index entry count exceeds its bytes.");
  // One registry per stage, because the sides of a conflict may hold paths that would collide
  // within a single tree.
  const stages = [pathRegistry(), pathRegistry(), pathRegistry(), pathRegistry()];
  const entries: GitIndexEntry[] = [];
  let position = HEADER_BYTES;
  let previous: GitIndexEntry | undefined;
  while (entries.length < declared) {
    const {entry, next} = readEntry(data, position, version);
    if (previous !== undefined && !follows(previous, entry))
      refuseTransfer(
        "INVALID_INDEX",
        "Source index entries are duplicated, unsorted, or mix resolved and unmerged stages.",
      );
    stages[entry.stage]?.add(entry.path, "file");
    entries.push(entry);
    previous = entry;
    position = next;
    yield;
  }
  return {entries: Object.freeze(entries), position};
}

/** A path has either one resolved entry or conflict stages in ascending order. */
function follows(previous: GitIndexEntry, entry: GitIndexEntry): boolean {
  const order = compareUtf8(previous.path, entry.path);
  // After stage 1 of a path, stage 3 of the same path may follow. After stage 0 nothing with that
  // path may, which rules out both duplicates and a mix with conflict stages.
  return order < 0 || (order === 0 && previous.stage !== 0 && previous.stage < entry.stage);
}

function readEntry({file, end, format, hashBytes}: IndexData, start: number, version: 2 | 3) {
  const flagsAt = start + STAT_BYTES + hashBytes;
  let position = flagsAt + 2;
  if (position > end) refuseTransfer("INVALID_INDEX", "Truncated source index.");
  // Git modes are compared as octal text: 33188 becomes 100644.
  const mode = file.readUInt32BE(start + MODE_OFFSET).toString(8);
  if (mode === "160000")
    refuseTransfer("UNSUPPORTED_SUBMODULE", "The source index contains a Git submodule.");
  if (!isFileMode(mode))
    refuseTransfer("UNSUPPORTED_INDEX", "The source index has an unsupported file mode.");
  const flags = file.readUInt16BE(flagsAt);
  let extendedFlags = 0;
  if ((flags & EXTENDED) !== 0) {
    // Version 2 has no second flags word, so the bit alone is an error there.
    if (version === 2 || position + 2 > end) refuseTransfer("INVALID_INDEX", "Invalid extended index flags.");
    extendedFlags = file.readUInt16BE(position);
    position += 2;
    if ((extendedFlags & INTENT_TO_ADD) !== 0)
      refuseTransfer("UNSUPPORTED_INDEX", "Intent-to-add index entries are not yet supported.");
    if ((extendedFlags & ~SKIP_WORKTREE) !== 0)
      refuseTransfer("UNSUPPORTED_INDEX", "Unknown extended source index flags.");
  }
  const oid = requireOid(file.toString("hex", start + STAT_BYTES, flagsAt), format, "INVALID_INDEX");
  // The search runs over the whole file and may hit a zero byte inside the checksum, hence the
  // comparison with end.
  const pathEnd = file.indexOf(0, position);
  if (pathEnd === -1 || pathEnd >= end) refuseTransfer("INVALID_INDEX", "Unterminated source index path.");
  const path = validateTransferPath(decode(file.subarray(position, pathEnd), "INVALID_INDEX"));
  if ((flags & MAX_RECORDED_LENGTH) !== Math.min(pathEnd - position, MAX_RECORDED_LENGTH))
    refuseTransfer("INVALID_INDEX", "Source index path length is inconsistent.");
  // Entries are padded to a multiple of 8 bytes, counted from their own start, with at least one
  // NUL. For abc at 12 the path ends at 77, 66 rounds up to 72, and the next entry starts at 84.
  const next = start + Math.ceil((pathEnd + 1 - start) / 8) * 8;
  if (next > end || file.subarray(pathEnd, next).some(byte => byte !== 0))
    refuseTransfer("INVALID_INDEX", "Invalid source index padding.");
  // The stage sits in bits 12 and 13 of the flags, so 0x2001 means stage 2 and a path length of 1.
  const entry: GitIndexEntry = Object.freeze({
    path,
    mode,
    oid,
    stage: (flags >> 12) & 3,
    assumeUnchanged: (flags & ASSUME_UNCHANGED) !== 0,
    skipWorktree: (extendedFlags & SKIP_WORKTREE) !== 0,
  });
  return {entry, next};
}

/** Git marks optional extensions with an upper-case first letter. */
const OPTIONAL_EXTENSION = /^[A-Z][A-Za-z0-9]{3}$/;

function* readExtensions(data: IndexData, start: number) {
  const {file, end} = data;
  const seen = new Set<number>();
  let resolveUndoEntries: readonly ResolveUndoEntry[] = Object.freeze([]);
  let cacheTreeEntries: readonly CacheTreeEntry[] = Object.freeze([]);
  let position = start;
  while (position < end) {
    const dataStart = position + 8;
    if (dataStart > end) refuseTransfer("INVALID_INDEX", "Truncated source index extension.");
    const signature = file.toString("latin1", position, position + 4);
    const id = file.readUInt32BE(position);
    if (!OPTIONAL_EXTENSION.test(signature))
      refuseTransfer(
        "UNSUPPORTED_INDEX",
        "Split, sparse, or unknown required index extensions are not supported.",
      );
    // The length comes from the file, so it is held against end before the data is cut out. A
    // signature may occur once; otherwise a second TREE would replace the first.
    const dataEnd = dataStart + file.readUInt32BE(position + 4);
    if (seen.has(id) || dataEnd > end) refuseTransfer("INVALID_INDEX", "Invalid source index extension.");
    seen.add(id);
    // Narrows file and end to the extension's own data, so its reader counts from 0 and stops at
    // the extension's end rather than the index's.
    const extension = {...data, file: file.subarray(dataStart, dataEnd), end: dataEnd - dataStart};
    if (signature === "TREE") cacheTreeEntries = yield* readCacheTree(extension);
    if (signature === "REUC") resolveUndoEntries = yield* readResolveUndo(extension);
    position = dataEnd;
    yield;
  }
  const cacheTreeOids = Object.freeze([...new Set(cacheTreeEntries.map(({oid}) => oid))]);
  return {resolveUndoEntries, cacheTreeEntries, cacheTreeOids};
}
