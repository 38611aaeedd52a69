import {createHash, hash} from "node:crypto";
import {type BigIntStats, closeSync, fstatSync, lstatSync, opendirSync, read, readSync} from "node:fs";
import {dirname} from "node:path";
import {promisify} from "node:util";
import {type GitObjectFormat, type GitObjectType, gitObjectHasher} from "#shared/bytes/digests.ts";
import {openPlainFileSync} from "#shared/files/plain-files.ts";
import type {TimeSlicer} from "#shared/time-slicing.ts";
import {count} from "../manifest-values.ts";
import {refuseTransfer} from "../transfer-errors.ts";

const CHUNK_BYTES = 1024 * 1024;
const READDIR_BATCH_SIZE = 1000;
/** Files up to this size are read synchronously: the overhead of an async call would far exceed the read itself. */
const SMALL_BYTES = 64 * 1024;

const readAsync = promisify(read);

export interface ArchiveEntryRead {
  readonly size: number;
  /** The SHA-256 of the contents, or the Git object id when read as an object. */
  readonly digest: string;
  /** The contents, if the file is small or the caller requested them. */
  readonly bytes: Buffer | undefined;
}

export interface ReadOptions {
  readonly maximum: number;
  readonly collect?: boolean;
  readonly object?: {readonly type: GitObjectType; readonly format: GitObjectFormat};
}

/** Reads an archive's entries by relative path, and finally verifies that none of them changed. */
export interface ArchiveEntries {
  /** A folder must be added before its entries can be read. */
  addFolder(path: string): void;
  read(path: string, options: ReadOptions): Promise<ArchiveEntryRead>;
  names(folder: string): Iterable<string>;
  checkUnchanged(): Promise<void>;
}

/** `check` is called before and after every unit of work, and aborts it by throwing. */
export function archiveEntries(root: string, slicer: TimeSlicer, check: () => void): ArchiveEntries {
  const signatures = new Map<string, Signature>();
  const statusOf = (path: string) => lstatSync(`${root}/${path}`, {bigint: true});

  const open = (path: string): number => {
    try {
      return openPlainFileSync(`${root}/${path}`);
    } catch {
      refuseTransfer("INVALID_ARCHIVE", `An archive entry is unavailable or unsafe: ${path}`);
    }
  };

  const readLarge = async (file: number, size: number, options: ReadOptions): Promise<ArchiveEntryRead> => {
    const {collect = false, object} = options;
    const hasher =
      object === undefined ? createHash("sha256") : gitObjectHasher(object.type, size, object.format);
    const contents = collect ? Buffer.allocUnsafe(size + 1) : undefined;
    const chunk = contents ?? Buffer.allocUnsafe(CHUNK_BYTES);
    let length = 0;
    while (length <= size) {
      const start = contents === undefined ? 0 : length;
      const target = chunk.subarray(start, start + Math.min(CHUNK_BYTES, size + 1 - length));
      const {bytesRead} = await readAsync(file, target, 0, target.length, null);
      if (bytesRead === 0) break;
      hasher.update(target.subarray(0, bytesRead));
      length += bytesRead;
      if (slicer.shouldYield()) await slicer.yield();
      check();
    }
    return {size: length, digest: hasher.digest("hex"), bytes: contents?.subarray(0, length)};
  };

  return {
    addFolder(path) {
      let status: BigIntStats;
      try {
        status = statusOf(path);
      } catch {
        refuseTransfer("INVALID_ARCHIVE", "A payload directory is missing.");
      }
      if (!status.isDirectory())
        refuseTransfer("INVALID_ARCHIVE", "Payload parents must be real directories.");
      signatures.set(path, signatureOf(status));
    },

    async read(path, options) {
      check();
      const folder = dirname(path);
      if (folder !== "." && !isSame(statusOf(folder), signatures.get(folder)))
        refuseTransfer("INVALID_ARCHIVE", "An archive payload parent changed or is unsafe.");
      const named = statusOf(path);
      if (!isIndependent(named))
        refuseTransfer("INVALID_ARCHIVE", "Archive payloads must be independent regular files.");
      const file = open(path);
      try {
        const opened = fstatSync(file, {bigint: true});
        if (!isIndependent(opened) || !isSame(opened, named))
          refuseTransfer("INVALID_ARCHIVE", "Archive payloads must be stable independent regular files.");
        const size = count(Number(opened.size), options.maximum, "Archive entry size");
        const contents =
          size > SMALL_BYTES ? await readLarge(file, size, options) : readSmall(file, size, options);
        if (contents.size > options.maximum)
          refuseTransfer("LIMIT_EXCEEDED", "An archive file grew beyond the transfer limit.");
        if (contents.size !== size || !isSame(fstatSync(file, {bigint: true}), opened))
          refuseTransfer("INCOMPLETE_TRANSFER", "An archive entry changed during validation.");
        signatures.set(path, signatureOf(opened));
        if (slicer.shouldYield()) await slicer.yield();
        return contents;
      } finally {
        closeSync(file);
      }
    },

    *names(folder) {
      using directory = opendirSync(`${root}/${folder}`, {bufferSize: READDIR_BATCH_SIZE});
      for (let entry = directory.readSync(); entry !== null; entry = directory.readSync()) yield entry.name;
    },

    async checkUnchanged() {
      for (const [path, signature] of signatures) {
        check();
        if (!isSame(statusOf(path), signature))
          refuseTransfer("INCOMPLETE_TRANSFER", "The archive changed while being validated.");
        if (slicer.shouldYield()) await slicer.yield();
      }
    },
  };
}

/** Reads and hashes in one step. Requests one extra byte to detect a file that has grown. */
function readSmall(file: number, size: number, {object}: ReadOptions): ArchiveEntryRead {
  const header = object === undefined ? "" : `${object.type} ${size}\0`;
  const block = Buffer.allocUnsafe(header.length + size + 1);
  let end = block.write(header, "latin1");
  let bytesRead: number;
  do {
    bytesRead = readSync(file, block, {offset: end});
    end += bytesRead;
  } while (bytesRead > 0 && end !== header.length + size);
  const digest = hash(object?.format ?? "sha256", block.subarray(0, end));
  return {size: end - header.length, digest, bytes: block.subarray(header.length, end)};
}

function isIndependent(status: BigIntStats): boolean {
  return status.isFile() && status.nlink === 1n;
}

/** The stat fields that identify an unchanged entry. The mode distinguishes files, folders and symlinks. */
type Signature = Pick<BigIntStats, "dev" | "ino" | "mode" | "size" | "mtimeNs" | "ctimeNs">;

/** Keeping the full stats of every entry would use far more memory. */
function signatureOf({dev, ino, mode, size, mtimeNs, ctimeNs}: BigIntStats): Signature {
  return {dev, ino, mode, size, mtimeNs, ctimeNs};
}

function isSame(left: Signature, right: Signature | undefined): boolean {
  return (
    left.ino === right?.ino &&
    left.dev === right.dev &&
    left.mode === right.mode &&
    left.size === right.size &&
    left.mtimeNs === right.mtimeNs &&
    left.ctimeNs === right.ctimeNs
  );
}
