import {createHash, hash} from "node:crypto";
import {
  closeSync,
  constants,
  fstatSync,
  lstatSync,
  openSync,
  readlinkSync,
  readSync,
  type Stats,
} from "node:fs";
import {gitObjectHasher, gitObjectId, sha256Hex} from "../../shared/bytes/digests.ts";
import type {FileMode} from "../../shared/complete-copy/manifest-records.ts";
import {stamp} from "../../shared/files/plain-files.ts";
import {credentialContent, headBytes, headFindings} from "./content-checks.ts";
import {systemCode} from "./export-errors.ts";
import type {HeadFindings} from "./export-records.ts";

/**
 * Looks at files with calls that wait for the disk, on a thread that may wait. Through Node's asynchronous calls, each
 * of many small files costs several times what a plain checksum tool needs, and windows would wait for every digest.
 */

/** What a path's status tells a copy. */
export interface DiskStatus {
  readonly dev: number;
  readonly ino: number;
  readonly mode: number;
  readonly size: number;
}

export interface FileToRead {
  /** In the project. */
  readonly path: string;
  readonly absolute: string;
  readonly mode: FileMode;
  /** The file that must stand there, whatever its name leads to by now. */
  readonly dev: number;
  readonly ino: number;
}

/** What a read learns of a file. */
export interface FileContent extends HeadFindings {
  readonly bytes: number;
  readonly sha256: string;
  /** Git's id of the content. */
  readonly oid: string;
  /** The whole file was searched and is a credential. */
  readonly credentialContent: boolean;
  /** A link's text. */
  readonly content?: Uint8Array;
}

/** How much of a large file was read since the last step, or what all files hold. */
export type ReadStep = {readonly bytes: number} | {readonly contents: readonly (FileContent | undefined)[]};

const CHUNK_BYTES = 1024 * 1024;
/** After so much of a large file, the caller hears of it and may stop. */
const STEP_BYTES = 32 * CHUNK_BYTES;
const READ_ONLY = constants.O_RDONLY | constants.O_NOFOLLOW | constants.O_NONBLOCK;
/** In front of a small file's content there is room for the header with which Git hashes it. */
const HEADER_ROOM = 64;

const block = Buffer.allocUnsafeSlow(HEADER_ROOM + CHUNK_BYTES);
const buffer = block.subarray(HEADER_ROOM);
let reading: Iterator<number, (FileContent | undefined)[]> | undefined;

/** The status of each path, a link's own included; undefined where nothing is. */
export function lookAt(paths: readonly string[]): (DiskStatus | undefined)[] {
  return paths.map(path => {
    try {
      const {dev, ino, mode, size} = lstatSync(path);
      return {dev, ino, mode, size};
    } catch (error) {
      return undefinedIfGone(error);
    }
  });
}

/** Begins to read files. One that is not the expected file, or that changes meanwhile, answers undefined. */
export function readFiles(files: readonly FileToRead[]): ReadStep {
  reading = readAll(files);
  return readOn();
}

/** Goes on with the files that were begun. */
export function readOn(): ReadStep {
  const step = reading?.next();
  if (step === undefined) throw new Error("Nothing is being read.");
  return step.done ? {contents: step.value} : {bytes: step.value};
}

function* readAll(files: readonly FileToRead[]): Generator<number, (FileContent | undefined)[]> {
  const contents: (FileContent | undefined)[] = [];
  for (const file of files) {
    try {
      contents.push(file.mode === "120000" ? readLink(file) : yield* readContent(file));
    } catch (error) {
      contents.push(undefinedIfGone(error));
    }
  }
  return contents;
}

/** What was removed or replaced, or lies behind something that is no folder any more, is not there. */
function undefinedIfGone(error: unknown): undefined {
  if (!["ENOENT", "ENOTDIR", "ELOOP"].includes(systemCode(error) ?? "")) throw error;
}

const isExpected = (status: Stats, {dev, ino}: FileToRead) => status.dev === dev && status.ino === ino;

function readLink(file: FileToRead): FileContent | undefined {
  const before = lstatSync(file.absolute);
  if (!before.isSymbolicLink() || !isExpected(before, file)) return undefined;
  const content = readlinkSync(file.absolute, {encoding: "buffer"});
  if (content.length !== before.size || stamp(lstatSync(file.absolute)) !== stamp(before)) return undefined;
  return {
    bytes: content.length,
    sha256: sha256Hex(content),
    oid: gitObjectId("blob", content, "sha1"),
    ...headFindings(file.path, file.mode, content.length, content),
    credentialContent: false,
    content,
  };
}

function* readContent(file: FileToRead): Generator<number, FileContent | undefined> {
  const handle = openSync(file.absolute, READ_ONLY);
  try {
    const before = fstatSync(handle);
    if (!before.isFile() || !isExpected(before, file)) return undefined;
    const {size} = before;
    const content = size < CHUNK_BYTES ? readSmall(handle, size, file) : yield* readLarge(handle, size, file);
    // The path still leads to the same file, and nothing of it changed.
    return stamp(lstatSync(file.absolute)) === stamp(before) ? content : undefined;
  } finally {
    closeSync(handle);
  }
}

/** Digests made at one go leave nothing to collect, which counts with very many files. */
function readSmall(handle: number, size: number, file: FileToRead): FileContent | undefined {
  // Only at its end does a file answer less than it is asked for.
  if (readSync(handle, buffer, 0, size + 1, 0) !== size) return undefined;
  const content = buffer.subarray(0, size);
  const header = `blob ${size}\0`;
  const start = HEADER_ROOM - header.length;
  block.write(header, start, "latin1");
  const oid = hash("sha1", block.subarray(start, HEADER_ROOM + size));
  return {bytes: size, sha256: hash("sha256", content), oid, ...judge(file, size, content)};
}

function* readLarge(
  handle: number,
  size: number,
  file: FileToRead,
): Generator<number, FileContent | undefined> {
  const sha256 = createHash("sha256");
  const oid = gitObjectHasher("blob", size, "sha1");
  let findings: ReturnType<typeof judge> | undefined;
  let position = 0;
  let unheard = 0;
  while (position <= size) {
    const bytes = readSync(handle, buffer, 0, buffer.length, position);
    if (bytes === 0) break;
    const piece = buffer.subarray(0, bytes);
    findings ??= judge(file, size, piece);
    sha256.update(piece);
    oid.update(piece);
    position += bytes;
    unheard += bytes;
    if (unheard < STEP_BYTES) continue;
    yield unheard;
    unheard = 0;
  }
  if (position !== size || findings === undefined) return undefined;
  return {bytes: size, sha256: sha256.digest("hex"), oid: oid.digest("hex"), ...findings};
}

function judge({path, mode}: FileToRead, size: number, start: Buffer) {
  const head = start.subarray(0, headBytes(path, size));
  return {...headFindings(path, mode, size, head), credentialContent: credentialContent(path, size, head)};
}
