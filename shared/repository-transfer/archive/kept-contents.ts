import {LFS_POINTER_VERSION} from "#shared/lfs-pointer.ts";
import {type LinkTarget, readLinkTarget} from "../symlink-graph.ts";
import {refuseTransfer} from "../transfer-errors.ts";
import type {ArchiveEntryRead} from "./entries.ts";

/** Upper bound on the size of a symlink target or an LFS pointer. */
const KEPT_BYTES = 4096;
const POINTER_START = Buffer.from(LFS_POINTER_VERSION);

/**
 * Reduces a file or blob to what must stay in memory: its contents as a symlink target, or undefined if they are too
 * long for one. Throws with `message` for a Git LFS pointer.
 */
export function keepContents({size, bytes}: ArchiveEntryRead, message: string): LinkTarget | undefined {
  if (bytes === undefined || size > KEPT_BYTES) return undefined;
  if (isLfsPointer(bytes)) refuseTransfer("UNSUPPORTED_LFS", message);
  return readLinkTarget(bytes);
}

function isLfsPointer(bytes: Buffer): boolean {
  if (!bytes.subarray(0, POINTER_START.length).equals(POINTER_START)) return false;
  const rest = bytes.toString("latin1", POINTER_START.length, POINTER_START.length + 2);
  return rest === "" || rest.startsWith("\n") || rest === "\r\n";
}
