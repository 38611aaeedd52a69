import {hostname} from "node:os";
import {sha256Hex} from "#shared/bytes/digests.ts";
import type {ManifestHead} from "#shared/complete-copy/manifest-records.ts";

/** Differs between clones of one repository. */
export const cloneTag = (folder: string, host = hostname()): string =>
  sha256Hex(`${host}\0${folder}`).slice(0, 6);

/** The branch that receives uncommitted work or a detached HEAD. Ends with the clone's tag. */
export function saveBranch(folder: string, head: ManifestHead, host = hostname()): string {
  const tag = cloneTag(folder, host);
  if (head.kind !== "branch")
    return `refs/heads/tobble/local-detached-${head.commit?.slice(0, 7) ?? "0000000"}-${tag}`;
  const branch = head.ref.slice("refs/heads/".length);
  const words = branch.toLowerCase().match(/[a-z0-9]+/g) ?? ["x"];
  const slug = words.join("-").slice(0, 20).replace(/-$/, "");
  return `refs/heads/tobble/local-${slug}-${sha256Hex(branch).slice(0, 8)}-${tag}`;
}
