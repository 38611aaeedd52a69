import {createHash, type Hash} from "node:crypto";

export type GitObjectFormat = "sha1" | "sha256";
export type GitObjectType = "blob" | "tree" | "commit" | "tag";

export function sha256Hex(data: string | Uint8Array): string {
  return createHash("sha256").update(data).digest("hex");
}

/** A hash that already holds Git's object header, for contents that arrive in pieces of `size` bytes in all. */
export function gitObjectHasher(type: GitObjectType, size: number, format: GitObjectFormat): Hash {
  return createHash(format).update(`${type} ${size}\0`);
}

export function gitObjectId(type: GitObjectType, bytes: Uint8Array, format: GitObjectFormat): string {
  return gitObjectHasher(type, bytes.length, format).update(bytes).digest("hex");
}
