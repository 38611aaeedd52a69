import {lstat, opendir, realpath} from "node:fs/promises";
import {join} from "node:path";
import type {ExclusionCount} from "#shared/bridge/local-projects.ts";
import {sha256Hex} from "#shared/bytes/digests.ts";
import {decodeStrictUtf8} from "#shared/bytes/strict-text.ts";
import {PRIVATE_KEY_TEXT} from "#shared/secrets/formats/private-keys.ts";
import {boundedRead} from "../files/bounded-read.ts";
import {EXCLUDED_DIRECTORIES, privateName, validRelative} from "./folder-rules.ts";

export interface ListedFile {
  readonly path: string;
  readonly bytes: number;
  readonly sha256: string;
}

export interface PreviewWalk {
  readonly files: readonly ListedFile[];
  /** Ordered by each reason's first occurrence. */
  readonly excluded: readonly ExclusionCount[];
  /** Why the walk stopped early. */
  readonly failure: "too-large" | "unreadable" | null;
}

export interface PreviewWalkOptions {
  /** The files that Git lists under the root; undefined outside a repository. */
  readonly tracked: ReadonlySet<string> | undefined;
  readonly maxFileBytes: number;
  readonly maxEntries: number;
  readonly maxBytes: number;
  readonly isPastDeadline: () => boolean;
}

class TooLargeError extends Error {}

/** Lists the copyable text files under a folder, and counts the rest by exclusion reason. */
export async function walkPreview(
  root: string,
  {tracked, maxFileBytes, maxEntries, maxBytes, isPastDeadline}: PreviewWalkOptions,
): Promise<PreviewWalk> {
  const files: ListedFile[] = [];
  const excluded = new Map<string, number>();
  const trackedFolders = tracked && foldersOf(tracked);
  let entries = 0;
  let bytesRead = 0;

  const exclude = (reason: string) => excluded.set(reason, (excluded.get(reason) ?? 0) + 1);

  const walk = async (folder: string, prefix: string): Promise<void> => {
    if ((await realpath(folder)) !== folder) {
      exclude("Symbolic links");
      return;
    }
    for await (const entry of await opendir(folder)) {
      entries++;
      if (entries > maxEntries || bytesRead > maxBytes || isPastDeadline()) throw new TooLargeError();
      const path = prefix + entry.name;
      const full = join(folder, entry.name);
      if (entry.isSymbolicLink()) exclude("Symbolic links");
      else if (privateName(entry.name) || EXCLUDED_DIRECTORIES.has(entry.name.toLowerCase()))
        exclude("Private files and generated folders");
      else if (!validRelative(path)) exclude("Unsupported file paths");
      else if (entry.isDirectory()) {
        if (trackedFolders && !trackedFolders.has(path)) exclude("Git-ignored or empty folders");
        else await walk(full, `${path}/`);
      } else if (!entry.isFile()) exclude("Special files");
      else if (tracked && !tracked.has(path)) exclude("Git-ignored files");
      else await inspect(full, path);
    }
  };

  const inspect = async (full: string, path: string): Promise<void> => {
    const status = await lstat(full);
    if (!status.isFile()) exclude("Symbolic links or changed files");
    else if (status.size > maxFileBytes) exclude("Files larger than 512 KiB");
    else {
      const bytes = await boundedRead(full, maxFileBytes, root);
      bytesRead += bytes.length;
      const text = decodeStrictUtf8(bytes);
      if (bytes.includes(0)) exclude("Binary files");
      else if (text === undefined) exclude("Non-UTF-8 files");
      else if (PRIVATE_KEY_TEXT.test(text)) exclude("Private key contents");
      else files.push({path, bytes: bytes.length, sha256: sha256Hex(bytes)});
    }
  };

  let failure: PreviewWalk["failure"] = null;
  try {
    await walk(root, "");
  } catch (error) {
    failure = error instanceof TooLargeError ? "too-large" : "unreadable";
  }
  return {files, excluded: Array.from(excluded, ([reason, count]) => ({reason, count})), failure};
}

/** All ancestor folders of these files. */
function foldersOf(files: Iterable<string>): ReadonlySet<string> {
  const folders = new Set<string>();
  for (const file of files)
    for (let end = file.lastIndexOf("/"); end > 0; end = file.lastIndexOf("/", end - 1)) {
      const folder = file.slice(0, end);
      if (folders.has(folder)) break;
      folders.add(folder);
    }
  return folders;
}
