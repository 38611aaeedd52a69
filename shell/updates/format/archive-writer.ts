/*
 * Builds a ZIP archive in memory from a list of paths and bytes. Entries are sorted, checked and
 * compressed first; one pass then lays out the local headers with their data and collects the
 * matching central headers, and the end record closes the archive. Running byte totals supply the
 * offsets, so the pushes and the additions must stay in step.
 */
import {posix} from "node:path";
import {crc32, deflateRawSync} from "node:zlib";
import {compareUtf8} from "#shared/bytes/strict-text.ts";
import {isCount} from "./values.ts";
import {invalidArchive, ZIP} from "./zip.ts";

const ZIP_VERSION = 20;
/** Midnight on 1980-01-01, so that the same files always produce the same archive. */
const DOS_TIME = 0x0000;
/**
 * The day is in the low five bits, the month starts at bit 5 and the years since 1980 at bit 9, so
 * 0x21 is 1 << 5 | 1.
 */
const DOS_DATE = 0x0021;
/** Formats that are already compressed. */
const STORED_EXTENSIONS = [".woff", ".woff2", ".png", ".jpg", ".jpeg", ".webp", ".ico"];

export interface ArchiveEntry {
  readonly path: string;
  readonly data: Uint8Array;
}

const compressionMethod = (name: string) =>
  STORED_EXTENSIONS.includes(posix.extname(name).toLowerCase()) ? ZIP.METHOD_STORED : ZIP.METHOD_DEFLATE;

/** Writes a deterministic ZIP archive. Only the release tooling calls this. */
export function writeArchive(entries: readonly ArchiveEntry[]): Buffer {
  if (!isCount(entries.length, ZIP.MAX_U16)) throw invalidArchive("entry count");
  // Sorting makes the bytes independent of the caller's order, and `toSorted` leaves the caller's
  // array alone.
  const encoded = entries.toSorted((a, b) => compareUtf8(a.path, b.path)).map(encodeEntry);
  if (new Set(entries.map(({path}) => path)).size !== entries.length) throw invalidArchive("duplicate entry");

  const body: Uint8Array[] = [];
  const directory: Uint8Array[] = [];
  let bodySize = 0;
  let directorySize = 0;
  for (const {name, content, commonFields} of encoded) {
    const local = Buffer.alloc(ZIP.LOCAL_HEADER_BYTES);
    local.writeUInt32LE(ZIP.LOCAL_HEADER, 0);
    local.set(commonFields, 4);
    body.push(local, name, content);

    const central = Buffer.alloc(ZIP.CENTRAL_HEADER_BYTES);
    central.writeUInt32LE(ZIP.CENTRAL_HEADER, 0);
    central.writeUInt16LE(ZIP_VERSION, 4);
    central.set(commonFields, 6);
    // `bodySize` does not yet include this entry, so it is the offset of its local header: 0 for
    // the first, then 30 + 10 + 100 = 140 after a 10-byte name and 100 bytes of content.
    central.writeUInt32LE(bodySize, 42);
    directory.push(central, name);

    bodySize += local.length + name.length + content.length;
    directorySize += central.length + name.length;
    if (bodySize + directorySize > ZIP.MAX_U32) throw invalidArchive("archive too large");
  }

  const end = Buffer.alloc(ZIP.EOCD_BYTES);
  end.writeUInt32LE(ZIP.EOCD_SIGNATURE, 0);
  end.writeUInt16LE(entries.length, 8);
  end.writeUInt16LE(entries.length, 10);
  end.writeUInt32LE(directorySize, 12);
  end.writeUInt32LE(bodySize, 16);
  return Buffer.concat([...body, ...directory, end]);
}

function encodeEntry({path, data}: ArchiveEntry) {
  if (path === "") throw invalidArchive("entry shape");
  if (path.length > ZIP.MAX_U16 || /[^ -~]/.test(path)) throw invalidArchive("entry name");
  const method = compressionMethod(path);
  const content = method === ZIP.METHOD_STORED ? data : deflateRawSync(data, {level: 9});
  // Deflate can enlarge incompressible data, so both sizes need the check.
  if (Math.max(data.length, content.length) > ZIP.MAX_U32) throw invalidArchive("entry too large");

  // From "version needed" to "name length", the local and the central header are identical.
  const commonFields = Buffer.alloc(24);
  commonFields.writeUInt16LE(ZIP_VERSION, 0);
  commonFields.writeUInt16LE(method, 4);
  commonFields.writeUInt16LE(DOS_TIME, 6);
  commonFields.writeUInt16LE(DOS_DATE, 8);
  commonFields.writeUInt32LE(crc32(data), 10);
  commonFields.writeUInt32LE(content.length, 14);
  commonFields.writeUInt32LE(data.length, 18);
  // The name is printable ASCII by now, so its length in characters is also its length in bytes.
  commonFields.writeUInt16LE(path.length, 22);
  return {name: Buffer.from(path), content, commonFields};
}
