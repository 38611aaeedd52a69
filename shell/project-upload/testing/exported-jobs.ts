import {mkdir, stat, writeFile} from "node:fs/promises";
import {join} from "node:path";
import {sha256Hex} from "#shared/bytes/digests.ts";
import {FULL_PROJECT_PART_FILES} from "#shared/complete-copy/copy-names.ts";
import {createImportState, type ImportStatePatch, patchedState} from "../jobs/import-state.ts";
import {adoptExport, EXPORT_DIRECTORY, type ExportedCopy} from "../jobs/job-export.ts";
import {type UploadJob, writeImportState} from "../jobs/job-files.ts";

export const CHUNK_BYTES = 5 * 1024 * 1024;
export const MANIFEST_BYTES = 1000;

/** Writes a manifest and a history part of filler bytes, as the exporter would. */
export async function writeFakeExport(folder: string, historyBytes = 10): Promise<ExportedCopy> {
  await mkdir(folder);
  const writePart = async (name: "manifest" | "history", bytes: number) => {
    const file = join(folder, FULL_PROJECT_PART_FILES[name]);
    const content = Buffer.alloc(bytes, name);
    await writeFile(file, content);
    return {name, file, bytes, sha256: sha256Hex(content), mtimeMs: (await stat(file)).mtimeMs};
  };
  const manifest = await writePart("manifest", MANIFEST_BYTES);
  return {
    parts: [manifest, await writePart("history", historyBytes)],
    manifestSha256: manifest.sha256,
    summary: {fileCount: 2, treeBytes: 20, commitCount: 1, refCount: 1, withheldCount: 0},
    receipt: {
      fileCount: 2,
      totalBytes: 20,
      commitCount: 1,
      refCount: 1,
      head: {kind: "branch", ref: "refs/heads/main", commit: "a".repeat(40)},
      workingCommit: "a".repeat(40),
      createdWorkingCommit: false,
      withheld: [],
      withheldCount: 0,
      refsNotCarried: [],
      filteredNotCopied: ["large.psd"],
      foldersNotCopied: [],
      historyHoldsWithheld: [],
      contentWithheld: [],
    },
    fingerprint: "fingerprint",
    git: "2.39.5",
  };
}

export interface ExportedJobOptions extends ImportStatePatch {
  readonly time?: number;
  readonly historyBytes?: number;
}

/** Creates a job under `root` whose export has finished. */
export async function createExportedJob(
  root: string,
  {time = Date.now(), historyBytes, ...patch}: ExportedJobOptions = {},
): Promise<UploadJob> {
  const created = createImportState({
    serviceOrigin: "https://service.example",
    checkoutPath: "/work/app",
    name: "app",
    now: () => time,
  });
  const directory = join(root, created.importId);
  await mkdir(directory, {recursive: true});
  const copy = await writeFakeExport(join(directory, EXPORT_DIRECTORY), historyBytes);
  const state = patchedState(created, {...(await adoptExport(directory, copy)), ...patch}, time);
  await writeImportState(directory, state);
  return {directory, state};
}
