import {lstatSync, readlinkSync, type Stats} from "node:fs";
import {realpath} from "node:fs/promises";
import {join, posix} from "node:path";
import {sha256Hex} from "#shared/bytes/digests.ts";
import {isErrno} from "#shared/files/errno.ts";
import {stamp} from "#shared/files/plain-files.ts";
import {areSameRecords} from "#shared/repository-transfer/manifest-values.ts";
import {type TransferLimits, validateTransferPath} from "#shared/repository-transfer/repository-transfer.ts";
import {refuseTransfer, sourceError} from "#shared/repository-transfer/transfer-errors.ts";
import type {TransferFile, TransferFileMode} from "#shared/repository-transfer/transfer-records.ts";
import {createTimeSlicer, type Steps} from "#shared/time-slicing.ts";
import {decodeMetadata, isLfsPointer, stableBytes} from "../git/metadata-reads.ts";
import {checkNotAborted} from "../git/sealed-git.ts";
import {readSourceFile, refuseFileChange, writePayload} from "./small-files.ts";
import {sortedNames} from "./source-text.ts";

/** The scanned working tree, including ignored, private and local files. */
export interface TreeScan {
  /** Sorted by path, by UTF-16 code unit, as are the folders. */
  readonly files: readonly TransferFile[];
  readonly directories: readonly string[];
  readonly totalFileBytes: number;
}

/**
 * Reads every file and folder in a canonical checkout folder, and throws on anything an archive cannot represent.
 * If `output` is given, each distinct content is stored in that archive folder.
 */
export async function scanTree(
  root: string,
  output: string | undefined,
  signal: AbortSignal,
  limits: TransferLimits,
): Promise<TreeScan> {
  const files: TransferFile[] = [];
  const directories: string[] = [];
  const known = new Set<string>();
  const slicer = createTimeSlicer();
  let totalFileBytes = 0;

  const visitFolder = async (folder: string): Promise<void> => {
    checkNotAborted(signal);
    const path = join(root, folder);
    const before = lstatSync(path);
    if (!before.isDirectory() || (await realpath(path)) !== path) refuseFolderChange();
    for (const name of await sortedNames(path)) {
      if (slicer.shouldYield()) await slicer.yield();
      checkNotAborted(signal);
      if (name.toLowerCase() !== ".git") await visitEntry(folder === "" ? name : `${folder}/${name}`);
      else if (folder !== "" || name !== ".git") throw sourceError("UNSUPPORTED_NESTED_REPOSITORY");
    }
    if (stamp(lstatSync(path)) !== stamp(before)) refuseFolderChange();
  };

  const visitEntry = async (relative: string): Promise<void> => {
    const key = validateTransferPath(relative).normalize("NFC").toLowerCase();
    if (known.has(key)) throw sourceError("UNSUPPORTED_PATH_COLLISION");
    known.add(key);
    const path = join(root, relative);
    const status = lstatSync(path);
    if (status.isDirectory()) {
      if (directories.push(relative) > limits.maxDirectories)
        refuseTransfer("LIMIT_EXCEEDED", "The project directory count exceeds the supported capacity.");
      return visitFolder(relative);
    }
    const isLink = status.isSymbolicLink();
    if (!status.isFile() && !isLink) throw sourceError("UNSUPPORTED_FILE_TYPE");
    if (files.length === limits.maxFiles)
      refuseTransfer("LIMIT_EXCEEDED", "The project file count exceeds the supported capacity.");

    const bytes = isLink
      ? readlinkSync(path, {encoding: "buffer"})
      : await readSourceFile(path, status, limits.maxFileBytes);
    if (stamp(lstatSync(path)) !== stamp(status)) refuseFileChange();
    totalFileBytes += bytes.length;
    if (bytes.length > limits.maxFileBytes || totalFileBytes > limits.maxTotalFileBytes)
      refuseTransfer("LIMIT_EXCEEDED", "Project content exceeds the supported capacity.");
    if (isLfsPointer(bytes))
      refuseTransfer(
        "UNSUPPORTED_LFS",
        "Git LFS pointers require an explicit verified LFS payload transfer.",
      );
    if (isLink) assertLink(relative, bytes);
    const sha256 = sha256Hex(bytes);
    files.push({path: relative, mode: modeOf(status), size: bytes.length, sha256});
    if (output !== undefined) await storeContent(join(output, "files", sha256), bytes, sha256);
  };

  await visitFolder("");
  return {
    files: files.sort((a, b) => (a.path < b.path ? -1 : 1)),
    directories: directories.sort(),
    totalFileBytes,
  };
}

export function* isSameScan(left: TreeScan, right: TreeScan): Steps<boolean> {
  return (
    left.totalFileBytes === right.totalFileBytes &&
    left.directories.length === right.directories.length &&
    left.directories.every((path, position) => path === right.directories[position]) &&
    (yield* areSameRecords(left.files, right.files))
  );
}

function refuseFolderChange(): never {
  refuseTransfer("SOURCE_CHANGED", "A source directory changed during export.");
}

function modeOf(status: Stats): TransferFileMode {
  if (status.isSymbolicLink()) return "120000";
  return (status.mode & 0o111) === 0 ? "100644" : "100755";
}

async function storeContent(path: string, bytes: Buffer, sha256: string): Promise<void> {
  try {
    await writePayload(path, bytes);
  } catch (error) {
    if (!isErrno(error, "EEXIST")) throw error;
    if (sha256Hex(await stableBytes(path, bytes.length)) !== sha256) throw sourceError("ARTIFACT_CHANGED");
  }
}

/** Rejects a symlink that points outside the project or into .git, judged lexically. */
export function assertLink(relative: string, bytes: Uint8Array): void {
  const text = decodeMetadata(bytes);
  if (text === "" || /^\/|^[A-Za-z]:|[\0\\]/.test(text))
    refuseTransfer("UNSUPPORTED_SYMLINK", "An absolute or invalid symbolic link cannot be transferred.");
  const parts = posix.join(posix.dirname(relative), text).split("/");
  if (parts[0] === ".." || parts.some(part => part.toLowerCase() === ".git"))
    refuseTransfer("UNSUPPORTED_SYMLINK", "A symbolic link leaves the project or targets Git metadata.");
}
