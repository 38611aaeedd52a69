import {directoryStamp, type FolderNames, namesIn, safePath} from "./archive-files.ts";

const MAX_FOLDERS = 8;

/** `namesIn`, with names sorted by the caller's order, which must be the same on every call for a folder. */
export type FolderCache = (
  folder: string,
  expectedStamp: string | undefined,
  arrange?: (names: readonly string[]) => readonly string[],
) => FolderNames | undefined;

/**
 * Caches folder listings across pages: re-reading a folder with thousands of sessions costs more than building the page
 * itself.
 */
export function createFolderCache(): FolderCache {
  const known = new Map<string, FolderNames>();
  return (folder, expectedStamp, arrange = names => names) => {
    const remembered = known.get(folder);
    if (remembered !== undefined && remembered.stamp === expectedStamp)
      if (directoryStamp(safePath(folder, "folder")) === expectedStamp) return remembered;
    known.delete(folder);
    const read = namesIn(folder, expectedStamp);
    const found = read && {...read, names: arrange(read.names)};
    if (found?.isSettled) known.set(folder, found);
    const [oldest] = known.keys();
    if (known.size > MAX_FOLDERS && oldest !== undefined) known.delete(oldest);
    return found;
  };
}
