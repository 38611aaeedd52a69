import {directoryStamp, type FolderNames, namesIn, safePath} from "./archive-files.ts";

const MAX_FOLDERS = 8;

/** `namesIn`, with the names put into the order in which the caller always takes them from this folder. */
export type FolderMemory = (
  folder: string,
  expectedStamp: string | undefined,
  arrange?: (names: readonly string[]) => readonly string[],
) => FolderNames | undefined;

/**
 * Remembers folders for listings that come back to them on page after page: to read one of thousands of sessions anew
 * costs more than to look at the sessions that a page takes from it.
 */
export function createFolderMemory(): FolderMemory {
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
