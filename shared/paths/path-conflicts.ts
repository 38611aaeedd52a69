/**
 * Returns a test for paths that Git could not track beside these files: a file itself, a folder above one, or anything
 * below one.
 */
export function conflictsWith(files: ReadonlySet<string>): (path: string) => boolean {
  const folders = new Set([...files].flatMap(foldersOf));
  return path => files.has(path) || folders.has(path) || foldersOf(path).some(folder => files.has(folder));
}

const foldersOf = (path: string): string[] =>
  Array.from(path.matchAll(/\//g), ({index}) => path.slice(0, index));
