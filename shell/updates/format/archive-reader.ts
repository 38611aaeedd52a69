import {inflateRawSync} from "node:zlib";
import {sha256Hex} from "#shared/bytes/digests.ts";
import type {ManifestFile} from "./manifest.ts";
import {isCount} from "./values.ts";
import {invalidArchive, ZIP} from "./zip.ts";

const ZIP64_LOCATOR = 0x07064b50;
const ZIP64_LOCATOR_BYTES = 20;
/** The end record plus the longest comment: the range in which any ZIP tool searches for it. */
const EOCD_SCAN = ZIP.EOCD_BYTES + ZIP.MAX_U16;
/** Encryption, data descriptor, patched data and strong encryption. */
const FORBIDDEN_FLAGS = 0b0110_1001;

interface ArchiveListing {
  readonly archive: {readonly size: number};
  readonly files: readonly ManifestFile[];
}

interface CentralDirectory {
  readonly start: number;
  readonly end: number;
}

interface CentralEntry {
  /** Latin-1, so that comparing strings compares bytes. */
  readonly name: string;
  readonly method: number;
  readonly compressedSize: number;
  readonly localOffset: number;
  /** The offset of the next header. */
  readonly next: number;
}

/**
 * Extracts exactly the files of a validated manifest, in memory. Names, sizes and digests come from the
 * manifest; the archive's own CRCs and uncompressed sizes are never read.
 */
export function readArchive(bytes: Buffer, manifest: ArchiveListing): Map<string, Buffer> {
  if (manifest.archive.size !== bytes.length) throw invalidArchive("archive size");
  const count = manifest.files.length;
  if (!isCount(count, ZIP.MAX_U16 - 1) || bytes.length < ZIP.EOCD_BYTES) throw invalidArchive("entry count");
  const directory = readEndRecord(bytes, count);
  const listed = new Map(manifest.files.map(file => [Buffer.from(file.path).toString("latin1"), file]));
  if (listed.size !== count) throw invalidArchive("manifest duplicate");

  const files = new Map<string, Buffer>();
  let offset = directory.start;
  while (files.size < count) {
    const entry = readCentralEntry(bytes, offset, directory);
    const file = listed.get(entry.name);
    if (!file) throw invalidArchive("entry not in manifest");
    if (files.has(file.path)) throw invalidArchive("duplicate entry");
    const content = decompress(entryData(bytes, entry, directory), entry.method, file.size);
    if (content.length !== file.size || sha256Hex(content) !== file.sha256)
      throw invalidArchive("content digest");
    files.set(file.path, content);
    offset = entry.next;
  }
  if (offset !== directory.end) throw invalidArchive("central directory size");
  return files;
}

function readEndRecord(bytes: Buffer, count: number): CentralDirectory {
  const end = bytes.length - ZIP.EOCD_BYTES;
  const signature = Buffer.alloc(4);
  signature.writeUInt32LE(ZIP.EOCD_SIGNATURE);
  // A second signature would let another tool see a different archive in the same bytes.
  const first = bytes.indexOf(signature, Math.max(0, bytes.length - EOCD_SCAN));
  if (first !== end || bytes.lastIndexOf(signature) !== end) throw invalidArchive("end record");

  const disk = bytes.readUInt16LE(end + 4);
  const directoryDisk = bytes.readUInt16LE(end + 6);
  const counts = [bytes.readUInt16LE(end + 8), bytes.readUInt16LE(end + 10)];
  const size = bytes.readUInt32LE(end + 12);
  const start = bytes.readUInt32LE(end + 16);
  const commentLength = bytes.readUInt16LE(end + 20);
  if (disk !== 0 || directoryDisk !== 0 || commentLength !== 0) throw invalidArchive("multi-disk or comment");
  const hasLocator =
    end >= ZIP64_LOCATOR_BYTES && bytes.readUInt32LE(end - ZIP64_LOCATOR_BYTES) === ZIP64_LOCATOR;
  if (counts.includes(ZIP.MAX_U16) || size === ZIP.MAX_U32 || start === ZIP.MAX_U32 || hasLocator)
    throw invalidArchive("zip64");
  if (counts.some(found => found !== count)) throw invalidArchive("entry count");
  if (start + size !== end) throw invalidArchive("central directory bounds");
  return {start, end};
}

function readCentralEntry(bytes: Buffer, offset: number, directory: CentralDirectory): CentralEntry {
  const nameStart = offset + ZIP.CENTRAL_HEADER_BYTES;
  if (nameStart > directory.end || bytes.readUInt32LE(offset) !== ZIP.CENTRAL_HEADER)
    throw invalidArchive("central header");
  const flags = bytes.readUInt16LE(offset + 8);
  const method = bytes.readUInt16LE(offset + 10);
  const compressedSize = bytes.readUInt32LE(offset + 20);
  const nameEnd = nameStart + bytes.readUInt16LE(offset + 28);
  const extraLength = bytes.readUInt16LE(offset + 30);
  const commentLength = bytes.readUInt16LE(offset + 32);
  const disk = bytes.readUInt16LE(offset + 34);
  const localOffset = bytes.readUInt32LE(offset + 42);
  const next = nameEnd + extraLength + commentLength;

  if (flags & FORBIDDEN_FLAGS) throw invalidArchive("entry flags");
  if (method !== ZIP.METHOD_STORED && method !== ZIP.METHOD_DEFLATE)
    throw invalidArchive("compression method");
  if (disk !== 0 || compressedSize === ZIP.MAX_U32 || localOffset === ZIP.MAX_U32)
    throw invalidArchive("entry disk or zip64");
  if (nameEnd === nameStart || next > directory.end) throw invalidArchive("central entry bounds");
  return {name: bytes.toString("latin1", nameStart, nameEnd), method, compressedSize, localOffset, next};
}

function entryData(
  bytes: Buffer,
  {localOffset, compressedSize}: CentralEntry,
  directory: CentralDirectory,
): Buffer {
  const headerEnd = localOffset + ZIP.LOCAL_HEADER_BYTES;
  if (headerEnd > directory.start || bytes.readUInt32LE(localOffset) !== ZIP.LOCAL_HEADER)
    throw invalidArchive("local header");
  const nameLength = bytes.readUInt16LE(localOffset + 26);
  const extraLength = bytes.readUInt16LE(localOffset + 28);
  const start = headerEnd + nameLength + extraLength;
  if (start + compressedSize > directory.start) throw invalidArchive("entry data bounds");
  return bytes.subarray(start, start + compressedSize);
}

function decompress(data: Buffer, method: number, size: number): Buffer {
  if (method === ZIP.METHOD_STORED) {
    if (data.length !== size) throw invalidArchive("stored size");
    return Buffer.from(data);
  }
  try {
    // The cap defuses ZIP bombs.
    return inflateRawSync(data, {maxOutputLength: size});
  } catch (cause) {
    throw invalidArchive("inflate", cause);
  }
}
