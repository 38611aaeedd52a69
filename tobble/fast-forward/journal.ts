import {lstatSync} from "node:fs";
import {readFile, writeFile} from "node:fs/promises";
import {join} from "node:path";
import * as z from "zod/mini";
import {isErrno} from "#shared/files/errno.ts";

const stamp = z.optional(z.string());

const journalSchema = z.object({
  branch: z.string(),
  from: z.string(),
  to: z.string(),
  /** The index that the update was prepared for. */
  index: stamp,
  /** The changed files, each with the version to replace and the version to install. Deletions come first. */
  files: z.array(z.object({path: z.string(), old: stamp, new: stamp})),
});

/** Everything needed to complete or undo an update, also after a crash. */
export type Journal = z.infer<typeof journalSchema>;

const fileIn = (folder: string) => join(folder, "journal.json");

export const writeJournal = (folder: string, journal: Journal): Promise<void> =>
  writeFile(fileIn(folder), JSON.stringify(journal), {flush: true});

export const readJournal = async (folder: string): Promise<Journal> =>
  journalSchema.parse(JSON.parse(await readFile(fileIn(folder), "utf8")));

/** Identifies one version of a file, wherever it is moved or linked to. Undefined if there is no file. */
export function stampOf(path: string): string | undefined {
  try {
    const {mode, ino, size, mtimeNs} = lstatSync(path, {bigint: true});
    return [mode, ino, size, mtimeNs].join();
  } catch (error) {
    if (isErrno(error, "ENOENT", "ENOTDIR")) return undefined;
    throw error;
  }
}
