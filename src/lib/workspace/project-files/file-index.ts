import {delay} from "#src/lib/delay.ts";
import type {RepositoryFile} from "./repository-client.ts";

const FILES_PAGE_SIZE = 60;
const BATCH_SIZE = 500;
const SLICE_MS = 12;

interface IndexEntry {
  readonly file: RepositoryFile;
  readonly lowerCasePath: string;
}

/** A listing's files in the locale's order, ready to be searched. */
export type FileIndex = readonly IndexEntry[];

const collator = new Intl.Collator();
const byPath = (a: IndexEntry, b: IndexEntry) => collator.compare(a.file.path, b.file.path);

/** A merge sort that calls `pause` after every batch of work. */
async function sortFiles(files: readonly RepositoryFile[], pause: () => Promise<void>): Promise<FileIndex> {
  await pause();
  if (files.length <= BATCH_SIZE)
    return files.map(file => ({file, lowerCasePath: file.path.toLowerCase()})).sort(byPath);

  const middle = files.length >> 1;
  const left = await sortFiles(files.slice(0, middle), pause);
  const right = await sortFiles(files.slice(middle), pause);
  const merged: IndexEntry[] = [];
  let [l, r] = [0, 0];
  for (let a = left[l], b = right[r]; a && b; a = left[l], b = right[r]) {
    const isLeftFirst = byPath(a, b) <= 0;
    merged.push(isLeftFirst ? a : b);
    if (isLeftFirst) l++;
    else r++;
    if (merged.length % BATCH_SIZE === 0) await pause();
  }
  return merged.concat(left.slice(l), right.slice(r));
}

/** Time-sliced, because collating the paths of a large repository at once would block input. */
export function buildFileIndex(files: readonly RepositoryFile[], signal: AbortSignal): Promise<FileIndex> {
  let deadline = files.length > BATCH_SIZE ? 0 : Number.POSITIVE_INFINITY;
  return sortFiles(files, async () => {
    if (performance.now() < deadline) return;
    await delay(0, signal);
    deadline = performance.now() + SLICE_MS;
  });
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
