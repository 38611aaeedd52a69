/*
 * Compares the index description in a manifest with the stored index file and returns the parsed
 * index with a frozen record. An absent index must have empty metadata and no stored file, and
 * yields empty lists. For a present one, readIndex limits the declared size, reads and parses the
 * file, and then compares digest, size, version and entries.
 */
import type {GitObjectFormat} from "#shared/bytes/digests.ts";
import {type ParsedGitIndex, readGitIndex} from "../git-index-parser.ts";
import {areSameRecords, count, objectKeys} from "../manifest-values.ts";
import {refuseTransfer} from "../transfer-errors.ts";
import type {TransferIndex} from "../transfer-records.ts";
import type {ValidationContext} from "./validation-context.ts";

/**
 * The version is left to the record, where it is null for an absent index.
 */
export type ArchiveIndex = Omit<ParsedGitIndex, "version"> & {readonly record: TransferIndex};

const NOTHING: readonly never[] = Object.freeze([]);

/** Validates that the manifest's index records match the stored index file exactly. */
export async function readIndex(
  value: unknown,
  format: GitObjectFormat,
  isStored: boolean,
  {entries: archive, limits, finish}: ValidationContext,
): Promise<ArchiveIndex> {
  const {present, sha256, size, version, entries} = objectKeys(value, [
    "present",
    "sha256",
    "size",
    "version",
    "entries",
  ]);
  if (typeof present !== "boolean" || !Array.isArray(entries))
    refuseTransfer("INVALID_INDEX", "Invalid source index metadata.");
  // Bounds the list before the file is read, and also when the index is declared absent.
  count(entries.length, 4 * limits.maxFiles, "Index entry count");
  if (!present) {
    if (sha256 !== null || size !== 0 || version !== null || entries.length > 0)
      refuseTransfer("INVALID_INDEX", "Absent source index has nonempty metadata.");
    if (isStored) refuseTransfer("INVALID_ARCHIVE", "An undeclared source index is present.");
    return {
      record: Object.freeze({present, sha256, size: 0, version, entries: NOTHING}),
      entries: NOTHING,
      resolveUndoEntries: NOTHING,
      cacheTreeEntries: NOTHING,
      cacheTreeOids: NOTHING,
    };
  }
  count(size, limits.maxIndexBytes, "Index bytes");
  const file = await archive.read("index.bin", {maximum: limits.maxIndexBytes, collect: true});
  const parsed = await finish(readGitIndex(file.bytes ?? Buffer.alloc(0), format));
  // The cheap comparisons come first; the entry lists are compared in time slices only if those
  // agree.
  if (
    sha256 !== file.digest ||
    size !== file.size ||
    version !== parsed.version ||
    !(await finish(areSameRecords(entries, parsed.entries)))
  )
    refuseTransfer("INVALID_INDEX", "The inert source index does not match its logical entries.");
  count(parsed.resolveUndoEntries.length, 3 * limits.maxFiles, "Resolve-undo index entry count");
  count(parsed.cacheTreeEntries.length, limits.maxDirectories + 1, "Cache-tree entry count");
  // Built from the file's values, which by now equal the declared ones.
  const record = {
    present,
    sha256: file.digest,
    size: file.size,
    version: parsed.version,
    entries: parsed.entries,
  };
  return {...parsed, record: Object.freeze(record)};
}
