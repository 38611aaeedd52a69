import {rm} from "node:fs/promises";
import {validAbsolute} from "#shared/files/plain-files.ts";
import {createSerialQueue} from "#shared/serial-queue.ts";
import {fieldOf, listOf} from "#shared/service/fields.ts";
import {boundedRead} from "../files/bounded-read.ts";
import {replacePrivateFile} from "../files/private-files.ts";

export const CHOSEN_FOLDERS_MAX = 200;
export const CHOSEN_FOLDERS_BYTES = 256 * 1024;

export interface ChosenFolders {
  /** Canonical paths, oldest first. */
  readonly folders: Set<string>;
  /** Loads the set from the file on the first call. Never rejects. */
  loadChosen(): Promise<void>;
  /** Saves the set, queued behind earlier saves. Never rejects. */
  saveChosen(): Promise<void>;
}

/** The folders that the user added to the project list. Without a usable file they are kept in memory only. */
export function createChosenFolders(file: string | undefined): ChosenFolders {
  const folders = new Set<string>();
  if (!validAbsolute(file)) return {folders, loadChosen: async () => {}, saveChosen: async () => {}};
  let loading: Promise<void> | undefined;
  const enqueueWrite = createSerialQueue();
  return {
    folders,
    loadChosen() {
      loading ??= readFolders(file).then(saved => {
        for (const folder of saved) folders.add(folder);
      });
      return loading;
    },
    saveChosen: () => enqueueWrite(() => writeFolders(file, folders)),
  };
}

async function readFolders(file: string): Promise<readonly string[]> {
  try {
    const data: unknown = JSON.parse((await boundedRead(file, CHOSEN_FOLDERS_BYTES)).toString("utf8"));
    if (fieldOf(data, "version") !== 1) return [];
    return listOf(data, "folders").slice(-CHOSEN_FOLDERS_MAX).filter(validAbsolute);
  } catch {
    return []; // An unreadable file is not fatal: the next choice replaces it.
  }
}

async function writeFolders(file: string, folders: Set<string>): Promise<void> {
  evictOldest(folders);
  const temporaryPath = `${file}.${process.pid}.tmp`;
  try {
    await rm(temporaryPath, {force: true});
    await replacePrivateFile(file, recordOf(folders), {temporaryPath});
  } catch {
    // The choices stay in memory, and the next change retries the save.
  }
}

const recordOf = (folders: Iterable<string>) => `${JSON.stringify({version: 1, folders: [...folders]})}\n`;

/** Evicts the oldest folders until the rest fit in the file. */
function evictOldest(folders: Set<string>): void {
  const bytesOf = (folder: string) => Buffer.byteLength(JSON.stringify(folder)) + 1;
  let bytes = recordOf([]).length;
  for (const folder of folders) bytes += bytesOf(folder);
  for (const folder of folders) {
    if (folders.size <= CHOSEN_FOLDERS_MAX && bytes <= CHOSEN_FOLDERS_BYTES) return;
    folders.delete(folder);
    bytes -= bytesOf(folder);
  }
}
