import {extname} from "node:path";
import {createWorkThread, type WorkThread} from "../threads/work-thread.ts";
import type {FileWork} from "./disk-thread-program.ts";

/** Looks at the files of a source and reads them. Many small reads and large digests would hold up every window. */
export type DiskThread = WorkThread<FileWork>;

export function startDiskThread(): DiskThread {
  return createWorkThread({
    // The build keeps the program beside the shell's own.
    program: new URL(`./disk-thread-program${extname(import.meta.url)}`, import.meta.url),
    errorOf: (code: string) => Object.assign(new Error("A file could not be read."), {code}),
  });
}
