import {LFS_POINTER_VERSION} from "../lfs-pointer.ts";
import type {ArchiveEntryRead} from "./archive-entries.ts";
import {type LinkTarget, readLinkTarget} from "./symlink-graph.ts";
import {refuse} from "./transfer-errors.ts";

/** A link's target, and a pointer, are never longer. */
const KEPT_BYTES = 4096;
const POINTER_START = Buffer.from(LFS_POINTER_VERSION);

/**
 * What stays in memory of a file's or blob's contents: the target that a link with them would have, or undefined when
 * they are too long for one. A pointer to content that Git LFS keeps elsewhere is refused with `message`.
 */
export function keepContents({size, bytes}: ArchiveEntryRead, message: string): LinkTarget | undefined {
  if (bytes === undefined || size > KEPT_BYTES) return undefined;
  if (isLfsPointer(bytes)) refuse("UNSUPPORTED_LFS", message);
  return readLinkTarget(bytes);
}

function isLfsPointer(bytes: Buffer): boolean {
  if (!bytes.subarray(0, POINTER_START.length).equals(POINTER_START)) return false;
  const rest = bytes.toString("latin1", POINTER_START.length, POINTER_START.length + 2);
  return rest === "" || rest.startsWith("\n") || rest === "\r\n";
}
