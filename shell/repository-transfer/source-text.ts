import {readdir} from "node:fs/promises";
import type {GitObjectFormat} from "#shared/bytes/digests.ts";
import {decodeMetadata} from "../git/metadata-reads.ts";

/** Lists a folder's names, sorted by UTF-16 code unit. Throws on a name that is not UTF-8. */
export async function sortedNames(folder: string): Promise<string[]> {
  const names = await readdir(folder, {encoding: "buffer"});
  return names.map(decodeMetadata).sort();
}

export function oidPattern(format: GitObjectFormat): RegExp {
  return format === "sha1" ? /^[0-9a-f]{40}$/ : /^[0-9a-f]{64}$/;
}
