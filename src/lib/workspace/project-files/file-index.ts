import {delay} from "#src/lib/delay.ts";
import type {RepositoryFile} from "./repository-client.ts";

const FILES_PAGE_SIZE = 60;
/** Collating this many paths takes a few milliseconds. */
const BATCH_SIZE = 2000;

interface IndexEntry {
  readonly file: RepositoryFile;
  readonly lowerCasePath: string;
}

/** A listing's files in the locale's order, ready to be searched. */
export type FileIndex = readonly IndexEntry[];

const collator = new Intl.Collator();
const byPath = (a: IndexEntry, b: IndexEntry) => collator.compare(a.file.path, b.file.path);

/** A merge sort that yields to the event loop, because collating a large repository would block input. */
export async function buildFileIndex(
  files: readonly RepositoryFile[],
  signal: AbortSignal,
): Promise<FileIndex> {
  if (files.length <= BATCH_SIZE)
    return files.map(file => ({file, lowerCasePath: file.path.toLowerCase()})).sort(byPath);

  await delay(0, signal);
  const middle = files.length >> 1;
  const left = await buildFileIndex(files.slice(0, middle), signal);
  const right = await buildFileIndex(files.slice(middle), signal);
  const merged: IndexEntry[] = [];
  let [l, r] = [0, 0];
  for (let a = left[l], b = right[r]; a && b; a = left[l], b = right[r]) {
    const isLeftFirst = byPath(a, b) <= 0;
    merged.push(isLeftFirst ? a : b);
    if (isLeftFirst) l++;
    else r++;
    if (merged.length % (10 * BATCH_SIZE) === 0) await delay(0, signal);
  }
  return merged.concat(left.slice(l), right.slice(r));
}

export interface FilePage {
  readonly files: readonly RepositoryFile[];
  /** The number of matches on all pages. */
  readonly count: number;
  /** Zero-based, and never beyond the last page. */
  readonly page: number;
  readonly pages: number;
}

export function findFiles(index: FileIndex, query: string, wantedPage: number): FilePage {
  const needle = query.toLowerCase();
  const matches = index.filter(entry => entry.lowerCasePath.includes(needle));
  const pages = Math.max(1, Math.ceil(matches.length / FILES_PAGE_SIZE));
  const page = Math.min(wantedPage, pages - 1);
  const shown = matches.slice(page * FILES_PAGE_SIZE, (page + 1) * FILES_PAGE_SIZE);
  return {files: shown.map(entry => entry.file), count: matches.length, page, pages};
}
