import {rm} from "node:fs/promises";
import {validAbsolute} from "#shared/files/plain-files.ts";
import {fieldOf, listOf} from "#shared/service/fields.ts";
import {boundedRead} from "../files/bounded-read.ts";
import {replacePrivateFile} from "../files/private-files.ts";

export const CHOSEN_FOLDERS_MAX = 200;
export const CHOSEN_FOLDERS_BYTES = 256 * 1024;

export interface ChosenFolders {
  /** Canonical paths, the oldest choice first. */
  readonly folders: Set<string>;
  /** Fills the set from the file, once. Never fails. */
  loadChosen(): Promise<void>;
  /** Writes the set to the file, after every write asked for earlier. Never fails. */
  saveChosen(): Promise<void>;
}

/** The folders that the user added to the project list. Without a usable file they last as long as the program. */
export function createChosenFolders(file: string | undefined): ChosenFolders {
  const folders = new Set<string>();
  if (!validAbsolute(file)) return {folders, loadChosen: async () => {}, saveChosen: async () => {}};
  let loading: Promise<void> | undefined;
  let writing = Promise.resolve();
  return {
    folders,
    loadChosen() {
      loading ??= readFolders(file).then(saved => {
        for (const folder of saved) folders.add(folder);
      });
      return loading;
    },
    saveChosen() {
      writing = writing.then(() => writeFolders(file, folders));
      return writing;
    },
  };
}

async function readFolders(file: string): Promise<readonly string[]> {
  try {
    const data: unknown = JSON.parse((await boundedRead(file, CHOSEN_FOLDERS_BYTES)).toString("utf8"));
    if (fieldOf(data, "version") !== 1) return [];
    return listOf(data, "folders").slice(-CHOSEN_FOLDERS_MAX).filter(validAbsolute);
  } catch {
    return []; // The list is a convenience: the next choice begins a new one.
  }
}

async function writeFolders(file: string, folders: Set<string>): Promise<void> {
  forgetOldest(folders);
  const temporaryPath = `${file}.${process.pid}.tmp`;
  try {
    await rm(temporaryPath, {force: true});
    await replacePrivateFile(file, recordOf(folders), {temporaryPath});
  } catch {
    // The choices stay in the list until the program ends, and the next change tries to keep them again.
  }
}

const recordOf = (folders: Iterable<string>) => `${JSON.stringify({version: 1, folders: [...folders]})}\n`;

/** Leaves no more folders than the file may hold. */
function forgetOldest(folders: Set<string>): void {
  const bytesOf = (folder: string) => Buffer.byteLength(JSON.stringify(folder)) + 1;
  let bytes = recordOf([]).length;
  for (const folder of folders) bytes += bytesOf(folder);
  for (const folder of folders) {
    if (folders.size <= CHOSEN_FOLDERS_MAX && bytes <= CHOSEN_FOLDERS_BYTES) return;
    folders.delete(folder);
    bytes -= bytesOf(folder);
  }
}
