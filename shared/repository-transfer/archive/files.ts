import {isSha256} from "#shared/bytes/digests.ts";
import type {Steps} from "#shared/time-slicing.ts";
import {count, objectKeys} from "../manifest-values.ts";
import {type LinkTarget, linkText, MAX_LINK_BYTES, validateLinkGraph} from "../symlink-graph.ts";
import {refuseTransfer} from "../transfer-errors.ts";
import {type PathRegistry, pathRegistry} from "../transfer-paths.ts";
import {isFileMode, type TransferFile} from "../transfer-records.ts";
import {keepContents} from "./kept-contents.ts";
import type {ListedManifest} from "./manifest.ts";
import type {ValidationContext} from "./validation-context.ts";

export interface ArchiveFiles {
  readonly files: readonly TransferFile[];
  readonly directories: readonly string[];
  readonly totalFileBytes: number;
  /** Distinct file contents by digest. */
  readonly payloads: ReadonlyMap<string, Payload>;
}

interface Payload {
  readonly size: number;
  readonly link: LinkTarget | undefined;
}

/** Validates that the working tree is complete, portable, and has no symlink that escapes it. */
export async function readFiles(
  listed: Pick<ListedManifest, "files" | "directories">,
  {entries, limits, slicer, finish}: ValidationContext,
): Promise<ArchiveFiles> {
  const paths = pathRegistry();
  const directories = await finish(checkDirectories(listed.directories, paths));
  const files: TransferFile[] = [];
  const payloads = new Map<string, Payload>();
  const links = new Map<string, string>();
  let totalFileBytes = 0;
  for (const value of listed.files) {
    // Duplicate contents are not read again, so this loop might otherwise never yield.
    if (slicer.shouldYield()) await slicer.yield();
    const fields = objectKeys(value, ["path", "mode", "size", "sha256"]);
    const path = paths.add(fields.path, "file");
    const {mode, sha256} = fields;
    if (!isFileMode(mode) || !isSha256(sha256))
      refuseTransfer("INVALID_MANIFEST", "Invalid working-file metadata.");
    const size = count(fields.size, limits.maxFileBytes, "File size");
    totalFileBytes = count(totalFileBytes + size, limits.maxTotalFileBytes, "Total file bytes");
    if (mode === "120000" && size > MAX_LINK_BYTES)
      refuseTransfer("UNSAFE_SYMLINK", "A symlink target exceeds the supported path size.");

    let payload = payloads.get(sha256);
    if (payload === undefined) {
      const contents = await entries.read(`files/${sha256}`, {maximum: limits.maxFileBytes});
      if (contents.digest !== sha256 || contents.size !== size) refuseContents();
      payload = {
        size,
        link: keepContents(
          contents,
          "Git LFS pointer content requires explicit object hydration; this transfer cannot omit the content.",
        ),
      };
      payloads.set(sha256, payload);
    }
    if (payload.size !== size) refuseContents();
    if (mode === "120000" && payload.link !== undefined)
      links.set(path, linkText(payload.link, path.split("/").length - 1));
    if (!paths.hasFoldersOf(path))
      refuseTransfer("INCOMPLETE_TRANSFER", "The source directory inventory is incomplete.");
    files.push(Object.freeze({path, mode, size, sha256}));
  }
  await finish(checkParents(directories, paths));
  await finish(validateLinkGraph(links));
  return {files: Object.freeze(files), directories, totalFileBytes, payloads};
}

function* checkDirectories(listed: readonly unknown[], paths: PathRegistry): Steps<readonly string[]> {
  const directories: string[] = [];
  for (const value of listed) {
    directories.push(paths.add(value, "directory"));
    yield;
  }
  return Object.freeze(directories);
}

function* checkParents(directories: readonly string[], paths: PathRegistry): Steps {
  for (const path of directories) {
    if (!paths.hasFoldersOf(path))
      refuseTransfer("INCOMPLETE_TRANSFER", "A parent source directory is missing.");
    yield;
  }
}

function refuseContents(): never {
  refuseTransfer("INCOMPLETE_TRANSFER", "A working-file digest or size does not match.");
}
