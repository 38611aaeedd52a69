import {readdir} from "node:fs/promises";
import {decodeMetadata} from "../git/metadata-reads.ts";

/** Lists a folder's names, sorted by UTF-16 code unit. Throws on a name that is not UTF-8. */
export async function sortedNames(folder: string): Promise<string[]> {
  const names = await readdir(folder, {encoding: "buffer"});
  return names.map(decodeMetadata).sort();
}
