import {createHash, type Hash} from "node:crypto";
import {matches} from "../service/fields.ts";

export type GitObjectFormat = "sha1" | "sha256";
export type GitObjectType = "blob" | "tree" | "commit" | "tag";

export function sha256Hex(data: string | Uint8Array): string {
  return createHash("sha256").update(data).digest("hex");
}

export const isSha256 = (value: unknown): value is string => matches(value, /^[0-9a-f]{64}$/);

/** Returns a hash primed with Git's object header, for streaming `size` bytes of content. */
export function gitObjectHasher(type: GitObjectType, size: number, format: GitObjectFormat): Hash {
  return createHash(format).update(`${type} ${size}\0`);
}

export function gitObjectId(type: GitObjectType, bytes: Uint8Array, format: GitObjectFormat): string {
  return gitObjectHasher(type, bytes.length, format).update(bytes).digest("hex");
}

export function oidPattern(format: GitObjectFormat): RegExp {
  return format === "sha1" ? /^[0-9a-f]{40}$/ : /^[0-9a-f]{64}$/;
}
