import {decodeStrictUtf8} from "#shared/bytes/strict-text.ts";
import {unavailable} from "./guarded-files.ts";

export interface ListedEntry {
  readonly path: string;
  readonly mode: string;
  readonly oid: string;
  /** Above 0 for the sides of a conflict. */
  readonly stage: number;
}

const INDEX_ENTRY = /^(?<mode>\d{6}) (?<oid>[0-9a-f]{40}|[0-9a-f]{64}) (?<stage>[0-3])\t(?<path>.+)$/s;
const TREE_ENTRY = /^(?<mode>\d{6}) (?:blob|commit|tree) (?<oid>[0-9a-f]{40}|[0-9a-f]{64})\t(?<path>.+)$/s;

/** The items of a listing that Git separates by NUL bytes; names that are not UTF-8 fail it. */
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

/** Reads what `ls-files --stage` or `ls-tree -r` lists. */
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

/** Reads what `ls-files --others` lists. */
export function pathListing(bytes: Uint8Array, maxEntries: number): readonly string[] {
  return [...items(bytes, maxEntries)];
}
