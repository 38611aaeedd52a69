import {decodeStrictUtf8} from "#shared/bytes/strict-text.ts";
import {unavailable} from "./guarded-files.ts";

export interface ListedEntry {
  readonly path: string;
  readonly mode: string;
  readonly oid: string;
  /** Non-zero for the sides of a merge conflict. */
  readonly stage: number;
}

const INDEX_ENTRY = /^(?<mode>\d{6}) (?<oid>[0-9a-f]{40}|[0-9a-f]{64}) (?<stage>[0-3])\t(?<path>.+)$/s;
const TREE_ENTRY = /^(?<mode>\d{6}) (?:blob|commit|tree) (?<oid>[0-9a-f]{40}|[0-9a-f]{64})\t(?<path>.+)$/s;

/** Splits NUL-separated Git output. Throws on a name that is not UTF-8. */
function* items(bytes: Uint8Array, maxEntries: number): Generator<string> {
  const text = decodeStrictUtf8(bytes);
  if (text === undefined) throw unavailable();
  let count = 0;
  for (const item of text.split("\0")) {
    if (item === "") continue;
    if (++count > maxEntries) throw unavailable();
    yield item;
  }
}

/** Parses `ls-files --stage` or `ls-tree -r` output. */
export function listing(
  bytes: Uint8Array,
  kind: "index" | "tree",
  maxEntries: number,
): readonly ListedEntry[] {
  return Array.from(items(bytes, maxEntries), item => {
    const {
      mode,
      oid,
      path,
      stage = "0",
    } = (kind === "index" ? INDEX_ENTRY : TREE_ENTRY).exec(item)?.groups ?? {};
    if (mode === undefined || oid === undefined || path === undefined) throw unavailable();
    return {path, mode, oid, stage: Number(stage)};
  });
}

/** Parses `ls-files --others` output. */
export function pathListing(bytes: Uint8Array, maxEntries: number): readonly string[] {
  return [...items(bytes, maxEntries)];
}
